import { $, focusedDocument } from '../../shell/lookup';

/** Says in a dialog, in the window that has the focus, why an order was refused. Gives the reason back. */
export function showRiskOrderBlock(reason: string): string {
  const page = focusedDocument();
  const own = $<HTMLDialogElement>('risk-order-block')!;
  let dialog = own.ownerDocument === page ? own : (page.getElementById(own.id) as HTMLDialogElement | null);
  if (!dialog) {
    const copy = page.importNode(own, true);
    copy.open = false;
    copy.addEventListener('close', () => copy.remove());
    page.body.append(copy);
    dialog = copy;
  }
  dialog.querySelector('p')!.textContent = reason;
  if (!dialog.open) dialog.showModal();
  return reason;
}
