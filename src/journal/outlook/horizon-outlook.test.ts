/*
 * Feeds hand-made unit rows to the outlook of a horizon and checks the label, direction, stop and
 * target that come back. Where a case passes frameWeights, the agreement can be worked out by
 * hand: the sum of direction times weight, divided by the total weight. Further cases cover the
 * choice of price levels, the range shown for a shared bias and a regime break that overrides a
 * neutral plan. The last test sends generated bars through the frame analysis first and checks
 * properties of the resulting plans instead of fixed values.
 */
import { expect, test } from 'vitest';
import { randomBars } from '../../market-time/candles/random-bars.fixture';
import { analyzeCommentaryFrame } from '../analysis/analyze-frame';
import type { RegimeShift } from '../readings/regime';
import type { ReversalContext } from '../readings/reversal-context';
import type { JournalRow } from '../types';
import { outlookHorizons } from '../units';
import { commentaryGeneralOutlook, commentaryOutlook } from './horizon-outlook';
import { supplementalCandle } from './supplemental-candle';

const bar = { time: 1, o: 100, h: 101, l: 99, c: 100 };

/**
 * Without a bar in the fields, a row adds no levels of its own to a plan, so the stops and targets
 * below depend on the day levels alone.
 */
function unit(key: string, direction?: number, fields: Partial<JournalRow> = {}): JournalRow {
  return { key, label: key, levels: [], direction, ...fields };
}

/**
 * Direction and reversal differ on purpose, which shows by which of the two a turning unit is
 * counted.
 */
const turningUp: ReversalContext = {
  kind: 'reversal',
  active: true,
  direction: -1,
  reversal: 1,
  exhausted: false,
  range: 10,
  bar,
  invalidation: 90,
  level: 100,
};

// The weights sit on the thresholds: (62 - 38) / 100 = 0.24 stays a range, 2 / 8 = 0.25 gets a
// side, and 24 / 32 = 0.75 is strong only if the two heaviest units agree. In the last two rows
// the heaviest unit opposes a majority of 3 / 9, which gives a range unless a unit is turning to
// that side. The turning 5m unit has to count as 1 there; at its own -1 the sum would be -1 / 9.
test.each<[string, Record<string, number>, JournalRow[], string]>([
  [
    'just under a quarter',
    { '15m': 62, '5m': 38 },
    [unit('15m', 1), unit('5m', -1)],
    'Range / biais partagé',
  ],
  ['a quarter', { '15m': 5, '5m': 3 }, [unit('15m', 1), unit('5m', -1)], 'Haussier faible'],
  [
    'three quarters with both core units',
    { '15m': 14, '5m': 14, '1m': 4 },
    [unit('15m', -1), unit('5m', -1), unit('1m', 1)],
    'Baissier fort',
  ],
  [
    'three quarters, a core unit against',
    { '15m': 16, '5m': 4, '1m': 4, 'last-30m': 4, 'last-1h': 4 },
    [unit('15m', 1), unit('5m', -1), unit('1m', 1), unit('last-30m', 1), unit('last-1h', 1)],
    'Haussier modéré',
  ],
  [
    'a majority against the first unit',
    { '15m': 3, '5m': 2, '1m': 2, 'last-1h': 2 },
    [unit('15m', -1), unit('5m', 1), unit('1m', 1), unit('last-1h', 1)],
    'Range / biais partagé',
  ],
  [
    'the same while a unit turns',
    { '15m': 3, '5m': 2, '1m': 2, 'last-1h': 2 },
    [unit('15m', -1), unit('5m', -1, { shortReversal: turningUp }), unit('1m', 1), unit('last-1h', 1)],
    'Haussier faible',
  ],
])('weighs the units: %s', (_, frameWeights, rows, label) => {
  expect(commentaryOutlook(rows, [], { horizon: '15m', frameWeights }).label).toBe(label);
});

