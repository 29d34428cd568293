/*
 * Pins the loss levels and live totals to worked numbers for one small account. A base view holds
 * a long position with fresh readings, and each test overrides the few fields it is about. The
 * time is fixed and passed in, so freshness does not depend on the clock.
 */
import { expect, test } from 'vitest';
import { newYorkTime } from '../../../desk/clock';
import type { OrderPreview } from '../chart-orders/types';
import type { BrokerView } from '../zirivez/types';
import { zirivezLiveTotals, zirivezOpenPnl } from './live-totals';
import { zirivezLossPriceLevels } from './loss-levels';

const now = newYorkTime('2026-03-04T10:00');
/**
 * Long 2 at 500; a tick of 0.25 worth 0.50 makes 2 USD a point per contract, so 4 USD for the
 * position.
 */
const position = { id: 5, accountId: 1, contractId: 'MNQ', type: 1, size: 2, averagePrice: 500 };
const stats = {
  balance: 49_000,
  observedAt: now,
  session: newYorkTime('2026-03-03T18:00'),
  daily: -300,
  dailyObservedAt: now,
};
const flat = { position: undefined, accountPositions: [] };

const viewOf = (more: object = {}) =>
  ({
    contract: { id: 'MNQ', tickSize: 0.25, tickValue: 0.5 },
    account: { id: 1 },
    stats,
    stale: false,
    orders: [],
    position,
    accountPositions: [position],
    observedAt: now,
    tradePrice: 510,
    tradeTime: now,
    ...more,
  }) as unknown as BrokerView;

const levels = (more?: object, preview?: OrderPreview, dll = 1000) =>
  zirivezLossPriceLevels(viewOf(more), { mll: 48_000, dll }, now, preview);
const prices = (...given: Parameters<typeof levels>) =>
  Object.fromEntries(levels(...given).map(({ tag, price }) => [tag, price]));

// The MLL margin is 49,000 − 48,000 = 1000, or 250 points below 500. The daily room is 1000 − 300
// = 700, or 175 points. The projection adds the open gain of 40 at 510.
test('a position has its MLL and its daily level', () => {
  expect(prices()).toEqual({ 'Perte max · MLL': 250, 'Perte jour · DLL': 325 });
  expect(levels()[0].mllProjection).toEqual({ margin: 1040, usdPerPoint: 4, contracts: 2 });
  // With no dashboard limit the local 500 applies: 200 left is 50 points.
  expect(prices({ risk: { ready: true, daily: 500 } }, undefined, 0)['Perte jour · local']).toBe(450);
});

// Three contracts move 6 USD a point from 510. The daily 700 is 116.67 points, so 393.33 goes down
// to 393.25 for a buy and 626.67 up to 626.75 for a sale.
test('an order being prepared has dashed ones, on the tick at which the loss is reached', () => {
  expect(prices(flat, { quantity: 3 })).toEqual({
    'DLL prévue · Achat 3': 393.25,
    'MLL prévu · Long 3': 343.25,
    'DLL prévue · Vente 3': 626.75,
    'MLL prévu · Short 3': 676.75,
  });
  expect(levels(flat, { quantity: 3 })[1]).toMatchObject({
    dash: [6, 4],
    mllProjection: { margin: 1000, planned: true },
  });
  // At 490 the held two have lost 40, which leaves 660; four contracts at 8 USD a point cover that
  // in 82.5 points. Selling two would leave nothing held, hence no level.
  const added = prices({}, { quantity: 2, price: 490 });
  expect(added).toEqual({ ...prices(), 'DLL prévue · Achat 2': 407.5 });
});

test('a daily limit that is used up has no level, and one that the price has passed stays', () => {
  const [spent, order] = [{ ...stats, daily: -1000 }, { quantity: 1 }];
  expect(Object.keys(prices({ ...flat, stats: spent }, order))).toEqual([
    'MLL prévu · Long 1',
    'MLL prévu · Short 1',
  ]);
  expect(Object.keys(prices({ stats: spent, tradePrice: 490 }, order))).toEqual(['Perte max · MLL']);
  // At 320 the open loss of 720 exceeds the 700 left, so the order gets no level while the
  // position keeps its own at 325.
  expect(Object.keys(prices({ tradePrice: 320 }, order))).toEqual(['Perte max · MLL', 'Perte jour · DLL']);
});

/**
 * The open gain of 40 on top of the balance of 49,000 and the day's −300.
 */
const live = { equity: 49_040, freshEquity: 49_040, daily: -260 };
// An old price removes the totals but not the position's levels, which are measured from its
// average price.
test.each([
  ['all is fresh', {}, live, 2],
  ['the inventory is old', { observedAt: now - 16_000 }, { ...live, freshEquity: undefined }, 0],
  [
    'the balance is old',
    { stats: { ...stats, observedAt: now - 31_000 } },
    { ...live, freshEquity: undefined },
    1,
  ],
  ['the ledger is yesterday’s', { stats: { ...stats, session: 0 } }, { ...live, daily: undefined }, 1],
  ['the price is old', { tradeTime: now - 31_000 }, {}, 2],
  ['the view is stale', { stale: true }, {}, 0],
  ['another contract is held', { accountPositions: [position, { ...position, contractId: 'NQ' }] }, {}, 0],
])('totals and levels when %s', (_, more, totals, count) => {
  const view = viewOf(more);
  const { equity, freshEquity, daily } = zirivezLiveTotals(view, zirivezOpenPnl(view), now);
  expect({ equity, freshEquity, daily }).toEqual(totals);
  expect(levels(more)).toHaveLength(count);
});
