import { focusedDocument } from '../../shell/lookup';
import { makeElement } from '../../shell/make-element';

/** A question that only an explicit yes answers with true. */
export interface Question {
  title: string;
  lines: readonly string[];
  yes: string;
  no?: string;
}

/** Asks in the window that has the focus. Unlike the browser's `confirm` it leaves the page and its stops running. */
export function askQuestion({ title, lines, yes, no = 'Annuler' }: Question): Promise<boolean> {
  const page = focusedDocument();
  const dialog = makeElement(
    page,
    'dialog',
    { id: 'desk-question', className: 'desk-question', ariaLabel: title },
    makeElement(page, 'h2', {}, title),
    ...lines.map(line => makeElement(page, 'p', {}, line)),
    makeElement(
      page,
      'form',
      { method: 'dialog', className: 'dialog-actions' },
      makeElement(page, 'button', { value: 'no', autofocus: true }, no),
      makeElement(page, 'button', { value: 'yes', className: 'primary' }, yes),
    ),
  );
  // Beside the order buttons, where one of them has asked.
  dialog.toggleAttribute('data-orders', Boolean(page.activeElement?.closest('.dom-ticket')));
  dialog.toggleAttribute('data-dock', Boolean(page.activeElement?.closest('#ibkr-chart-trading')));
  page.body.append(dialog);
  dialog.showModal();
  return new Promise(resolve => {
    const answer = () => {
      page.defaultView?.removeEventListener('pagehide', answer);
      dialog.remove();
      resolve(dialog.returnValue === 'yes');
    };
    dialog.addEventListener('close', answer);
    page.defaultView?.addEventListener('pagehide', answer);
  });
}
