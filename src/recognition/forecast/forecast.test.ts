/*
 * Follows a made-up result through projection, weighting with the journal's bias, the choice of
 * what to show and the marks on the chart. The cases share one recognition and one journal
 * forecast, and change them by spreading into new objects, so no case disturbs another. The last
 * test checks the merging of steps into lanes by itself.
 */
import { expect, test } from 'vitest';
import type { JournalForecast, VisualCue } from '../../journal/types';
import { minute } from '../../market-time/time/clock';
import { defaultSettings } from '../control/settings';
import { chooseForecast } from './choice';
import { scenarioLanes } from './draw-scenarios';
import { forecastPlan } from './plan';
import { recognitionProjection, recognitionTargetScenarios } from './projection';
import { resultOf } from './result.fixture';
import { combineRecognitionJournal } from './reweighting';
import { compactForecastScenarioModel, forecastModelComparison } from './scenario-model';
import type { ScenarioForecast } from './types';

const now = 1e9;
/**
 * A horizon of 10 minutes gives the fixture's two steps offsets of 5 and 10, one five-minute
 * candle each.
 */
const query = { asOf: now, horizon: 10 };
const result = resultOf(query);
/**
 * The default counts, 25, 15, 5 and 5, add up to the sample size of 50. The weighting depends on
 * that: a case below takes one scenario away and expects no change.
 */
const recognition = {
  ...query,
  frame: '5m',
  minutes: 5,
  direction: 1,
  anchor: 100,
  sampleSize: 50,
  allScenarios: recognitionTargetScenarios(result),
  scenarios: recognitionProjection(result, defaultSettings)!.scenarios,
};
const bias = { asOf: now, direction: 1, strength: 'strong', horizonLabel: 'Général', newsAdjusted: false };
/**
 * Holds just what these tests need, hence the cast. Only 120 has a touch probability, so it is the
 * one end named when this projection stands behind the recognition.
 */
const journal = {
  key: '5m',
  asOf: now,
  horizonMs: 25 * minute,
  anchor: 100,
  direction: 1,
  paths: [[90], [101], [120]],
  touchProbabilities: [{ price: 120, total: 200, probability: 0.2 }],
} as unknown as JournalForecast;

test('projected candles join the present price to the mean close, with bounded wicks', () => {
  // 37 cases are enough for a normal scenario; three give only an illustrative one.
  const few = resultOf(query, { continuation: 37, correction: 3 });
  const { scenarios, illustrative } = recognitionProjection(few, defaultSettings)!;
  expect([illustrative, ...scenarios.map(each => each.illustrative)]).toEqual([false, undefined, true]);
  const [first, last] = scenarios[0].path;
  // The second candle opens on the first close and ends on the unrounded mean, since the last step
  // takes no swing.
  expect([first.o, last.o, last.c]).toEqual([100, first.c, expect.closeTo(110.1)]);
  // The analogs' wicks are 30 + 10 = 40. The limit is 1.5 times the ATR of 10, so 15, and both
  // wicks shrink by 15 / 40: 30 becomes 11.25 and 10 becomes 3.75.
  expect([last.h - last.c, last.o - last.l]).toEqual([expect.closeTo(11.25), expect.closeTo(3.75)]);
  // The mean close of 110.1 lands on 110 on the 0.25 grid. The other categories have three cases
  // or none, and get no target.
  expect(recognitionTargetScenarios(few).map(({ target }) => target)).toEqual([
    110,
    undefined,
    undefined,
    undefined,
  ]);
  // Without the continuation only the illustrative correction is left, so the whole projection
  // becomes illustrative.
  expect(recognitionProjection(few, { ...defaultSettings, continuation: false })?.illustrative).toBe(true);
});

