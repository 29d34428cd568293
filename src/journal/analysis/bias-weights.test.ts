/*
 * Pins down the numbers of the bias weighting: the default tables, the repair and conversion of
 * stored settings, and the thresholds that turn votes into directions and weights. Many cases
 * start from the real defaults and change a few fields, so a change to a default weight can break
 * tests far from the table. Expected values are written out as numbers, and `toBe` on an object
 * demands the shared default itself, not an equal copy.
 */
import { expect, test } from 'vitest';
import { percentages } from '../percentages';
import type { RegimeShift } from '../readings/regime';
import type { ReversalContext } from '../readings/reversal-context';
import type { JournalRow } from '../types';
import { applyHorizonWeight, biasFromOutlookScore, outlookBiasScore, weightedBias } from './bias-score';
import { defaultBiasWeights } from './bias-weights';
import { candleWeightedUnit } from './candle-pressure';
import { normalizeBiasWeights, validPercentages } from './normalize-bias-weights';

const { horizons, technical, reversal } = defaultBiasWeights;

// The first seventeen technical weights share 87, which leaves 8 for Fibonacci and 5 for the VWAP.
// The '15m' horizon lacks three reference units, so its own units shrink to 70 and the three
// follow at 10 each.
test('the default weights are whole and complete', () => {
  for (const group of [technical, ...Object.values(horizons)]) expect(validPercentages(group)).toBe(true);
  expect(Object.values(technical)).toEqual([13, 8, 7, 5, 5, 4, 5, 5, 3, 4, 4, 1, 1, 3, 1, 12, 6, 8, 5]);
  expect(Object.entries(horizons['15m'])).toEqual([
    ...Object.entries({ '15m': 26, '5m': 19, '1m': 6, 'last-30m': 13, 'last-1h': 6 }),
    ...Object.entries({ '1d': 10, 'last-4h': 10, 'last-2h': 10 }),
  ]);
  // This horizon names all four reference units itself, so none is added and '1d' keeps 9 instead
  // of the flat 10.
  expect(horizons['2h']).toEqual({ 'last-2h': 37, 'last-1h': 27, 'last-30m': 9, 'last-4h': 18, '1d': 9 });
  expect(horizons['last-2-weeks']['last-2-weeks']).toBe(28);
  // Three equal thirds round to 33 and leave one point over, which goes to the first key so that
  // the total stays 100.
  expect(percentages(['a', 'b', 'c'].map(key => [key, 1] as const))).toEqual({ a: 34, b: 33, c: 33 });
});

test.each<[string, unknown]>([
  ['nothing', null],
  ['a number', 7],
  ['a text', 'x'],
])('%s stored gives the defaults', (_, saved) => {
  expect(normalizeBiasWeights(saved)).toBe(defaultBiasWeights);
});

test('a damaged group falls back alone', () => {
  // Two shares change together here and the group is kept; in `short` one share changes alone and
  // the horizon returns to its default.
  const own = { ...horizons['1h'], 'last-1h': 34, 'last-30m': 24 };
  const short = { ...horizons['5m'], '5m': 23 };
  const weights = normalizeBiasWeights({
    horizons: { '1h': own, '5m': short },
    technical: { structure: 'all' },
    reversal: { ...reversal, multiplier: 4, maxMinutes: 30, bodyPercent: 24 },
    news: { majorMacro: 51, analyst: 0 },
  });
  expect(weights.horizons['1h']).toEqual(own);
  expect(weights.horizons['5m']).toEqual(horizons['5m']);
  expect(weights.technical).toEqual(technical);
  // Reversal settings are repaired field by field: the multiplier of 4 stays, while 30 minutes and
  // 24 per cent fall back.
  expect(weights.reversal).toEqual({ ...reversal, multiplier: 4 });
  // A stored 0 is a choice and survives; 51 is refused and becomes the default 30.
  expect(weights.news).toMatchObject({ majorMacro: 30, analyst: 0 });
});

