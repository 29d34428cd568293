/*
 * Checks which orders entryTimes counts as entries, given a day's executions and the position that
 * is held at their end. Only the order ids are compared, not the times.
 */
import { expect, test } from 'vitest';
import type { ZirivezPosition, ZirivezTrade } from '../../types';
import { entryTimes } from './entry-times';

const contractId = 'MNQ';

/** Executions with their side and size, a second apart; those that close something have a result. */
const fills = (...rows: [orderId: number, size: number, closes?: 'closes'][]) =>
  rows.map(([orderId, size, closes], index) => ({
    id: index,
    contractId,
    orderId,
    side: size > 0 ? 0 : 1,
    size: Math.abs(size),
    profitAndLoss: closes ? 12 : null,
    creationTimestamp: new Date(1000 * index).toISOString(),
  })) as ZirivezTrade[];

// Each row gives the signed size held at the end, the fills and the order ids expected. In the
// second, going back from 2 over a buy of 4 gives -2, and over the sale of 4 gives 2 again: both
// orders crossed zero, so both count.
test.each<[string, number, ZirivezTrade[], number[]]>([
  ['an order that turns the position', -1, fills([1, 1], [2, -2, 'closes']), [1, 2]],
  ['each turn, also of a position from before', 2, fills([1, -4, 'closes'], [2, 4, 'closes']), [1, 2]],
  ['a turn in parts once', -2, fills([1, 1], [2, -1, 'closes'], [2, -1], [2, -1]), [1, 2]],
  ['no exit', 0, fills([1, 2], [2, -1, 'closes'], [3, -1, 'closes']), [1]],
  [
    'no exit that the lists don’t show yet',
    1,
    fills([1, -1], [2, 1, 'closes'], [3, 1], [4, -1, 'closes']),
    [1, 3],
  ],
])('the trades of a day count %s', (_, held, executions, entries) => {
  const position = { contractId, type: held > 0 ? 1 : 2, size: Math.abs(held) } as ZirivezPosition;
  const times = entryTimes(executions, held ? [position] : []);
  expect([...times.keys()].toSorted()).toEqual(entries);
});
