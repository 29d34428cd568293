import type { StorageArea } from '../../shell/host';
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

const isSame = (known: OrderJournalRow, row: OrderJournalRow) =>
  (Object.keys(row) as (keyof OrderJournalRow)[]).every(field => known[field] === row[field]);

/** Keeps the IBKR orders as the snapshots pass: the relay has no history of them, nor their times. */
export function createIbkrOrders(storage: StorageArea, changed: () => void) {
  const rows = new Map<string, OrderJournalRow>();
  let latest: IbkrRelaySnapshot | undefined;
  let isLoaded = false;
  let isSaving = false;

  function saveSoon(): void {
    if (isSaving) return;
    isSaving = true;
    after(saveDelay, () => {
      isSaving = false;
      storage.set({ [storageKey]: [...rows.values()] }).catch(() => {});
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
      if (known && isSame(known, row)) continue;
      rows.set(id, row);
      isChanged = true;
    }
    if (!isChanged) return;
    for (const id of [...rows.keys()].slice(0, -mostRows)) rows.delete(id);
    saveSoon();
    changed();
  }

  async function load(): Promise<void> {
    const stored = await storage.get(storageKey).then(
      values => values[storageKey],
      () => undefined,
    );
    for (const row of Array.isArray(stored) ? stored.filter(isStoredRow) : []) rows.set(row.id!, row);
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
