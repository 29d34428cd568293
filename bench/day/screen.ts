/*
 * Reads what the page shows of one seat's position, orders and results, then holds it against the
 * broker's book and returns one sentence for each mismatch; an empty list means that they agree.
 * Page texts come over as they stand and become numbers only here. The page is read first and the
 * book a moment later, so a fill in between can show up as a difference: `settle` in play.ts looks
 * again before it fails anything.
 */
import type { Page } from 'playwright-core';
import type { Seat } from './seat';

/** The first number of a French text. */
const numberIn = (text = '') => Number(/-?\d+(,\d+)?/.exec(text.replace(/\s/g, ''))?.[0].replace(',', '.'));

/**
 * A text without a number becomes NaN, which is near nothing, so an empty field counts as a
 * difference.
 */
const isNear = (a: number, b: number, by = 0.011) => Math.abs(a - b) <= by;

/** The shown price may be so many ms old. */
const priceAge = 3000;

const readScreen = (page: Page, { ids, foreignOrders }: Seat) =>
  page.evaluate(
    ({ ids, foreignOrders }) => {
      const text = (id: string) => document.getElementById(id)!.textContent!;
      const lines = [...document.querySelectorAll('#replay-line-orders .order-line-row')].map(row => ({
        size: row.querySelector('.order-line-quantity')!.textContent!,
        price: row.querySelector<HTMLElement>('.order-line-cancel')!.title.split('·').at(-1),
      }));
      // A listed order is cut at its signs: the size follows the first "·", the price the "@".
      const listed = (id: string) =>
        [...document.getElementById(id)!.children].map(({ textContent }) => ({
          size: textContent!.split('·')[1],
          price: textContent!.split('@')[1],
        }));
      return {
        status: text('status'),
        size: document.getElementById('replay-position-line')!.hidden ? '' : text('replay-position-size'),
        entry: text('replay-position-entry'),
        result: text('replay-position-result'),
        realized: text(ids.realized),
        open: text(ids.open),
        orders: foreignOrders ? listed(foreignOrders) : lines,
      };
    },
    { ids, foreignOrders },
  );

/** Where the position, the orders and the results on the screen differ from the broker's book. */
export async function screenDifferences(page: Page, seat: Seat): Promise<string[]> {
  const { book, account, symbol } = seat;
  const { market } = book;
  // Taken before the page is read, so that a slow reading widens the span of allowed prices and
  // doesn't narrow it.
  const since = market.now() - priceAge;
  const shown = await readScreen(page, seat);
  const found: string[] = [];
  const differs = (what: string, screen: unknown, truth: unknown) =>
    found.push(`${what}: the screen has "${screen}", the book ${truth}`);
  if (shown.status !== 'Flux connecté') found.push(`the status reads "${shown.status}"`);

  const { quantity = 0, average = 0 } = book.position(account, symbol) ?? {};
  const size = quantity ? `${quantity > 0 ? 'Long' : 'Short'} ${Math.abs(quantity)}` : '';
  // The entry is compared only once the size agrees, and not at all when flat.
  if (shown.size.replace('IBKR · ', '') !== size) differs('position', shown.size, size || 'none');
  else if (quantity && !isNear(numberIn(shown.entry), average)) differs('entry', shown.entry, average);

  // The last print at or before `since` is kept too, as its price still stood then. Without
  // `Math.max`, an index of -1 would leave only the newest print.
  const prints = market.prints(symbol, since - 120_000);
  const recent = prints.slice(
    Math.max(
      0,
      prints.findLastIndex(({ time }) => time <= since),
    ),
  );
  // Each price of the last moments gives a result that the screen may show. When flat, the
  // quantity of 0 makes them all 0, so the open result must read 0.
  const results = [market.quote(symbol).last, ...recent.map(({ price }) => price)].map(
    price => (price - average) * quantity * market.terms(symbol)!.pointValue,
  );
  for (const text of quantity ? [shown.open, shown.result] : [shown.open])
    if (!results.some(result => isNear(numberIn(text), result))) differs('open result', text, results[0]);
  const realized = book.dayResult(account);
  if (!isNear(numberIn(shown.realized), realized)) differs('realized', shown.realized, realized);

  const lines = shown.orders.map(({ size, price }) => `${numberIn(size)} at ${numberIn(price)}`);
  // What is left of an order counts: size 3 with 1 filled and a limit of 21000.25 gives "2 at
  // 21000.25". Both lists are sorted, since their order may differ.
  const working = book
    .openOrders(account)
    .map(order => `${order.size - order.filled} at ${order.limit ?? order.stop}`);
  if (String(lines.sort()) !== String(working.sort())) differs('orders', lines, String(working) || 'none');
  return found;
}
