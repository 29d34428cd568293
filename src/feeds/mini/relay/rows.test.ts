/*
 * Checks which rows takeRow lets in and when it keeps the earlier bars. Each case stores one bar
 * at revision 0000000a-1, then sends a second row and compares the closing prices and known.
 */
import { expect, test } from 'vitest';
import { createFeedState, createSeries } from '../state';
import { type GroupRow, takeRow } from './rows';

/**
 * Minute c with all four prices at c, so the closes name the bars. bar(1e9) lies at 6e13 ms, far
 * in the future.
 */
const bar = (c: number) => ({ time: 60_000 * c, o: c, h: c, l: c, c });

test.each<[string, Partial<GroupRow>, number[], boolean]>([
  ['a new revision replaces the bars', { bars: [bar(2)] }, [2], true],
  ['unsound bars are left out', { bars: [bar(2), { ...bar(3), l: 4 }, bar(1e9)] }, [2], true],
  ['a pending row keeps those of its epoch', { pending: true, bars: [] }, [1], false],
  ['a new epoch empties them', { revision: '0000000b-1', pending: true, bars: [] }, [], false],
  ['another contract is ignored', { contract: 'NQH6', bars: [bar(2)] }, [1], true],
  ['so is a malformed revision', { revision: 'a-2', bars: [bar(2)] }, [1], true],
])('%s', (_, change, closes, known) => {
  const state = createFeedState();
  const series = createSeries('MNQ', 1);
  state.series.set('MNQ', series);
  const row = { symbol: 'MNQ', contract: 'MNQH6' };
  takeRow(state, { ...row, revision: '0000000a-1', bars: [bar(1)] });
  takeRow(state, { ...row, revision: '0000000a-2', ...change });
  expect([series.ib!.bars.map(({ c }) => c), series.ib!.known]).toEqual([closes, known]);
});