test('what older versions stored keeps its meaning', () => {
  // Adds up to 100 without any reference unit. Four of them at 10 leave 60, so each old share is
  // multiplied by 0.6: 40 becomes 24.
  const old = { '1m': 40, '5m': 30, '15m': 20, 'last-30m': 10 };
  const references = { '1d': 10, 'last-4h': 10, 'last-2h': 10, 'last-1h': 10 };
  expect(normalizeBiasWeights({ horizons: { '1m': old } }).horizons['1m']).toEqual({
    '1m': 24,
    '5m': 18,
    '15m': 12,
    'last-30m': 6,
    ...references,
  });

  const technicalOf = (group: object) => normalizeBiasWeights({ technical: group }).technical;
  const keys = Object.keys(technical);
  // Paired by position with the first sixteen keys, so the order of the technical factors matters
  // here. An untouched old default must become the present one, not a rescaled copy.
  const formerDefault = [18, 14, 12, 8, 7, 5, 6, 6, 4, 4, 4, 2, 2, 4, 2, 2];
  expect(technicalOf(Object.fromEntries(formerDefault.map((weight, i) => [keys[i], weight])))).toBe(
    technical,
  );
  expect(technicalOf({ fibonacci: 100 })).toMatchObject({ fibonacci: 95, vwap: 5, structure: 0 });
  // The first factors shrink to 87: structure takes 68, and the 19 left for `candle` are divided
  // into 12 and 7 for `candlestick`.
  const split = technicalOf({ structure: 78, candle: 22 });
  expect(split).toMatchObject({ candle: 12, candlestick: 7, structure: 68, fibonacci: 8, vwap: 5 });
  expect(validPercentages(split)).toBe(true);

  // Five minutes with all else at default counts as the old default and becomes 15; once the
  // multiplier differs too, the five minutes are kept.
  const formerReversal = { ...reversal, maxMinutes: 5 };
  expect(normalizeBiasWeights({ reversal: formerReversal }).reversal.maxMinutes).toBe(15);
  const changed = { ...formerReversal, multiplier: 4 };
  expect(normalizeBiasWeights({ reversal: changed }).reversal).toEqual(changed);
});

test('too few votes give no direction', () => {
  expect(weightedBias({ structure: 1 }).direction).toBeUndefined();
  // A vote that is not a number doesn't count, so one signal remains where two are needed.
  expect(weightedBias({ structure: 1, sma: Number.NaN }).direction).toBeUndefined();
  // A weight of 0 disables a factor, which leaves one enabled and lets its single vote decide.
  expect(weightedBias({ candle: 1 }, { candle: 100, sma: 0 }).direction).toBe(1);
  // The limit itself already gives a direction: the mean is 0.08, and only a smaller one is a
  // range.
  expect(weightedBias({ structure: 0.08, sma: 0.08 }, { structure: 1, sma: 1 }).direction).toBe(1);
  expect(weightedBias({ structure: 0.07, sma: 0.07 })).toMatchObject({ direction: 0, strength: 'faible' });
});

// Each limit belongs to the higher grade. Below 0.2 the strength still reads weak, but the tone is
// neutral.
test.each([
  [0.19, 0, 'weak', 'neutral'],
  [0.2, 1, 'weak', 'bull-weak'],
  [-0.5, -1, 'normal', 'bear-normal'],
  [0.75, 1, 'strong', 'bull-strong'],
])('an outlook score of %d', (score, direction, strength, tone) => {
  expect(biasFromOutlookScore(score)).toEqual({ direction, strength, tone });
});

test('a plan keeps its grade when it is scored again', () => {
  // 0.58 lies between 0.5 and 0.75, so grading it again gives normal.
  expect(outlookBiasScore({ direction: -1, strength: 'normal' })).toBe(-0.58);
  expect(outlookBiasScore({})).toBe(0);
});

test('a break of regime leads, then a reversal, then the forming candle weighs', () => {
  // The casts stand for partial objects that hold just the fields the weighting reads.
  const regimeShift = { active: true, direction: -1 } as RegimeShift;
  const shortReversal = { kind: 'reversal', active: true, reversal: 1, multiplier: 3 } as ReversalContext;
  const pressure = { closed: 0, live: 0, share: 0.5, currentOnly: false, combined: 0 };
  const row: JournalRow = { key: '5m', label: '', levels: [], direction: 1 };
  // The regime multiplies 10 by 2.5; the reversal's factor of 3 is not applied on top.
  expect(applyHorizonWeight({ ...row, regimeShift, shortReversal }, 10)).toMatchObject({
    weight: 25,
    direction: -1,
  });
  // With no base weight, neither the break nor the reversal counts, and the row's own direction
  // returns.
  expect(applyHorizonWeight({ ...row, regimeShift, shortReversal }, 0)).toMatchObject({
    weight: 0,
    direction: 1,
  });
  const weigh = (scoreDelta: number, confirmedDirection: number, extra?: Partial<JournalRow>) =>
    candleWeightedUnit(
      { ...row, candlePressure: { ...pressure, scoreDelta, confirmedDirection }, ...extra },
      20,
    ).weight;
  // From a base of 20: +0.8 is capped at +0.5 and gives 30, -0.7 at -0.5 gives 10, a closed
  // direction that disagrees leaves 20, and a reversal gives 20 × 3 without the candle.
  expect([weigh(0.8, 1), weigh(-0.7, 1), weigh(0.8, -1), weigh(0.8, 1, { shortReversal })]).toEqual([
    30, 10, 20, 60,
  ]);
});
