/*
 * Pins which source wins for a figure of an account and when that figure counts as too old. The
 * cases lay small changes over one flat paper account at a fixed time, so an expectation shows the
 * effect of its own change alone. The last test turns to what an account may do: trade, and add to
 * a protected position.
 */
import { expect, test } from 'vitest';
import type { IbkrAccountDetail, IbkrRelaySnapshot } from '../snapshot';
import { ibkrProtectedAddCapability, ibkrTradingMessage } from './readiness';
import { type IbkrAccountValues, ibkrAccountValues, ibkrMarginProjection } from './values';

const now = Date.UTC(2026, 2, 6, 15);
/**
 * The age is in ms before the fixed time: usd(100, 5000) is 100 dollars reported five seconds
 * earlier.
 */
const usd = (value: number, age = 0) => ({ value, currency: 'USD', time: now - age });
const detail = (more: Partial<IbkrAccountDetail>) => ({
  accountDetail: { account: 'DU1', ready: true, values: {}, ...more },
});
const flat: IbkrRelaySnapshot = {
  connected: true,
  accounts: ['DU1'],
  mode: 'paper',
  ordersEnabled: true,
  positionsReady: true,
  ordersReady: true,
  positions: [],
  summary: { DU1: { NetLiquidation: usd(100, 5000) } },
};

// NetLiquidation starts as 100 at five seconds old, so a window value of 101 from this moment
// wins, while one in CAD is dropped because the summary makes USD the base. The P&L of 31 s may
// still be shown but no longer decides a limit.
test.each<[string, Partial<IbkrRelaySnapshot>, IbkrAccountValues]>([
  ['the later source', detail({ values: { NetLiquidation: usd(101) } }), { balance: 101 }],
  ['an old window', detail({ values: { AvailableFunds: usd(1, 211_000) } }), { availableFunds: undefined }],
  [
    'another currency',
    detail({ values: { NetLiquidation: { ...usd(7), currency: 'CAD' } } }),
    { balance: 100 },
  ],
  ['no open P&L', {}, { displayUnrealized: 0, pnlSource: 'Compte à plat dans TWS' }],
  [
    'a P&L of 31 s',
    { pnl: { DU1: { daily: -5, time: now - 31_000 } } },
    { daily: undefined, displayDaily: -5 },
  ],
  ['a P&L of yesterday', { pnl: { DU1: { daily: -5, time: now - 864e5 } } }, { displayDaily: undefined }],
  ['no time', { pnl: { DU1: { daily: -5 } } }, { displayDaily: undefined }],
  [
    'equity and margin',
    detail({ values: { 'NetLiquidation-C': usd(90), 'MaintMarginReq-C': usd(30) } }),
    { cushion: { value: 60, time: now } },
  ],
])('the values of an account with %s', (_, change, values) => {
  expect(ibkrAccountValues({ ...flat, ...change }, 'DU1', now)).toMatchObject(values);
});

// A cushion of 8000 over 2 contracts at 20 dollars a point lasts 200 points: 19,800 for a long
// from 20,000, and 20,200 for a short.
test.each([
  [2, 0, { price: 19_800 }],
  [-2, 0, { price: 20_200 }],
  [2, 46_000, { message: 'Coussin futures IBKR et cours de référence à synchroniser.' }],
])('the margin call of %i contracts, with a cushion %i ms old', (quantity, age, projection) => {
  const snapshot = { ...flat, positions: [{ account: 'DU1', conId: 7, symbol: 'NQH6', quantity }] };
  const portfolio = { 7: { quantity, price: 20_000, multiplier: 20, currency: 'USD', time: now } };
  const values = { portfolio, cushion: usd(8000, age), usdRate: 1 };
  const chart = { name: 'NQH6', tickSize: 0.25 };
  expect(ibkrMarginProjection(snapshot, 'DU1', chart, { conId: 7 }, values, now)).toMatchObject(projection);
});

test('a paper account trades only in paper mode, where alone an old relay may add', () => {
  const old = { ...flat, protectedAdd: true, protectedPositions: [] };
  const live = { ...old, mode: 'live' } as const;
  expect(ibkrTradingMessage(old, 'DU1', true)).toBe('');
  expect(ibkrTradingMessage(live, 'DU1', true)).toContain('Le mode du relais diffère');
  expect([ibkrProtectedAddCapability(old, 'DU1'), ibkrProtectedAddCapability(live, 'U1')]).toEqual([
    'paper-legacy',
    undefined,
  ]);
});
