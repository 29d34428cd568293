import { zoneClock } from '../../market-time/time/wall-time';
import type { StorageArea } from '../../shell/host';
import { createSharedValue } from '../../shell/shared-value';
import { isTwsMode } from '../ibkr/snapshot';
import type { IbkrRow } from './types';

const stamp = /^(\d{4})(\d\d)(\d\d)[ -]+(\d\d:\d\d:\d\d)\s+(\S+)$/;

/** The time of an IBKR execution; nothing when it names none, or a clock time that its zone skips. */
export function ibkrExecutionTime({ time, date }: { time?: unknown; date?: unknown }): number | undefined {
  if (Number.isFinite(time)) return time as number;
  const [, year, month, day, clock, zone] = stamp.exec(String(date).trim()) ?? [];
  const wall = Date.parse(`${year}-${month}-${day}T${clock}Z`);
  return Number.isFinite(wall) ? zoneClock(zone)?.(wall) : undefined;
}

const storageKey = 'ibkrExecutionHistory';
const revisionSuffix = /\.(\d+)$/;

type Fields = Record<string, unknown>;

const revisionOf = (id: string) => Number(revisionSuffix.exec(id)?.[1] ?? 0);
const nameOf = ({ mode, account, id }: IbkrRow) => [mode, account, id.replace(revisionSuffix, '')].join('/');

function rowOf(told: Fields | null, mode: unknown): IbkrRow | undefined {
  const { id, account } = told ?? {};
  const time = told && ibkrExecutionTime(told);
  if (!id || typeof id !== 'string' || typeof account !== 'string' || !isTwsMode(mode)) return undefined;
  if (typeof time !== 'number') return undefined;
  const filled = Object.entries(told!).filter(([, value]) => (value ?? '') !== '');
  return {
    ...Object.fromEntries(filled),
    id,
    account,
    time,
    mode,
    ibkr: true,
    accountKey: `ibkr:${account}`,
  };
}

/** The known rows with those that are no older revisions of them. */
function withRows(known: readonly IbkrRow[], rows: Iterable<IbkrRow | undefined>): readonly IbkrRow[] {
  const all = new Map(known.map(row => [nameOf(row), row]));
  let isChanged = false;
  for (const row of rows) {
    if (!row) continue;
    const before = all.get(nameOf(row));
    if (before && revisionOf(before.id) > revisionOf(row.id)) continue;
    // The commission comes in a later message, under the same id.
    const after = before?.id === row.id ? { ...before, ...row } : row;
    if (JSON.stringify(after) === JSON.stringify(before)) continue;
    all.set(nameOf(row), after);
    isChanged = true;
  }
  return isChanged ? [...all.values()] : known;
}

const storedRows = (stored: unknown): readonly IbkrRow[] =>
  Array.isArray(stored)
    ? withRows(
        [],
        stored.map(row => rowOf(row, row?.mode)),
      )
    : [];

/** All IBKR executions that were ever seen: the relay soon forgets them. */
export function createIbkrCache(storage: StorageArea) {
  const shared = createSharedValue(storage, storageKey, storedRows, () => {});
  /** What this window knows, until that is stored. */
  let unstored: readonly IbkrRow[] | undefined;
  const rows = () => (unstored ? withRows(shared.value, unstored) : shared.value);

  async function keep(known: readonly IbkrRow[]): Promise<void> {
    unstored = known;
    await shared
      .commit(stored => withRows(stored, known))
      .then(
        () => {
          if (unstored === known) unstored = undefined;
        },
        () => {},
      );
  }

  return {
    rows,
    /** Joins what all windows have stored with what this one knows. Never fails. */
    exchange: () => keep(rows()),
    /** Keeps what the relay has told. True when something changed. Never fails. */
    async add(executions: Fields[], mode: string): Promise<boolean> {
      const known = rows();
      const all = withRows(
        known,
        executions.map(told => rowOf(told, mode)),
      );
      if (all !== known || unstored) await keep(all);
      return all !== known;
    },
  };
}
