/*
 * Feeds single levels into one shared book, so each expectation builds on the calls before it.
 */
import { expect, test } from 'vitest';
import { applyMarketDepth, emptyDepth } from './depth-book';

test('levels and best quotes keep the book', () => {
  const book = emptyDepth();
  const apply = (type: number, price?: number, currentVolume?: number, tick = 0.25) =>
    applyMarketDepth(book, { type, price, currentVolume }, tick);

  // 100.13 / 0.25 is 400.52, which rounds to tick 401.
  expect(apply(1, 100.13, 4)).toBe(true);
  expect(apply(2, 100, 7)).toBe(true);
  expect([...book.ask, ...book.bid]).toEqual([
    [401, 4],
    [400, 7],
  ]);

  apply(3, 100.25, 4);
  apply(3, 100.25, 0);
  expect(book.best?.ask).toEqual({ tick: 401, size: 4 });
  // A zero size keeps the best quote at its own tick, 401, but clears it when told for another,
  // here 402.
  apply(3, 100.5, 0);
  expect(book.best?.ask).toBeUndefined();

  apply(10, 100.25, 5);
  apply(1, 100.25, 0);
  expect([book.ask.size, book.best?.ask]).toEqual([0, undefined]);

  for (const refused of [apply(5, 100, 1), apply(1, 100, 1, 0), apply(2, undefined, 1), apply(2, 100)])
    expect(refused).toBe(false);
  expect(book.bid.get(400)).toBe(7);

  expect(apply(6)).toBe(true);
  expect([book.bid.size, book.best]).toEqual([0, {}]);
});
