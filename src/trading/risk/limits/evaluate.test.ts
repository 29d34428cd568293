/*
 * Pins how settings, readings and locks become a state, and how pauses, price levels and trading
 * periods behave around it. Each case is laid over a calm account and names just what differs.
 * Where one locks object goes through several calls, the calls play successive readings of the
 * same account, since judging writes into it.
 */
import { expect, test } from 'vitest';
import { riskStatusText } from '../status-line';
import type { RiskConfig, RiskLimit, RiskLocks, RiskReadings } from '../types';
import { evaluateRisk, withPause } from './evaluate';
import { defaultRisk } from './limits';
import { riskPauseExpiry, riskWeekStart } from './periods';
import { lossPriceLevels, riskPriceLevels } from './price-levels';
import { afterLiquidation } from './record';

const usd = (value: number): RiskLimit => ({ value, unit: 'usd' });
const percent = (value: number): RiskLimit => ({ value, unit: 'percent' });
/**
 * The session is a bare number that locks are compared with: 100 is today in these tests, 200 a
 * later day.
 */
const calm = { reference: 50_000, equity: 50_000, dailyPnl: 0, session: 100, available: true };
/**
 * Without a `locks` argument, each call gets a fresh object, so nothing carries over.
 */
const judge = (config: Partial<RiskConfig>, readings: Partial<RiskReadings> = {}, locks: RiskLocks = {}) =>
  evaluateRisk({ ...defaultRisk, ...config }, locks, { ...calm, ...readings });
const daily = 'Limite de perte quotidienne atteinte.';
const unread = 'Données de risque indisponibles.';
const mll = { automatic: true, zirivez: { mll: 48_000 } };

// An undefined reason means an inactive state, an empty one an active state with nothing to
// report. One per cent of 50,000 is 500, so a loss of exactly 500 counts; 299.999999995 is within
// the tolerance of 300. With -900 both loss limits are reached: the reason names the maximum,
// while the exit is the daily one. At an equity of 48,001 the typed maximum of 900 is ignored,
// because the automatic limit replaces it.
test.each<[Partial<RiskConfig>, Partial<RiskReadings>, string | undefined, string?]>([
  [{}, { available: false }, undefined],
  [{ daily: usd(500) }, { dailyPnl: -499.99 }, ''],
  [{ daily: percent(1) }, { dailyPnl: -500 }, daily, 'daily'],
  [{ daily: usd(500) }, { dailyPnl: -900, available: false }, unread],
  [{ daily: usd(500) }, { dailyPnl: undefined }, unread],
  [{ daily: percent(2) }, { reference: undefined }, unread],
  [{ daily: percent(101) }, {}, 'Une limite de perte dépasse 100 % du solde de référence.'],
  [
    { gain: usd(300) },
    { dailyPnl: 299.999999995, reference: undefined },
    'Limite de gain quotidienne atteinte.',
    'gain',
  ],
  [
    { daily: usd(500), maximum: usd(900) },
    { dailyPnl: -900, equity: 49_100 },
    'Perte totale maximale atteinte.',
    'daily',
  ],
  [{ maximum: usd(900) }, { ...mll, equity: 48_001 }, ''],
  [{}, { ...mll, equity: 48_000 }, 'MLL VevozudU atteint.', 'maximum'],
  [{}, { ...mll, equity: undefined }, ''],
])('%j at %j', (config, readings, reason, exit) => {
  const state = judge(config, readings);
  expect([state.reason, state.liquidation?.key]).toEqual([reason, exit]);
});

test('a daily lock outlives the loss and the limit but not its day; the maximum outlives the day', () => {
  const locks: RiskLocks = {};
  judge({ daily: usd(500), maximum: usd(600) }, { dailyPnl: -600, equity: 49_400 }, locks);
  // No limit is set any more, so the lock of session 100 alone keeps the state active.
  expect(judge({}, {}, locks)).toMatchObject({ reason: daily, liquidation: { blocked: true } });
  // The maximum's lock is still stored, but without a maximum in the settings it isn't looked at;
  // the next check shows it again.
  expect(judge({}, { session: 200 }, locks)).toEqual({ active: false });
  expect(judge({ maximum: usd(600) }, { session: 200 }, locks)).toMatchObject({ maximumLocked: true });
});

