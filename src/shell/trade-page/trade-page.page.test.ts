/*
 * Feeds small pages to both readers, which take a figure only when exactly one account or contract
 * fits.
 */
import { expect, test } from 'vitest';
import { readLossLimits } from './loss-limits';
import { readOrderBook } from './order-book';

/**
 * Label and amount stand in separate elements, so the reader must climb from the span to the div
 * to find the dollars.
 */
const mll = '<div><span>MLL:</span> <b>$48,000.00</b></div>';

// With no option marked as selected, the browser chooses the first, `EVAL-12`, so `EVAL-1` counts
// as absent. In the last case the hidden amount is skipped, and `3 $50` does not begin with a
// dollar sign.
test.each([
  [`<p>EVAL-1</p>${mll}<p>DMLL $1,200.50</p><p>DLL: -$1,000</p>`, { mll: 48_000, dmll: 1200.5, dll: -1000 }],
  [`<select><option>EVAL-12<option selected>EVAL-1</select>${mll}`, { mll: 48_000 }],
  [`<select><option>EVAL-12<option>EVAL-1</select>${mll}`, { reason: 'account' }],
  [`<p>EVAL-1</p><p>EVAL-12</p>${mll}`, { reason: 'ambiguous' }],
  [`<p>EVAL-1</p>${mll}<p>MLL $46,000</p>`, { reason: 'ambiguous' }],
  [`<p>EVAL-1</p><div hidden>${mll}</div><div><span>MLL</span> 3 <b>$50</b></div>`, { reason: 'hidden' }],
])('the limits of %s', (markup, limits) => {
  document.body.innerHTML = markup;
  expect(readLossLimits(document.body, 'EVAL-1', ['EVAL-1', 'EVAL-12'])).toEqual(limits);
});

test('the order book is that of the wanted contract', () => {
  const book = (name: string, bid: number) =>
    `<section><h2>${name}</h2><table><tr><th>Bid<th>Price<th>Ask<th>Volume<tr><td>${bid}<td>20,000.25<td><td>1,200</table></section>`;
  document.body.innerHTML = book('NQH6', 1) + book('MNQH26', 7);
  // The empty ask cell reads as undefined, which `toEqual` treats like a missing field.
  expect(readOrderBook(document.body, ['MNQH6', 'MNQH26'])).toEqual([
    { price: 20_000.25, bid: 7, volume: 1200 },
  ]);
  expect(readOrderBook(document.body, ['NQH6'])).toMatchObject([{ bid: 1 }]);
  expect(readOrderBook(document.body, ['MESH6'])).toBeUndefined();
});
