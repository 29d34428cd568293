/*
 * Checks two rules of the mini cards' choices without any market in the state. The first test
 * follows one list of three 5-minute bars through selectedMiniHistory, once as a seed and once as
 * the card's own candles. The second joins three simulated windows only by the stored value that
 * the test hands from one to the others.
 */
import { expect, test, vi } from 'vitest';
import { createLiveState } from '../market-state';
import { ibkrEquityAsset } from '../relays/ibkr-equities';
import { miniSeed, selectedMiniHistory } from './selected-history';
import { createMiniSelection } from './selection';

const minute = 60_000;
const open = Date.parse('2026-03-05T14:30:00Z');
const bars = [0, 5, 10].map(n => ({ time: open + n * minute, o: 10, h: 11, l: 9, c: 10 }));
const card = { symbol: 'AAPL', contract: 'AAPL', minutes: 5, source: 'IBKR', bars };

test.each([
  ['its seed', () => ({ seed: miniSeed(card, 'AAPL', open + 12 * minute), readCandles: () => undefined })],
  ['its standing candles', () => ({ readCandles: () => card })],
])("a card's forming candle never becomes history through %s", (_, selection) => {
  const state = createLiveState('ibkr', { symbol: 'AAPL', ...selection() });
  state.contract = ibkrEquityAsset('IBKR.STK.AAPL');
  // For the card's own list the pass at minute 12 must come first: it fixes when the list was
  // seen, so the bar of minutes 10 to 15 stays out at minute 20, too.
  for (const now of [12, 20]) expect(selectedMiniHistory(state, '5m', open + now * minute)).toHaveLength(2);
});

function windowWith(mayLeave: boolean) {
  const set = vi.fn().mockResolvedValue(undefined);
  const selectMainContract = vi.fn();
  const selection = createMiniSelection({
    state: {
      selectedChartFeed: 'zirivez',
      preferredContract: 'MNQ',
      contracts: [],
      favoriteContracts: new Set(),
    },
    storage: { set },
    useIB: true,
    lastMnq: () => undefined,
    readCard: () => undefined,
    mayLeave: async () => mayLeave,
    selectMainContract,
    requestChart() {},
  });
  return { ...selection, set, selectMainContract };
}

test('a choice is applied once in each window, but in none whose trader stays with his position', async () => {
  const [first, second, held] = [true, true, false].map(windowWith);
  await held.selectMiniChartSymbol('MES');
  await first.selectMiniChartSymbol('MES');
  const changes = { mainChartMiniSelection: { newValue: first.set.mock.calls[0][0].mainChartMiniSelection } };
  // Without a market isShown cannot stop a repeat: the first window and the second call of the
  // second are refused because the choice is no newer than the last one they know.
  for (const one of [first, second, second, held]) await one.receiveMiniSelection(changes);
  for (const { selectMainContract } of [first, second])
    expect(selectMainContract.mock.calls).toMatchObject([
      [{ id: 'IBKR.FUT.MES', provider: 'ibkr' }, { symbol: 'MES' }],
    ]);
  expect(held.selectMainContract).not.toHaveBeenCalled();
  expect(held.set).not.toHaveBeenCalled();
});
