import type { StorageArea } from '../../shell/host';
import { withLock } from '../../shell/locks';
import { ibkrExecutionTime } from './ibkr-time';
import type { IbkrRow } from './types';

const storageKey = 'ibkrExecutionHistory';
const revisionSuffix = /\.(\d+)$/;

type Rows = Map<string, IbkrRow>;
type Fields = Record<string, unknown>;

/** Whether this is a mode of the IBKR relay. */
export const isIbkrMode = (mode: unknown): mode is string => mode === 'paper' || mode === 'live';

const revisionOf = (id: string) => Number(revisionSuffix.exec(id)?.[1] ?? 0);

function rowOf(told: Fields | null, mode: unknown): IbkrRow | undefined {
  const { id, account } = told ?? {};
  const time = told && ibkrExecutionTime(told);
  if (!id || typeof id !== 'string' || typeof account !== 'string' || !isIbkrMode(mode)) return undefined;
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

/** Takes the rows that are no older revisions than the known ones. True when something changed. */
function merge(known: Rows, rows: Iterable<IbkrRow | undefined>): boolean {
  let changed = false;
  for (const row of rows) {
    if (!row) continue;
    const key = [row.mode, row.account, row.id.replace(revisionSuffix, '')].join('/');
    const before = known.get(key);
    if (before && revisionOf(before.id) > revisionOf(row.id)) continue;
    // The commission comes in a later message, under the same id.
    const after = before?.id === row.id ? { ...before, ...row } : row;
    if (JSON.stringify(after) === JSON.stringify(before)) continue;
    known.set(key, after);
    changed = true;
  }
  return changed;
}

/** All IBKR executions that were ever seen: the relay soon forgets them. */
export function createIbkrCache(storage: StorageArea) {
  let known: Rows = new Map();
  let isStored = true;

  /** Joins what other windows have stored with what this one knows. A store that can't be read is not written. */
  async function exchange(): Promise<void> {
    await withLock(storageKey, async () => {
      const { [storageKey]: list } = await storage.get(storageKey);
      const all: Rows = new Map();
      if (Array.isArray(list))
        merge(
          all,
          list.map(row => rowOf(row, row?.mode)),
        );
      const hasMore = merge(all, known.values());
      known = all;
      isStored = true;
      if (hasMore) await storage.set({ [storageKey]: [...all.values()] });
    }).catch(() => {
      isStored = false;
    });
  }

  return {
    exchange,
    rows: () => known.values(),
    /** Keeps what the relay has told. True when something changed. Never fails. */
    async add(executions: Fields[], mode: string): Promise<boolean> {
      const changed = merge(
        known,
        executions.map(told => rowOf(told, mode)),
      );
      if (changed || !isStored) await exchange();
      return changed;
    },
  };
}
