import { number } from '../../../shell/formats';
import { makeElement } from '../../../shell/make-element';
import { paintAttribute, paintText } from '../../../shell/paint';
import { sizeText } from '../../dangers/contract-holding';
import type { Side } from '../../sides';

const presets = [1, 2, 3, 4, 5, 10, 15, 20];

/** A whole number of contracts. */
export const isQuantity = (value: number): boolean => Number.isSafeInteger(value) && value > 0;

/** Disables a control or gives it back, writing only a change. */
export function enable(control: HTMLElement, isEnabled: unknown): void {
  control.toggleAttribute('disabled', !isEnabled);
}

/** Long 2 @ 100,00; `quantity` is negative when short. */
export function positionText(quantity: number, average: number | undefined): string {
  return `${sizeText(quantity)} @ ${number(average)}`;
}

/** Fills a ticket's row of usual quantities. The returned call marks the one in force. */
export function createPresets(
  row: HTMLElement,
  choose: (quantity: string) => void,
): (quantity: number) => void {
  const buttons = presets.map(String).map(quantity => {
    const button = makeElement(
      document,
      'button',
      { type: 'button', onclick: () => choose(quantity) },
      quantity,
    );
    button.dataset.quantity = quantity;
    return button;
  });
  row.append(...buttons);
  return quantity => {
    for (const [index, button] of buttons.entries())
      paintAttribute(button, 'aria-pressed', String(presets[index] === quantity));
  };
}

/** Writes the quantity on a ticket's two market buttons, and enables them when an order can leave. */
export function drawMarketButtons(
  buy: HTMLElement,
  sell: HTMLElement,
  quantity: number,
  canSend: (side: Side) => boolean,
): void {
  const size = isQuantity(quantity) ? `${quantity} ` : '';
  paintText(buy, `Acheter ${size}Market`);
  paintText(sell, `Vendre ${size}Market`);
  enable(buy, size && canSend('buy'));
  enable(sell, size && canSend('sell'));
}