test('a fresh bias adds scores and leaves the frequencies', () => {
  // 15 seconds is the oldest bias still accepted; one millisecond more is refused in the cases
  // below. The two scenarios against the bias shrink by the same ratio: 0.1974 / 0.3 and 0.0658 /
  // 0.1 are both 0.658.
  const weighted = combineRecognitionJournal(recognition, bias, now + 15_000);
  expect(weighted.allScenarios.map(({ frequency, jointFrequency }) => [frequency, jointFrequency])).toEqual([
    [0.5, expect.closeTo(0.6448, 4)],
    [0.3, expect.closeTo(0.1974, 4)],
    [0.1, expect.closeTo(0.0658, 4)],
    [0.1, expect.closeTo(0.0921, 4)],
  ]);
  const { source, rows, note } = compactForecastScenarioModel(weighted);
  // Number formatting may put no-break spaces into the texts; they become plain ones to match the
  // literals.
  expect(
    [source, note, ...rows.map(row => `${row.shortLabel} ${row.targetValue} ${row.value}`)].map(text =>
      text.replace(/\s/g, ' '),
    ),
  ).toEqual([
    'Haussier · 5 min · Forecast 10 min',
    'Principal : Chart Recognition + biais du Journal ↑ · 50 cas · scores estimés · Neutre / autres 9,2 % (hist. 10 %)',
    'Continuation ↑ +10 pts → 110 64,5 %',
    'Correction ↓ −5 pts → 95 19,7 %',
    'Retournement ↓ −20 pts → 80 6,6 %',
  ]);
  expect(forecastModelComparison(weighted, journal)).toMatch(
    /^Prévision\/POT secondaire\. Même sens de référence\. .* 25 min\. Horizons et échantillons différents/,
  );
});

// Each case breaks one condition. `toBe` asks for the very same object back, not an equal copy.
test.each<[string, ScenarioForecast, number]>([
  ['an old bias', {}, 15_001],
  ['29 cases', { sampleSize: 29 }, 0],
  ['a file', { allowJournal: false }, 0],
  ['an ended forecast', { asOf: now - 11 * minute }, 0],
  ['shares that leave cases out', { allScenarios: recognition.allScenarios.slice(1) }, 0],
])('nothing is weighted with %s', (_name, change, later) => {
  const forecast = { ...recognition, ...change };
  expect(combineRecognitionJournal(forecast, bias, now + later)).toBe(forecast);
});

const ownTags = 'Cont. ↑|Corr. ↓|Ret. ↓';
/**
 * 95 is also the correction's own target, so of these two only 97 adds a mark.
 */
const lines = [95, 97].map(price => ({ kind: 'recognition-target', tag: 'Dit', price }) as const);
const spoken = (frame: string): VisualCue => ({
  forecastKind: 'recognition',
  recognitionForecast: { ...recognition, frame },
  lines,
});

// The tags follow the order of the marks: own targets, spoken ones, then the ends of the journal's
// projection.
test.each<[string, object, string]>([
  ['the recognition before the journal', {}, `${ownTags}|Haut P90`],
  ['the journal without a recognition', { recognition: undefined }, 'Bas P10|Central P50|Haut P90'],
  [
    'a spoken projection first',
    { focus: { forecastKind: 'pot', forecast: journal } },
    'Bas P10|Central P50|Haut P90',
  ],
  ['spoken targets, each price once', { focus: spoken('5m') }, `${ownTags}|Dit`],
  ['nothing spoken of another unit', { focus: spoken('1m') }, `${ownTags}|Haut P90`],
  ['nothing while forecasts are hidden', { allowed: false }, ''],
])('the chart shows %s', (_name, change, tags) => {
  const choice = chooseForecast({ now, unitKey: '5m', allowed: true, journal, recognition, ...change });
  const { marks = [] } = forecastPlan(choice, {});
  expect(marks.map(({ level }) => level.tag?.split(' · ')[0]).join('|')).toBe(tags);
});

test('a long horizon is merged into the candles that there is room for', () => {
  const path = Array.from({ length: 60 }, (_, o) => ({
    o,
    h: o + 2,
    l: o,
    c: o + 1,
    offset: o + 1,
    partial: false,
  }));
  // 100 pixels for three lanes leave 15 groups of four steps. The last holds steps 56 to 59: it
  // opens at 56, closes at 60 and reaches 59 + 2 = 61.
  const { lanes } = scenarioLanes(
    ['a', 'b', 'c'].map(key => ({ key, path })),
    0,
    100,
  );
  expect(lanes[2].candles).toHaveLength(15);
  expect(lanes[2].candles[14]).toMatchObject({ o: 56, h: 61, l: 56, c: 60 });
});