test('tells a missing history from a range', () => {
  // No frameWeights are given, so the default weights of the horizon apply, including units that
  // have no row here.
  const read = (horizon: string, rows: JournalRow[]) => commentaryOutlook(rows, [], { horizon });
  // The reference units without data don't hold the others back, the horizon's own second unit does.
  expect(read('15m', [unit('15m', 1), unit('5m', 1)]).direction).toBe(1);
  expect(read('5s', [unit('1m', 1), unit('5m', 1), unit('15m', 1)])).toMatchObject({
    label: 'Historique insuffisant',
    tone: 'neutral',
  });
  // One readable unit is too short a history and leaves the direction undefined, whereas two flat
  // units are a real reading with direction 0. Callers can tell the two neutral plans apart by
  // this.
  expect(read('15m', [unit('15m', 1)]).direction).toBeUndefined();
  expect(read('15m', [unit('15m', 0), unit('5m', 0)]).direction).toBe(0);
  const { units } = read('15m', [unit('15m', 1), unit('5m', 1)]).consensus!;
  // A single undefined share would turn the sum into NaN, so this also proves that units without
  // data get a number.
  expect(units.reduce((sum, { effective }) => sum + effective!, 0)).toBeCloseTo(1);
});

test('puts the stop one tick beyond its level and skips levels at the price', () => {
  const rows = [unit('15m', 1, { range: 10 }), unit('5m', 1)];
  const options = { horizon: '15m', price: 100, tickSize: 0.25 };
  const level = (price: number) => ({ price, label: `N${price}` });
  // With a range of 10, levels count from max(2 ticks, 1.5) = 1.5 up to 20 points away. So 99.75
  // and 101 are too near, 98.5 and 101.5 are just far enough, and 121 is too far for a target yet
  // stays among the entry levels.
  const near = [99.75, 98.5, 97, 101, 101.5, 121].map(level);
  expect(commentaryOutlook(rows, near, options)).toMatchObject({
    sl: { price: 98.25, label: 'Au-delà de N98.5', projected: false },
    tp: { price: 101.5, label: 'N101.5', projected: false },
    entryLevels: [97, 98.5, 99.75, 101, 101.5, 121],
  });
  // Both levels lie 20.25 away, beyond the limit of 20, so the plan falls back to 100 - 5 for the
  // stop and 100 + 10 for the target.
  expect(commentaryOutlook(rows, [level(79.75), level(120.25)], options)).toMatchObject({
    sl: { price: 95, label: 'Projection · demi-range moyen', projected: true },
    tp: { price: 110, label: 'Projection · un range moyen', projected: true },
  });
  // A level two ticks away counts, whatever binary fractions make of the distance.
  const narrow = [unit('15m', 1, { range: 0.02 }), unit('5m', 1)];
  // In floating point 100.02 - 100 comes out slightly below 0.02, the least distance here, so a
  // plain comparison would drop this level.
  const cents = commentaryOutlook(narrow, [level(100.02)], { ...options, tickSize: 0.01 });
  expect(cents.tp).toMatchObject({ price: 100.02, projected: false });
  // A position against the bias returns before any levels are sought, hence neither stop nor
  // target.
  const opposed = commentaryOutlook(rows, near, { ...options, positionSide: -1 });
  expect(opposed.context).toBe('Biais opposé à ta position Short');
  expect(opposed.sl ?? opposed.tp).toBeUndefined();
});

test.each([
  [110, 1, { context: 'Borne haute atteinte', range: { location: 1 } }],
  [89, 0, { context: 'Prix au-dessous du range', range: { location: -1 } }],
  [100, -1, { context: 'Position Short dans le range', tp: { price: 90 }, sl: { price: 110 } }],
])('a shared bias shows its range at %d', (price, positionSide, plan) => {
  // The bounds round to the ticks 110 and 90. Unrounded, a price of 110 would still be inside the
  // range instead of at its upper bound.
  const rows = [unit('15m', 1, { rangeBounds: { high: 110.1, low: 89.9 } }), unit('5m', -1)];
  const options = {
    horizon: '15m',
    price,
    tickSize: 0.25,
    positionSide,
    frameWeights: { '15m': 1, '5m': 1 },
  };
  expect(commentaryOutlook(rows, [], options)).toMatchObject(plan);
});