test.each([
  ['daily', -500],
  ['gain', 500],
] as const)('a %s block holds for its day when the rule is changed to liquidate only', (key, dailyPnl) => {
  const locks: RiskLocks = {};
  const { reason } = judge({ [key]: usd(500) }, { dailyPnl }, locks);
  const milder = { [key]: usd(500), [`${key}Action`]: 'liquidate' };
  // The first call also stored a day block, which overrules the milder action until the session
  // changes.
  expect(judge(milder, { dailyPnl }, locks)).toMatchObject({ reason, liquidation: { blocked: true } });
  expect(judge(milder, { dailyPnl, session: 200 }, locks).liquidation?.blocked).toBe(false);
});

test('a rule that only liquidates asks once a day, also during a pause', () => {
  const config = { daily: usd(500), dailyAction: 'liquidate' };
  const locks: RiskLocks = {};
  const state = judge(config, { dailyPnl: -500 }, locks);
  expect(state.reason).toBe('Limite de perte quotidienne atteinte · Liquidation en cours.');
  expect(withPause(state, { pauseUntil: 2 }, 1)).toMatchObject({
    pauseUntil: 2,
    liquidation: { key: 'daily' },
  });
  const done = afterLiquidation(locks, state.liquidation!);
  // The loss has grown to 700, yet session 100 has had its liquidation and asks for no second one.
  expect(judge(config, { dailyPnl: -700 }, done)).toMatchObject({ reason: '', liquidation: undefined });
  expect(judge(config, { dailyPnl: -700, session: 200 }, done).liquidation?.session).toBe(200);
});

test.each([
  [undefined, ''],
  ['liquidate-block', 'Limite de perte par trade atteinte · Compte bloqué pour la séance.'],
])('the position that reached its limit must go until it is seen gone (%s)', (tradeAction, afterwards) => {
  const config = { trade: usd(100), tradeAction };
  const locks: RiskLocks = {};
  const at = (positionKey: string, pnl: number) => ({ contractId: positionKey, positionKey, pnl });
  judge(config, { tradePositions: [at('a', -99), at('b', -100)] }, locks);
  // Neither a recovery to +50 nor a reading without positions clears the exit; it takes a list
  // that no longer holds `b`.
  for (const tradePositions of [[at('b', 50)], undefined])
    expect(judge(config, { tradePositions }, locks).liquidation?.positionKey).toBe('b');
  expect(judge(config, { tradePositions: [] }, locks)).toMatchObject({
    reason: afterwards,
    liquidation: undefined,
  });
});

test('the line and the levels tell the distance to each limit', () => {
  const state = judge({ daily: usd(500), maximum: usd(900) }, { dailyPnl: -100, equity: 50_100 });
  expect(riskStatusText(state, 0).replace(/\s/g, ' ')).toBe(
    'Jour -100,00 USD / −500,00 $ US · Total +100,00 USD / −900,00 $ US',
  );
  // Short 2 at 20 USD a point is a slope of -40. The daily limit has 500 - 100 = 400 USD left, or
  // 10 points; the maximum has 900 + 100 = 1,000, or 25 points. Both lie above 1000 because a
  // short loses when the price rises.
  expect(riskPriceLevels(state, 1000, -2, 20).map(({ price }) => price)).toEqual([1010, 1025]);
  // 105 USD at a slope of 40 is 2.625 points. From 100 that gives 97.375, which goes down to the
  // tick 97.25, and 102.625 for the short, which goes up to 102.75. The tag without a distance
  // gets no level.
  const level = (slope: number) =>
    lossPriceLevels(
      100,
      slope,
      [
        ['a', 105],
        ['b', undefined],
      ],
      0.25,
    );
  expect([...level(40), ...level(-40)].map(({ price }) => price)).toEqual([97.25, 102.75]);
});

// The columns are now, the end of the pause and the start of the week. At 17:30 the day has
// closed, so the pause runs to the next day's close; from Saturday it runs to Monday's. The offset
// changes from -05:00 to -04:00 because New York moves its clocks on 8 March 2026.
test.each([
  ['03-03T16:59-05:00', '03-03T17:00-05:00', '03-01T18:00-05:00'],
  ['03-03T17:30-05:00', '03-04T17:00-05:00', '03-01T18:00-05:00'],
  ['03-07T12:00-05:00', '03-09T17:00-04:00', '03-01T18:00-05:00'],
  ['03-08T18:30-04:00', '03-09T17:00-04:00', '03-08T18:00-04:00'],
])('at %s a whole day’s pause ends at %s, and the week began at %s', (...texts) => {
  const [now, end, week] = texts.map(text => Date.parse(`2026-${text}`));
  expect([riskPauseExpiry('session', now), riskWeekStart(now)]).toEqual([end, week]);
});
