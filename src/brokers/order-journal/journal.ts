import type { StorageArea } from '../../shell/host';
import { $ } from '../../shell/lookup';
import { createSharedValue } from '../../shell/shared-value';
import { fieldsOf } from '../../shell/values/records';
import { after } from '../../shell/worker-clock';
import type { IbkrRelaySnapshot } from '../ibkr/snapshot';
import { ibkrRow, type OrderJournalRow, type OrderSources } from './fetch-orders';

const storageKey = 'receivedIbkrOrders';
const mostRows = 2500;
/** A burst of snapshots gives one write. */
const saveDelay = 850;

function isStoredRow(value: unknown): value is OrderJournalRow {
  const { id, time, symbol } = fieldsOf(value);
  return typeof id === 'string' && Number.isFinite(time) && typeof symbol === 'string';
}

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
    const next = { ...row, time: Math.min(row.time, known?.time ?? row.time) };
    if (isSame(known, next)) continue;
    all.set(row.id!, next);
    isChanged = true;
  }
  return isChanged ? [...all.values()].slice(-mostRows) : stored;
}

/** Keeps the IBKR orders as the snapshots of all windows pass: the relay has no history of them, nor their times. */
export function createIbkrOrders(storage: StorageArea, changed: () => void) {
  let latest: IbkrRelaySnapshot | undefined;
  let unsaved: readonly OrderJournalRow[] = [];
  const shared = createSharedValue(storage, storageKey, storedRows, () => {
    if (shared.value.length) changed();
  });
  const rows = () => withNews(shared.value, unsaved);

  function save(): void {
    const news = unsaved;
    unsaved = [];
    void shared.change(stored => withNews(stored, news));
  }

  return {
    loaded: shared.load().catch(() => {}),
    rows,
    capture(snapshot: IbkrRelaySnapshot | undefined): void {
      if (!snapshot?.connected || snapshot === latest) return;
      latest = snapshot;
      const { mode, accounts, contracts, chartContracts, orders = [] } = snapshot;
      const listed = [contracts, chartContracts].flatMap(each => Object.values(each ?? {}));
      const names = new Map(listed.map(({ conId, symbol }) => [conId, symbol]));
      const real = orders.filter(
        ({ preview, id, account }) => !preview && Number.isInteger(id) && accounts.includes(account),
      );
      const known = new Map(rows().map(row => [row.id, row]));
      // More than can be kept would push each other out, and come back as new with every snapshot.
      const news = real.slice(-mostRows).flatMap(order => {
        const id = [mode, 'ibkr', order.account, order.conId, order.id, order.created].join(':');
        const time = known.get(id)?.time ?? Date.now();
        const row = { ...ibkrRow(order, names.get(order.conId)), id, time };
        return isSame(known.get(id), row) ? [] : row;
      });
      if (!news.length) return;
      if (!unsaved.length) after(saveDelay, save);
      unsaved = withNews(unsaved, news);
      changed();
    },
  };
}

/** The orders of all brokers in one list; its dialog is loaded when the trader first opens it. */
export function setupOrderJournal(storage: StorageArea, current: () => OrderSources) {
  let dialog: { open(): void; draw(): void } | undefined;
  const draw = () => dialog?.draw();
  const ibkr = createIbkrOrders(storage, draw);
  $('open-order-journal')!.addEventListener('click', async () => {
    const [{ setupOrderJournalDialog }] = await Promise.all([import('./dialog'), ibkr.loaded]);
    dialog ??= setupOrderJournalDialog(current, ibkr.rows);
    dialog.open();
  });
  return { capture: ibkr.capture, draw };
}
