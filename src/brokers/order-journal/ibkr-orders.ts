/*
 * Turns relay snapshots into journal rows and shares them with other windows through one stored
 * list. A connected snapshot goes through `capture` to `keep`, which puts each new or changed row
 * in both `rows` and `unsaved`; a delayed save then merges the unsaved ones into the stored list.
 * When the shared value reports a change, `rows` is rebuilt from it with the unsaved rows laid on
 * top. Until loading ends, only the latest snapshot is held, so that times already stored can be
 * found before new ones are given.
 */
import type { StorageArea } from '../../shell/host';
import { createSharedValue } from '../../shell/shared-value';
import { fieldsOf } from '../../shell/values/records';
import { after } from '../../shell/worker-clock';
import type { IbkrRelaySnapshot } from '../ibkr/snapshot';
import { ibkrRow, type OrderJournalRow } from './rows';

const storageKey = 'receivedIbkrOrders';
const mostRows = 2500;
/** A burst of snapshots gives one write. */
const saveDelay = 850;

function isStoredRow(value: unknown): value is OrderJournalRow {
  const { id, time, symbol } = fieldsOf(value);
  return typeof id === 'string' && Number.isFinite(time) && typeof symbol === 'string';
}

/**
 * Compares only the fields that `row` has; one that only `known` has does not count as a change.
 */
const isSame = (known: OrderJournalRow | undefined, row: OrderJournalRow) =>
  (Object.keys(row) as (keyof OrderJournalRow)[]).every(field => known?.[field] === row[field]);

const storedRows = (stored: unknown): readonly OrderJournalRow[] =>
  Array.isArray(stored) ? stored.filter(isStoredRow) : [];

/** The stored rows with the news of one window. An order keeps the time at which any window saw it first. */
function withNews(stored: readonly OrderJournalRow[], news: readonly OrderJournalRow[]) {
  const all = new Map(stored.map(row => [row.id!, row]));
  let isChanged = false;
  for (const row of news) {
    const known = all.get(row.id!);
    // The earlier time wins whichever window saves last: 1000 stored and 1400 in the news stay
    // 1000.
    const next = { ...row, time: Math.min(row.time, known?.time ?? row.time) };
    if (isSame(known, next)) continue;
    all.set(row.id!, next);
    isChanged = true;
  }
  // A changed row keeps its place in the map and new ones go to the end, so the cut drops those
  // added first.
  return isChanged ? [...all.values()].slice(-mostRows) : stored;
}

/** Keeps the IBKR orders as the snapshots of all windows pass: the relay has no history of them, nor their times. */
export function createIbkrOrders(storage: StorageArea, changed: () => void) {
  const rows = new Map<string, OrderJournalRow>();
  const unsaved = new Map<string, OrderJournalRow>();
  let latest: IbkrRelaySnapshot | undefined;
  let isLoaded = false;

  const dropEarliest = () => {
    // Up to 2500 rows this slice is empty; with 2501 it holds just the first key.
    for (const id of [...rows.keys()].slice(0, -mostRows)) rows.delete(id);
  };
  const shared = createSharedValue(storage, storageKey, storedRows, () => {
    const news = shared.value.filter(row => !unsaved.has(row.id!));
    if (news.every(row => isSame(rows.get(row.id!), row))) return;
    rows.clear();
    // Unsaved rows come last, so this window's newer state replaces the stored one.
    for (const row of [...shared.value, ...unsaved.values()]) rows.set(row.id!, row);
    dropEarliest();
    changed();
  });

  function saveSoon(): void {
    after(saveDelay, () => {
      const news = [...unsaved.values()];
      // Emptied before the write starts, so that a row arriving meanwhile opens a new batch with
      // its own timer.
      unsaved.clear();
      void shared.change(stored => withNews(stored, news));
    });
  }

  function keep({ mode, accounts, contracts, chartContracts, orders = [] }: IbkrRelaySnapshot): void {
    const listed = [contracts, chartContracts].flatMap(each => Object.values(each ?? {}));
    const names = new Map(listed.map(({ conId, symbol }) => [conId, symbol]));
    const real = orders.filter(
      ({ preview, id, account }) => !preview && Number.isInteger(id) && accounts.includes(account),
    );
    let isChanged = false;
    // More than can be kept would push each other out, and come back as new with every snapshot.
    for (const order of real.slice(-mostRows)) {
      const id = [mode, 'ibkr', order.account, order.conId, order.id, order.created].join(':');
      const known = rows.get(id);
      const row = { ...ibkrRow(order, names.get(order.conId)), id, time: known?.time ?? Date.now() };
      if (isSame(known, row)) continue;
      rows.set(id, row);
      // Must run before the row is added: an empty map means that no save is pending.
      if (!unsaved.size) saveSoon();
      unsaved.set(id, row);
      isChanged = true;
    }
    if (!isChanged) return;
    dropEarliest();
    changed();
  }

  async function load(): Promise<void> {
    await shared.load().catch(() => {});
    isLoaded = true;
    if (latest) keep(latest);
  }

  return {
    loaded: load(),
    rows: () => [...rows.values()],
    capture(snapshot: IbkrRelaySnapshot | undefined): void {
      if (!snapshot?.connected || snapshot === latest) return;
      latest = snapshot;
      if (isLoaded) keep(snapshot);
    },
  };
}
