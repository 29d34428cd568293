import type { Page } from 'playwright-core';
import type { Side } from '../../desk/broker/types';
import type { Seat } from './seat';

/** Presses a control that is shown and on, even under a proposal that has popped up over it. */
const press = (page: Page, selector: string) =>
  page.evaluate(selector => {
    const control = document.querySelector<HTMLButtonElement>(selector);
    const works = !!control && !control.disabled && control.checkVisibility();
    if (works) control.click();
    return works;
  }, selector);

/** Ticks a box, or presses a switch that is off. */
export const switchOn = (page: Page, selector: string) =>
  page.evaluate(selector => {
    const control = document.querySelector<HTMLInputElement>(selector)!;
    if (!control.checked && control.ariaPressed !== 'true') control.click();
  }, selector);

/** Chooses an entry of a list. False when it isn't there. */
export const choose = (page: Page, id: string, value: string) =>
  page.evaluate(
    ([id, value]) => {
      const list = document.getElementById(id) as HTMLSelectElement;
      if (![...list.options].some(option => option.value === value)) return false;
      list.value = value;
      return list.dispatchEvent(new Event('change', { bubbles: true }));
    },
    [id, value],
  );

/** Presses an order button and answers its question, if it asks one. False when the button is off or hidden. */
export async function order(page: Page, selector: string): Promise<boolean> {
  if (!(await press(page, selector))) return false;
  await page.evaluate(() => {
    const confirm = document.getElementById('zirivez-order-confirm')!;
    if (confirm.checkVisibility()) confirm.click();
  });
  return true;
}

/** Closes the proposals and refusals that have popped up, and acknowledges the warnings. */
export const dismissAll = (page: Page) =>
  page.evaluate(() => {
    for (const dialog of document.querySelectorAll<HTMLDialogElement>('dialog[open]')) dialog.close();
    for (const button of document.querySelectorAll('button'))
      if (button.textContent!.trim() === 'Compris' && button.checkVisibility()) button.click();
  });

const onTick = (price: number) => Math.round(price * 4) / 4;

/** From the broker's own site: a stop and a target around the position, or an entry below the market when flat. */
export function protectElsewhere({ book, account, symbol }: Seat, points: number): void {
  const quantity = book.position(account, symbol)?.quantity ?? 0;
  const { last } = book.market.quote(symbol);
  if (!quantity) {
    book.place({ account, symbol, side: 'buy', kind: 'limit', size: 2, limit: onTick(last - points / 4) });
    return;
  }
  const side: Side = quantity > 0 ? 'sell' : 'buy';
  const away = onTick(Math.sign(quantity) * points);
  const exit = { account, symbol, side, size: Math.abs(quantity), oco: `exits ${book.newId()}` };
  book.place({ ...exit, kind: 'stop', stop: last - away });
  book.place({ ...exit, kind: 'limit', limit: last + 2 * away });
}

/** From the broker's own site: the oldest order comes a third nearer to the market. */
export function moveElsewhere({ book, account, symbol }: Seat): void {
  const [oldest] = book.openOrders(account);
  if (!oldest || oldest.kind === 'market') return;
  const field = oldest.kind === 'limit' ? 'limit' : 'stop';
  const price = onTick((2 * oldest[field]! + book.market.quote(symbol).last) / 3);
  book.modify(account, oldest.id, { [field]: price });
}
