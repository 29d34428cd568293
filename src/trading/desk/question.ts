import { focusedDocument } from '../../shell/lookup';
import { makeElement } from '../../shell/make-element';

/** A question that only an explicit yes answers with true. */
export interface Question {
  title: string;
  lines: readonly string[];
  yes: string;
  no?: string;
}

/** Shows a dialog for one answer: the value of the button by which it closes, none when it goes with its window. */
export function answerOf(dialog: HTMLDialogElement): Promise<string> {
  const page = dialog.ownerDocument;
  page.body.append(dialog);
  // The dialog gives the focus back: the next Enter would send by the button that has led here.
  page.activeElement?.closest('button')?.blur();
  dialog.showModal();
  return new Promise(resolve => {
    const answer = () => {
      page.defaultView?.removeEventListener('pagehide', answer);
      dialog.remove();
      resolve(dialog.returnValue);
    };
    dialog.addEventListener('close', answer);
    page.defaultView?.addEventListener('pagehide', answer);
  });
}

function makeDialog(page: Document, id: string, title: string, ...content: HTMLElement[]): HTMLDialogElement {
  const heading = makeElement(page, 'h2', {}, title);
  const properties = { id, className: 'desk-question', ariaLabel: title };
  return makeElement(page, 'dialog', properties, heading, ...content);
}

const makeButtons = (page: Document, ...buttons: HTMLElement[]) =>
  makeElement(page, 'form', { method: 'dialog', className: 'dialog-actions' }, ...buttons);

/** Asks in the window that has the focus. Unlike the browser's `confirm` it leaves the page and its stops running. */
export async function askQuestion({ title, lines, yes, no = 'Annuler' }: Question): Promise<boolean> {
  const page = focusedDocument();
  const buttons = makeButtons(
    page,
    makeElement(page, 'button', { value: 'no', autofocus: true }, no),
    makeElement(page, 'button', { value: 'yes', className: 'primary' }, yes),
  );
  const text = lines.map(line => makeElement(page, 'p', {}, line));
  const dialog = makeDialog(page, 'desk-question', title, ...text, buttons);
  // Beside the order buttons, where one of them has asked.
  dialog.toggleAttribute('data-orders', Boolean(page.activeElement?.closest('.dom-ticket')));
  dialog.toggleAttribute('data-dock', Boolean(page.activeElement?.closest('#ibkr-chart-trading')));
  return (await answerOf(dialog)) === 'yes';
}

/** Says in the window that has the focus why an order was refused. Gives the reason back. */
export function showRiskOrderBlock(reason: string): string {
  const page = focusedDocument();
  const text = makeElement(page, 'p', { role: 'alert' }, reason);
  const close = makeButtons(page, makeElement(page, 'button', {}, 'Fermer'));
  // The newest reason counts.
  const earlier = page.getElementById('risk-order-block') as HTMLDialogElement | null;
  earlier?.close();
  earlier?.remove();
  void answerOf(makeDialog(page, 'risk-order-block', 'Ordre bloqué · Gestion du risque', text, close));
  return reason;
}
