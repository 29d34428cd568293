/*
 * Checks the decisions of entryOrderPolicy for one standard long request that each test changes in
 * a few fields. The request has a price of 200 on a 0.25 grid, a horizon of 30 minutes and a zone
 * of the averages from 197 to 198.1, so without further facts it ends in a limit at 198. The cases
 * go through forecasts, triggers, grid levels, wicks and far prices. The last test feeds random
 * and unusable numbers and checks only rules that hold for any permitted order.
 */
import { expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import type { ForecastScenario, JournalForecast } from '../types';
import { type EntryOrderRequest, entryOrderPolicy } from './order-policy';
import type { EntryConfirmation, FastAverageEntry } from './types';

/**
 * 15:00 UTC is 10:00 in New York on this day, so a forecast one minute older is reported as 09 h
 * 59.
 */
const now = Date.UTC(2025, 2, 4, 15);
const fastEntry = {
  available: true,
  side: 1,
  asOf: now,
  frameMs: minute,
  atr: 8,
  zone: { low: 197, high: 198.1 },
  extensionDistance: 6,
} as FastAverageEntry;
/**
 * A change is spread last, so passing fastEntry as undefined really removes the averages and lets
 * levels or wicks carry the entry.
 */
const ask = (change: Partial<EntryOrderRequest> = {}) =>
  entryOrderPolicy({
    side: 1,
    price: 200,
    tickSize: 0.25,
    asOf: now,
    horizonMs: 30 * minute,
    fastEntry,
    ...change,
  });
const scenario = (key: ForecastScenario['key'], frequency: number, direction = -1) => ({
  key,
  frequency,
  direction,
  label: '',
});
const forecast = (scenarios: ForecastScenario[], change: Partial<JournalForecast> = {}): JournalForecast => ({
  key: '5m',
  anchor: 200,
  direction: 0,
  sampleSize: 42,
  scenarios,
  horizonMs: 30 * minute,
  asOf: now - minute,
  closedAt: now - minute,
  ...change,
});
const trigger: EntryConfirmation = {
  confirmed: true,
  requiresImmediate: true,
  side: 1,
  triggerPrice: 200,
  time: now,
  frameMs: minute,
};
/**
 * The upper edge of the zone, 198.1, comes down to 198 on the 0.25 grid, and the lower edge of 197
 * is the invalidation.
 */
const limitOnZone = { orderType: 'limit', entry: 198, invalidationPrice: 197, conditional: true };

test('a likely scenario against the trade refuses it, a correction only its market order', () => {
  // The trigger is passed along so that only the forecast can be what prevents a market order.
  const against = (kind: ForecastScenario['key'], change?: Partial<JournalForecast>) =>
    ask({ forecast: forecast([scenario(kind, 0.7)], change), confirmation: trigger });
  // The number formats may put no-break spaces into the text; turning all white space into plain
  // spaces lets the sentence be compared.
  expect(against('reversal').reason.replace(/\s/g, ' ')).toBe(
    'Attendre : retournement baissier annoncé à 70 % sur 42 cas. Aucune entrée LONG tant que cette prévision contraire n’est pas révisée. Prévision du 2025-03-04 09 h 59 NY, horizon 30 min ; trade 30 min.',
  );
  expect(against('continuation').allowed).toBe(false);
  // With 29 cases the same reversal no longer stands against the trade, and the trigger gets its
  // market order.
  expect(against('reversal', { sampleSize: 29 })).toMatchObject({ orderType: 'market' });
  expect(against('correction')).toMatchObject({
    ...limitOnZone,
    reason: expect.stringMatching(/^Correction baissière à 70.% sur 42 cas/),
    forecastConflict: { kind: 'correction', direction: -1 },
  });
});

test('a forecast that is false, stale or from the future stops the entry', () => {
  const reasonFor = (change: Partial<JournalForecast>, scenarios: ForecastScenario[] = []) =>
    ask({ forecast: forecast(scenarios, change) }).reason;
  expect(reasonFor({ asOf: now + 1 })).toMatch('Prévision future');
  // One millisecond beyond the 30 minutes of the horizon is enough to make the forecast stale.
  expect(reasonFor({ asOf: now - 30 * minute - 1 })).toMatch('Prévision périmée.');
  // The shares add up to 1.1, more than all cases together.
  const impossible = [scenario('reversal', 0.5), scenario('other', 0.3), scenario('correction', 0.3)];
  expect(reasonFor({}, impossible)).toMatch('Fréquences de prévision invalides');
});

test('a trigger asks for a market order only where the price still is', () => {
  expect(ask({ confirmation: trigger })).toMatchObject({
    orderType: 'market',
    entry: 200,
    marketImmediate: true,
    invalidationPrice: 197,
  });
  // Two ticks away at most, and never before the trigger is reached.
  const orderAt = (price: number, change: Partial<EntryConfirmation> = {}) =>
    ask({ price, confirmation: { ...trigger, ...change } }).orderType;
  // A tenth of the ATR, 0.8, is more than two ticks, 0.5, and sets the reach. So 0.75 past the
  // trigger is still near, 1 is too far, and a tick before the trigger has not reached it.
  expect([200.75, 201, 199.75].map(price => orderAt(price))).toEqual(['market', 'limit', 'limit']);
  // An age of exactly one bar still counts. A millisecond more, a time in the future or the other
  // side gives a wait, which has no order type.
  expect(orderAt(200, { time: now - minute })).toBe('market');
  expect(orderAt(200, { time: now - minute - 1 })).toBeUndefined();
  expect(orderAt(200, { time: now + 1 })).toBeUndefined();
  expect(orderAt(200, { side: -1 })).toBeUndefined();

  // A forecast over 25 minutes can't be compared with a trade of 30, so a plain trigger loses its
  // market order.
  const otherHorizon = forecast([], { horizonMs: 25 * minute });
  expect(ask({ forecast: otherHorizon, confirmation: trigger })).toMatchObject({
    ...limitOnZone,
    reason: expect.stringMatching(/^Les horizons diffèrent/),
  });
  // A confirmed breakout keeps its market order despite the other horizon, and the broken level
  // becomes the invalidation.
  const breakout: EntryConfirmation = { ...trigger, kind: 'confirmed-breakout', level: 199.5 };
  expect(ask({ forecast: otherHorizon, confirmation: breakout, price: 200.25 })).toMatchObject({
    orderType: 'market',
    invalidationPrice: 199.5,
    reference: { kind: 'confirmed-breakout' },
  });
  // Trigger and price are both at the level instead of a tick beyond it, so the breakout isn't
  // accepted and the limit on the zone remains.
  expect(ask({ confirmation: { ...breakout, level: 200 } }).orderType).toBe('limit');
});

test('a limit stands on the grid, at least a tick away from the price', () => {
  const entryOn = (side: number, level: number, price: number) => {
    const levels = [{ price: level }];
    return ask({ side, price, fastEntry: undefined, supports: levels, resistances: levels }).entry;
  };
  // A long limit is rounded down and a short one up, away from the price: 100.13 becomes 100 or
  // 100.25.
  expect(entryOn(1, 100.13, 101)).toBe(100);
  expect(entryOn(-1, 100.13, 100)).toBe(100.25);
  expect(entryOn(1, 100, 100.25)).toBe(100);
  expect(entryOn(1, 100, 100)).toBeUndefined();
  // A level that expires at this very moment is already out, and one dated a millisecond ahead
  // isn't known yet.
  const expired = { price: 190, expiresAt: now };
  const later = { price: 190, time: now + 1 };
  expect(ask({ fastEntry: undefined, supports: [expired, later] }).reason).toMatch(
    'Attendre une zone réelle',
  );
});

test('the newest of equal wicks is the reference, and none that ends later', () => {
  const wick = (minutesAgo: number, l: number): Bar => ({
    time: now - minutesAgo * minute,
    o: 200,
    h: 201,
    l,
    c: 200,
  });
  // The last bar only starts now, so its low of 199 can't be used although it is nearest to the
  // price. Of the others 195 is nearer than 194, and the lower wick serves as the invalidation.
  const wicks = [wick(3, 195), wick(2, 195), wick(1, 194), wick(0, 199)];
  expect(ask({ fastEntry: undefined, wicks })).toMatchObject({
    entry: 195,
    invalidationPrice: 194,
    reference: { kind: 'recent-lower-wick', time: now - 2 * minute },
  });
});

test('a price that ran away waits, or takes the nearest reference', () => {
  // The price is 5.9 above the zone, within the allowed 6; at 204.5 the distance is 6.4 and the
  // pullback counts as too long.
  expect(ask({ price: 204 })).toMatchObject({ entry: 198 });
  const far = { price: 204.5, supports: [{ price: 202, name: 'Support 5 min' }] };
  expect(ask(far)).toMatchObject({ allowed: false, code: 'extended-pullback' });
  expect(ask({ ...far, allowExtendedPullback: true })).toMatchObject({
    entry: 202,
    reference: { kind: 'support' },
    reason: expect.stringMatching('sur Support 5 min'),
  });
});

test('never proposes a limit on the wrong side of the price, whatever it is given', () => {
  // A fixed seed draws the same 10,000 rounds in every run, so a failure can be repeated.
  let seed = 7;
  const random = () => {
    seed = (Math.imul(seed, 1_664_525) + 1_013_904_223) >>> 0;
    return seed / 2 ** 32;
  };
  const pick = <T>(...values: T[]) => values[Math.floor(random() * values.length)];
  // Only one value in five is a real price, between 195 and 205; the others must lead to a wait or
  // be passed over.
  const near = () => pick(200 + 10 * (random() - 0.5), Number.NaN, 0, -1, Infinity);
  for (let round = 0; round < 10_000; round++) {
    const side = pick(1, -1);
    const price = near();
    const tickSize = pick(0.25, 0.1, 0.01, 1);
    const levels = [{ price: near() }, { price: near(), asOf: now - random() * 1e7 }];
    const low = near();
    const result = ask({
      side,
      price,
      tickSize,
      supports: levels,
      resistances: levels,
      wicks: [{ time: now - 2 * minute, o: low, h: low + 1, l: low, c: low }],
      fastEntry: pick(undefined, { ...fastEntry, zone: { low, high: low + 0.3 } }),
      confirmation: pick(undefined, { ...trigger, side, triggerPrice: near() }),
      allowExtendedPullback: pick(true, false),
    });
    if (!result.allowed) continue;
    expect(result.entry).toBeGreaterThan(0);
    // The factor leaves room for rounding errors of steps such as 0.1 when the limit is exactly
    // one tick away.
    if (result.orderType === 'limit') expect((price - result.entry) * side).toBeGreaterThan(0.999 * tickSize);
    if (result.invalidationPrice !== undefined)
      expect((result.entry - result.invalidationPrice) * side).toBeGreaterThan(0);
  }
});
