/*
 * Connects the quantity list and the send button once, then returns a painter that brings the page
 * in line with a draft. The painter can be called repeatedly: it rebuilds the options only when
 * their number changes.
 */
import type { Lookup } from '../../shell/lookup';
import { paintDisabled, paintHidden, paintText } from '../../shell/paint';
import type { OrderDraft } from './order-draft';

/** The prepared order with its quantity and its button. Gives what draws it; without a draft nothing can be sent. */
export function createOrderView(
  get: Lookup,
  actions: { choose(quantity: number): void; send(click: Event): void },
) {
  const part = (name: string) => get(`trade-idea-order-${name}`)!;
  const select = part('quantity') as HTMLSelectElement;
  const send = part('send') as HTMLButtonElement;
  select.addEventListener('change', () => actions.choose(Number(select.value)));
  send.addEventListener('click', actions.send);

  return (draft: OrderDraft | undefined, status: string, isLocked: boolean): void => {
    const { max = 0, quantity = 0 } = draft?.sizing ?? {};
    if (select.length !== max)
      select.replaceChildren(...Array.from({ length: max }, (_, place) => new Option(String(place + 1))));
    // Options run from 1 to max, so quantity 3 has index 2. Quantity 0 gives -1, which selects
    // nothing.
    if (select.selectedIndex !== quantity - 1) select.selectedIndex = quantity - 1;
    paintDisabled(select, !max || isLocked);
    paintDisabled(send, !draft?.canSend || isLocked);
    for (const name of ['draft', 'budget', 'warning'] as const)
      paintText(part(name), draft?.texts[name] ?? '');
    paintHidden(part('warning'), !draft?.texts.warning);
    // A status given by the caller hides the one of the draft.
    paintText(part('status'), status || (draft?.texts.status ?? ''));
  };
}
