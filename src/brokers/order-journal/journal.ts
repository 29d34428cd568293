import type { StorageArea } from '../../shell/host';
import { $ } from '../../shell/lookup';
import type { OrderSources } from './fetch-orders';
import { createIbkrOrders } from './ibkr-orders';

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
