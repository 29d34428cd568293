/*
 * Checks which figures `analyzeChartPatterns` and `recentChartPatterns` report for synthetic
 * candles. The helpers turn a few prices into candles of range 1, so bounds lie 0.5 beyond the
 * turning closes and a breakout needs a close more than 0.05 further out. The tests run from
 * single figures and their mirror images over the fields of a result to the cup, older breakouts
 * and histories without a figure.
 */
import { expect, test } from 'vitest';
import { randomBars } from '../../market-time/candles/random-bars.fixture';
import { calendarDay, minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { analyzeChartPatterns, recentChartPatterns } from './chart-pattern-analysis';

/**
 * Times count minutes from 0, so a candle's index can be read from its time; turn k of `path` lies
 * at index 4k.
 */
const fromCloses = (closes: number[]): Bar[] =>
  closes.map((c, index) => ({ time: index * minute, o: c, h: c + 0.5, l: c - 0.5, c }));

/** Candles of range 1 that run in four equal steps from one turning price to the next. */
const path = (...turns: number[]): Bar[] =>
  fromCloses([
    turns[0],
    ...turns
      .slice(1)
      .flatMap((to, leg) => [1, 2, 3, 4].map(step => turns[leg] + ((to - turns[leg]) * step) / 4)),
  ]);

/**
 * With `separateTurns` on, a double top or bottom is listed even where a head and shoulders stands
 * on the same side.
 */
const found = (bars: Bar[]) =>
  analyzeChartPatterns(bars, true).map(({ name, direction }) => `${name} ${direction}`);

// The last price decides the direction. The double top has its neck at 96 - 0.5 = 95.5: a last
// close of 98 leaves it forming, while 95 is below 95.45 and breaks it.
test.each([
  ['Double sommet 0', 'Double creux 0', [90, 100, 96, 100, 98]],
  ['Double sommet -1', 'Double creux 1', [90, 100, 96, 100, 95]],
  ['Épaule-tête-épaule 0', 'Épaule-tête-épaule inversée 0', [85, 100, 95, 106, 95, 100, 97]],
  ['Épaule-tête-épaule -1', 'Épaule-tête-épaule inversée 1', [85, 100, 95, 106, 95, 100, 94]],
  ['Triangle ascendant 0', 'Triangle descendant 0', [85, 100, 90, 100, 95, 98]],
  ['Triangle ascendant 1', 'Triangle descendant -1', [85, 100, 90, 100, 95, 102]],
  ['Triangle symétrique 1', 'Triangle symétrique -1', [85, 104, 90, 100, 94, 97]],
  ['Rectangle 0', 'Rectangle 0', [95, 100, 94, 100, 94, 97]],
  ['Biseau ascendant -1', 'Biseau descendant 1', [85, 100, 90, 104, 98, 101]],
  ['Canal ascendant 0', 'Canal descendant 0', [85, 100, 94, 105, 99, 102]],
])('%s, upside down %s', (name, mirrored, turns) => {
  expect(found(path(...turns))).toContain(name);
  // Mirroring around 100 swaps highs and lows but keeps the range of 1: 90, 100, 96 becomes 110,
  // 100, 104.
  expect(found(path(...turns.map(price => 200 - price)))).toContain(mirrored);
});

// In the first row the price climbs from 98 to 102 and its close at 101 passes 100.55. That is an
// upward break, which `patternState` refuses for a figure that points down.
test.each([
  ['a price above both tops', 'Double sommet', [90, 100, 96, 100, 98, 102]],
  ['a neck that is too near', 'Double sommet', [90, 100, 99.7, 100, 99.8]],
  ['a head that hardly stands out', 'Épaule-tête-épaule', [85, 100, 95, 100.9, 95, 100, 97]],
  ['lines that have met', 'Triangle symétrique', [85, 104, 90, 100, 94, 96, 96, 96.5, 96.2, 96.3]],
])('%s leaves no figure: %s', (_, name, turns) => {
  // The joined text is searched for the bare name, so the figure must be absent in every
  // direction.
  expect(found(path(...turns)).join()).not.toContain(name);
});

test('a figure tells its bounds, its swings and the line that it has to break', () => {
  const at = (index: number, price: number) => ({ time: index * minute, price });
  const [forming] = analyzeChartPatterns(path(90, 100, 96, 100, 98));
  // `toEqual` rejects additional defined fields, so a forming figure must carry no `level`, `time`
  // or `volumeRatio`.
  expect(forming).toEqual({
    name: 'Double sommet',
    direction: 0,
    upper: 100.5,
    lower: 95.5,
    neckline: 95.5,
    anchorTime: 12 * minute,
    bounds: [
      [at(4, 100.5), at(16, 100.5)],
      [at(4, 95.5), at(16, 95.5)],
    ],
    pivots: [at(4, 100.5), at(8, 95.5), at(12, 100.5)],
  });
  // The sixteen candles before the breakout have a mean volume of 10, so 30 gives a ratio of 3.
  const bars = path(90, 100, 96, 100, 95).map((bar, index) => ({ ...bar, v: index === 16 ? 30 : 10 }));
  expect(analyzeChartPatterns(bars)[0]).toMatchObject({ level: 95.5, time: 16 * minute, volumeRatio: 3 });
  // A neckline is set only for a figure with a direction of its own; a rectangle may break either
  // way.
  expect(
    analyzeChartPatterns(path(95, 100, 94, 100, 94, 97)).find(({ name }) => name === 'Rectangle'),
  ).not.toHaveProperty('neckline');
});

/** Starts of futures days from Sunday 2025-01-05 on. */
function* tradingDays(): Generator<number> {
  // UTC days 0 to 4 are kept, so Friday and Saturday evenings start no trading day. The generator
  // is endless; callers take what they need.
  for (let time = Date.UTC(2025, 0, 5, 23); ; time += calendarDay)
    if (new Date(time).getUTCDay() < 5) yield time;
}

/** A rise of ten candles, a bowl of 24 between two rims at 100, a handle and what follows it. */
function cup(after: number[] = [], shape = (x: number) => x * x): Bar[] {
  const rise = Array.from({ length: 10 }, (_, index) => 80 + 2 * index);
  // x runs from -1 to 1: the rims at candles 10 and 34 close at 100, the bottom at candle 22
  // closes at 80.
  const bowl = Array.from({ length: 25 }, (_, index) => 80 + 20 * shape((index - 12) / 12));
  const days = tradingDays();
  return fromCloses([...rise, ...bowl, 98, 96, 97, 98, ...after]).map(bar => ({
    ...bar,
    time: days.next().value!,
    v: 10,
  }));
}

test('a cup with handle needs a round bottom, whole days, and a close that holds', () => {
  const read = (bars: Bar[]) => analyzeChartPatterns(bars).find(({ formation }) => formation);
  // The depths include the wicks: 100.5 - 79.5 = 21 for the cup and 100.5 - 95.5 = 5 for the
  // handle.
  expect(read(cup())).toMatchObject({
    direction: 0,
    neckline: 100.5,
    lower: 95.5,
    cupDepth: 21,
    handleDepth: 5,
  });
  // The close at 100 stays below 100.55, so 102 is the breakout. Its volume of 15 against a mean
  // of 10 meets the confirming ratio of 1.5 exactly.
  const broken = cup([100, 102]);
  broken[broken.length - 1].v = 15;
  expect(read(broken)).toMatchObject({ direction: 1, volumeRatio: 1.5, volumeConfirmed: true });
  expect(read(broken.map(bar => ({ ...bar, v: undefined })))).not.toHaveProperty('volumeConfirmed');

  // A cup is given up when a later close falls through the handle's low: 95 is under 95.45.
  expect(read(cup([100, 102, 95]))).toBeUndefined();
  // `Math.abs` keeps rims and depth but makes straight sides, a V instead of a bowl.
  expect(read(cup([], Math.abs))).toBeUndefined();
  expect(
    read(cup().map((bar, index) => ({ ...bar, contractCode: index < 20 ? 'NQH5' : 'NQM5' }))),
  ).toBeUndefined();
  // A week is missing from candle 20 on, which is inside the bowl.
  const holiday = cup().map((bar, index) =>
    index < 20 ? bar : { ...bar, time: bar.time + 7 * calendarDay },
  );
  expect(read(holiday)).toBeUndefined();
  // Hourly candles without a gap still form a cup; one hour missing before candle 20 is enough to
  // lose it.
  const hours = (pause: number) =>
    cup().map((bar, index) => ({ ...bar, time: (index + (index < 20 ? 0 : pause)) * 60 * minute }));
  expect([read(hours(0)), read(hours(1))]).toEqual([expect.anything(), undefined]);
});

test('an older breakout is still the latest of its name', () => {
  // The break at candle 16 is eight candles old at candle 24, too old for `analyzeChartPatterns`.
  // `recentChartPatterns` finds it in the window that ends with candle 16.
  const bars = path(90, 100, 96, 100, 95, 93, 91);
  expect(found(bars)).not.toContain('Double sommet -1');
  expect(recentChartPatterns(bars, ['Double sommet'])).toMatchObject([{ direction: -1, time: 16 * minute }]);
  expect(recentChartPatterns(bars, [])).toEqual([]);
  const names = recentChartPatterns(randomBars(104)).map(({ name }) => name);
  expect(new Set(names).size).toBe(names.length);
});

test('short, flat and broken histories have no figure', () => {
  const bars = path(90, 100, 96, 100, 98);
  // Eight candles are one fewer than the minimum.
  expect(analyzeChartPatterns(bars.slice(-8))).toEqual([]);
  expect(analyzeChartPatterns(bars.map(({ time }) => ({ time, o: 1, h: 1, l: 1, c: 1 })))).toEqual([]);
  // A NaN high makes the typical range NaN, which fails `range > 0` just as a flat history does.
  expect(recentChartPatterns(bars.map(bar => ({ ...bar, h: NaN })))).toEqual([]);
  expect(recentChartPatterns([])).toEqual([]);
});
