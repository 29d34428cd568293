/*
 * Checks how one condition row, a joined list of rows and an entry filter turn bars into a verdict
 * of true, false or undefined. Small hand-made units feed `evaluateCondition` and
 * `unitIndicatorResult`, whose answers are compared with literal expectations. The joining tests
 * skip the bars and pass verdicts straight to `combineAlertConditions` and `matchingConditions`,
 * which must agree on the same joins. The last test runs the whole path: the filter picks a side,
 * reads its unit by frame and answers with a French refusal text, or undefined when the entry may
 * go ahead.
 */
import { expect, test, vi } from 'vitest';
import type { Bar } from '../../market-time/types';
import { unitIndicatorResult } from '../alerts/unit-alert-rules';
import { conditionDirection, conditionIndicators } from './catalog';
import { conditionalEntryBlock, hasConditionalEntry } from './entry-filter';
import { combineAlertConditions, evaluateCondition, matchingConditions } from './row';
import type { AlertCondition, ConditionUnit, UnitCondition, Verdict } from './types';

type Prices = [o: number, h: number, l: number, c: number];

/**
 * Builds a unit from bare prices, with bars one minute apart. Without `level` the unit answers
 * that it has no indicator level, which is how the "no level" case gets its empty reading.
 */
const unit = (bars: Prices[], level?: number): ConditionUnit => ({
  closed: bars.map(([o, h, l, c], i): Bar => ({ time: i * 60_000, o, h, l, c, v: 1 })),
  revision: 0,
  tickSize: 0.25,
  indicatorLevel: () => (level === undefined ? undefined : { price: level, estimated: true }),
});
const closes = (...prices: number[]) => unit(prices.map((c): Prices => [c, c, c, c]));
/**
 * The spread comes last, so a condition may replace the default join and frame; the joining tests
 * rely on that.
 */
const row = (condition: UnitCondition): AlertCondition => ({ join: 'and', frame: '5m', ...condition });

// Undefined and false are kept apart throughout: a close of 5 against a level of 5 is a known no,
// while two closes for an average of three are no answer. The range case sits on its threshold,
// since (102 - 100) / 100 is exactly 2 per cent. The type `constructor` exists on every object's
// prototype, so it proves that only own keys are looked up.
test.each<[name: string, condition: UnitCondition, unit: ConditionUnit, expected: Verdict]>([
  ['a close on the price itself', { type: 'price-level', threshold: 5, direction: 1 }, closes(5), false],
  ['a close below', { type: 'price-level', threshold: 5, direction: -1 }, closes(4.75), true],
  ['too few for the average', { type: 'price-side', length: 3, direction: 1 }, closes(1, 2), undefined],
  [
    'above the average',
    { type: 'price-side', length: 3, family: 'EMA', direction: 1 },
    closes(1, 2, 3),
    true,
  ],
  ['no RSI yet', { type: 'rsi-zone', length: 2, threshold: 70 }, closes(1, 2), undefined],
  [
    'an RSI of 100',
    { type: 'rsi-zone', length: 2, threshold: 70, comparison: 'minimum' },
    closes(1, 2, 3),
    true,
  ],
  ['no usual range', { type: 'volatility', threshold: 0 }, closes(...Array(51).fill(5)), undefined],
  [
    'a range in per cent of the open',
    { type: 'range', threshold: 2, measure: 'percent' },
    unit([[100, 102, 100, 101]]),
    true,
  ],
  [
    'per cent of nothing',
    { type: 'change', threshold: 0, measure: 'percent', comparison: 'maximum' },
    closes(0),
    undefined,
  ],
  ['a type that nobody knows', { type: 'constructor' }, closes(1, 2), undefined],
])('%s', (_name, condition, source, expected) => {
  // `toBe` tells undefined from false, which a truthiness check would blur.
  expect(evaluateCondition(row(condition), () => source)).toBe(expected);
});

// A gap from 10 to 12 that the third bar leaves and the fifth one returns into.
const gap: Prices[] = [
  [9, 10, 8, 10],
  [10, 14, 9, 14],
  [13, 15, 12, 14],
];
/**
 * The third bar's high of 9 stands above its neighbours, so it is the swing that a seventh bar
 * reaches with a high of 9 or breaks with a close of 10.
 */
const swing: Prices[] = [
  [5, 6, 4, 5],
  [5, 7, 4.5, 6],
  [6, 9, 5, 7],
  [7, 8, 5, 6],
  [6, 7.5, 5, 6],
  [6, 7, 5, 6],
];