test('an active break of regime leads a neutral plan and brings its argument', () => {
  const shift: RegimeShift = {
    key: '5m',
    direction: -1,
    bar,
    level: 99,
    high: 110,
    low: 99,
    buffer: 1,
    meanRange: 5,
    rangeRatio: 2,
    volumeRatio: 3,
    bodyRatio: 0.8,
    interval: 300_000,
    confirmedAt: 300_001,
    expiresAt: 900_000,
    phase: 'confirmed',
    active: true,
    observedAt: 300_001,
  };
  // The agreement is -1 / 10, too weak for a side, so the direction and label expected below can
  // only come from the regime break.
  const rows = [unit('15m', 0), unit('5m', -1, { label: '5 min', regimeShift: shift })];
  const plan = commentaryOutlook(rows, [], { horizon: '15m', frameWeights: { '15m': 9, '5m': 1 } });
  expect(plan).toMatchObject({ direction: -1, label: 'Transition baissière confirmée · 5 min' });
  expect(plan.regimeArgument).toMatchObject({ key: 'regime-shift', direction: -1 });
});

// The candle spans 90 to 100, and the closes of 99, 96 and 93 lie at nine, six and three tenths of
// it. A partial or incomplete history gives undefined, not 0, which keeps the unit out of the
// consensus instead of counting it as flat.
test.each([
  [{ o: 95, c: 99 }, {}, 1],
  [{ o: 97, c: 96 }, {}, 0],
  [{ o: 97, c: 93 }, {}, -1],
  [{ o: 95, c: 99 }, { partial: true }, undefined],
  [{ o: 95, c: 99 }, { incomplete: true }, undefined],
])('a long unit leans as its one candle: %j %j', (prices, flags, direction) => {
  const current = { ...bar, h: 100, l: 90, ...prices };
  expect(supplementalCandle('last-24h', { closed: [], current, ...flags }, 2, 0.25).direction).toBe(
    direction,
  );
});

test('says nothing undefined of a real market', () => {
  const keys = ['1m', '5m', '15m', 'last-30m', 'last-1h', 'last-2h', 'last-4h', '1d', 'week'];
  for (let seed = 1; seed <= 8; seed++) {
    const price = 21_000;
    const rows = keys.map((key, place) => {
      // There are fewer than ten keys, so no two units share a seed, within a round or across
      // rounds.
      const bars = randomBars(200, { seed: 10 * seed + place });
      // Odd rounds hand over the last bar as still forming, even rounds have closed bars alone.
      const current = seed % 2 ? bars.pop() : undefined;
      return analyzeCommentaryFrame(key, { closed: bars, current }, price, undefined, { tickSize: 0.25 });
    });
    const market = { price, tickSize: 0.25, dayLevels: [{ price: 21_002, label: 'High of Day' }] };
    const plans = Object.keys(outlookHorizons).map(horizon =>
      commentaryOutlook(rows, market.dayLevels, { ...market, horizon }),
    );
    for (const plan of [...plans, commentaryGeneralOutlook(rows, market)]) {
      const { label, context, reason, sl, tp, argumentsFound = [], highlights = [] } = plan;
      const said = [...argumentsFound, ...highlights].flatMap(({ text, speech = '' }) => [text, speech]);
      const texts = [label, context ?? '', reason ?? '', sl?.label ?? '', tp?.label ?? '', ...said];
      expect(texts.join('\n')).not.toMatch(/undefined|NaN|—|null/);
      // Multiplying by the direction checks both sides with one test: the target lies ahead of the
      // price, the stop behind it. A range plan with direction 0 would fail here, but it gets a
      // stop and target only for an open position, and none is passed.
      if (sl && tp) {
        expect((tp.price - price) * plan.direction!).toBeGreaterThan(0);
        expect((sl.price - price) * plan.direction!).toBeLessThan(0);
      }
    }
  }
});