test.each<[name: string, rule: UnitCondition, unit: ConditionUnit, reading: object]>([
  [
    'the close passes a level of the unit',
    { type: 'vwap', direction: 1 },
    unit(
      [
        [5, 5, 5, 5],
        [5, 6, 5, 6],
      ],
      5.5,
    ),
    { matched: true, value: 'Niveau estimé 5,50', direction: 1 },
  ],
  ['no level, no answer', { type: 'poc', direction: 1 }, closes(5, 6), {}],
  [
    'a gap forms',
    { type: 'fvg', event: 'created', direction: 1 },
    unit(gap),
    { matched: true, value: 'Zone 10,00 – 12,00', direction: 1 },
  ],
  [
    'its own bar is no return',
    { type: 'fvg', event: 'touch', direction: 1 },
    unit(gap),
    { matched: false, direction: 1 },
  ],
  [
    'the price comes back into the gap',
    { type: 'fvg', event: 'touch', direction: 1 },
    unit([...gap, [14, 14, 11, 12]]),
    { matched: true, value: 'Zone 10,00 – 12,00', direction: 1 },
  ],
  [
    'and falls through it',
    { type: 'fvg', event: 'touch', direction: 1 },
    unit([...gap, [14, 14, 9, 9.5]]),
    { matched: false, direction: 1 },
  ],
  [
    'the high of a swing is reached',
    { type: 'bsl', event: 'touch' },
    unit([...swing, [6, 9, 6, 8]]),
    { matched: true, value: 'Liquidité 9,00', direction: 1 },
  ],
  [
    'and broken',
    { type: 'bos', direction: 0 },
    unit([...swing, [6, 10, 6, 10]]),
    { matched: true, value: 'Niveau 9,00', direction: 1 },
  ],
  [
    'a break of a support needs a tick size',
    { type: 'support-break', direction: -1 },
    { ...closes(...Array(12).fill(5)), tickSize: Number.NaN },
    {},
  ],
])('%s', (_name, rule, source, reading) => {
  expect(unitIndicatorResult(rule, source)).toEqual(reading);
});

/**
 * Each character becomes one condition whose type is its own index, so the matching ones can be
 * read back as a string such as `012`.
 */
const list = (joins: string) =>
  [...joins].map((join, i) => row({ type: `${i}`, join: join === '|' ? 'or' : 'and' }));
const answers: Record<string, Verdict> = { t: true, f: false, '?': undefined };

// In the first case false and true give false, then "or" true gives true, and only condition 2
// made it so. A false decides an "and" and a true decides an "or" even beside an unknown;
// otherwise the unknown remains.
test.each<[joins: string, values: string, expected: Verdict, matching: string]>([
  ['&&|', 'ftt', true, '2'],
  ['&|&', 'tff', false, ''],
  ['&&', '?f', false, ''],
  ['&|', '?t', true, '1'],
  ['&&', '?t', undefined, ''],
  ['&|', 'f?', undefined, ''],
  ['&&|', 'ttt', true, '012'],
  ['', '', undefined, ''],
])('joins %s of %s read from left to right', (joins, values, expected, matching) => {
  const verdicts = [...values].map(value => answers[value]);
  expect(combineAlertConditions(verdicts, list(joins))).toBe(expected);
  const found = matchingConditions(verdicts, list(joins));
  expect(found.map(({ type }) => type).join('')).toBe(matching);
});

test('conditions name their indicators and their side', () => {
  const average = { type: 'averages', family: 'EMA', otherFamily: 'SMA', direction: -1 };
  expect(conditionIndicators(row(average))).toEqual(['ema', 'sma']);
  // A second family is ignored for a type that compares the price with a single average.
  expect(conditionIndicators(row({ type: 'price-side', family: 'SMA', otherFamily: 'EMA' }))).toEqual([
    'sma',
  ]);
  // The type can outweigh the stated direction: `ssl` stays on the down side with direction 1. A
  // change of at least 2 must be a rise, but one of at most 2 may be a rise or a fall, so it has
  // no side.
  const sides: [UnitCondition, number][] = [
    [average, -1],
    [{ type: 'structure', structure: 'LH' }, -1],
    [{ type: 'ssl', direction: 1 }, -1],
    [{ type: 'signal', signal: 'new-low' }, -1],
    [{ type: 'change', comparison: 'minimum', threshold: 2 }, 1],
    [{ type: 'change', comparison: 'maximum', threshold: 2 }, 0],
    [{ type: 'volume' }, 0],
  ];
  for (const [condition, side] of sides)
    expect(conditionDirection(row(condition)), condition.type).toBe(side);
});

test('an entry is refused unless its conditions are known to hold', () => {
  const above = (threshold: number) => row({ type: 'price-level', threshold, direction: 1 });
  const filter = (...conditions: AlertCondition[]) => ({
    conditionalEntries: { buy: { enabled: true, conditions }, sell: { enabled: false, conditions: [] } },
  });
  // Bars exist for the default frame of `row` alone, with a last close of 5: above 4 holds and
  // above 6 fails.
  const series = (frame: string) => (frame === '5m' ? closes(5) : undefined);
  expect(conditionalEntryBlock(filter(above(4)), 'buy', series)).toBeUndefined();
  // A disabled side lets the entry through without needing any bars.
  expect(conditionalEntryBlock(filter(above(4)), 'sell')).toBeUndefined();
  expect(conditionalEntryBlock(filter(above(6)), 'buy', series)).toBe(
    'Long seulement si · Conditions non remplies.',
  );

  const unavailable = 'Long seulement si · Conditions ou données indisponibles.';
  // An enabled filter with no conditions refuses, because an empty list joins to undefined and not
  // to true.
  expect(conditionalEntryBlock(filter(), 'buy', series)).toBe(unavailable);
  expect(conditionalEntryBlock(filter(above(4)), 'buy')).toBe(unavailable);
  // Keeps the expected error out of the test output and counts it.
  const report = vi.spyOn(console, 'error').mockReturnValue();
  const broken = () => {
    throw new Error('no bars');
  };
  expect(conditionalEntryBlock(filter(above(4)), 'buy', broken)).toBe(unavailable);
  // The failure must be reported once as well as turned into a refusal.
  expect(report).toHaveBeenCalledOnce();
  // An enabled side counts even while its list is empty, and buy is the side that answers when
  // none is named.
  expect([
    hasConditionalEntry(filter()),
    hasConditionalEntry(filter(), 'sell'),
    hasConditionalEntry({}),
  ]).toEqual([true, false, false]);
});
