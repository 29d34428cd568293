/*
 * Answers one rule on a series of bars with true, false or undefined. `evaluateTestRule` picks the
 * closed or the forming bar as the last one, settles the single-bar rules at once and hands the
 * others to the `readings` table with a prepared `Question`. Most readings measure a distance
 * before and after the last bar and let `crosses` judge it; the rest ask a detector and check that
 * its finding belongs to the last bar. Levels that the last bar is tested against are generally
 * built from `prior`, so that the bar can't shape what it breaks. Too little history or an unknown
 * number gives undefined, not false.
 */
import { analyzeChartPatterns, minimumPatternBars } from '../../chart/detectors/chart-pattern-analysis';
import { trendLineAnchors } from '../../chart/detectors/chart-trends';
import { type StructureMark, structureLiquidity } from '../../chart/detectors/chart-zones';
import { priceChannel, supportResistance } from '../../chart/indicators/chart-price-indicators';
import { perfectSmaTrend } from '../../market-time/indicators/average-trend';
import { emaStep, smaDefinitions } from '../../market-time/indicators/averages';
import { candleRatios } from '../../market-time/indicators/candle-metrics';
import { bollingerReentry, bollingerTypes, lastTwoRsi } from '../../market-time/indicators/oscillators';
import { linearRegression } from '../../market-time/indicators/regression';
import { fibonacciPrice } from '../../market-time/levels/fibonacci';
import {
  activeFairValueGaps,
  activeInverseFairValueGaps,
  type FairValueZone,
} from '../../market-time/structure/fair-value-gaps';
import { activeOrderBlocks } from '../../market-time/structure/order-blocks';
import { marketStructure } from '../../market-time/structure/patterns';
import type { Bar } from '../../market-time/types';
import { average } from './average';
import type { RuleType } from './rule-types';
import type { RuleQuestion, TestBar, TestSeries, Verdict } from './types';

/** Newest bars that the detectors read. */
const patternBars = 90;
const gapBars = 90;
const blockBars = 40;
const structureBars = 120;

/** What a rule asks, with the bars that it may see. */
interface Question {
  rule: RuleQuestion;
  /**
   * Positive asks for the upward side and negative for the downward one; 1 when the rule names
   * none.
   */
  direction: number;
  series: TestSeries;
  /** The closed bars, and the forming one for a rule on the current bar. */
  bars: readonly TestBar[];
  /** The same without `last`. */
  prior: readonly TestBar[];
  last: TestBar;
  /**
   * The closed bar before `last`, so for a forming bar it is the newest closed one.
   */
  previous: TestBar;
  /** The price before the close of `last`; absent before the first price. */
  edge: number | undefined;
  isForming: boolean;
}

type Reading = (question: Question) => Verdict;

/**
 * Whether a condition holds on the bars of its unit; undefined where they cannot tell. Nothing later than the newest
 * price of the series is read.
 */
export function evaluateTestRule(rule: RuleQuestion, series: TestSeries): Verdict {
  const { closed, current } = series;
  const isForming = rule.bar === 'current';
  // Falling back to the closed bars here would answer a different question.
  if (isForming && !current) return undefined;
  const bars = isForming ? [...closed, current!] : closed;
  const last = bars[bars.length - 1];
  if (!last) return undefined;
  // These need no earlier bar, so they are settled before the check for `previous`.
  if (rule.type === 'bar-change' || rule.type === 'bar-range') return movesEnough(rule, last);
  if (rule.type === 'signal' && rule.signal === 'bullish-bar') return movesEnough(rule, last);

  const previous = bars[bars.length - 2];
  // Looking up own keys alone keeps a type such as `toString` from finding a method of the
  // prototype.
  if (!previous || !Object.hasOwn(readings, rule.type)) return undefined;
  return readings[rule.type as keyof typeof readings]({
    rule,
    direction: rule.direction ?? 1,
    series,
    bars,
    prior: isForming ? closed : closed.slice(0, -1),
    last,
    previous,
    edge: isForming ? series.beforePrice : previous.c,
    isForming,
  });
}

/** The change or the range of one bar against a threshold. */
function movesEnough({ type, measure, comparison, threshold }: RuleQuestion, bar: TestBar): Verdict {
  const points = type === 'bar-range' ? bar.h - bar.l : bar.c - bar.o;
  // An open of zero or less has no meaningful percentage; NaN turns that into undefined below,
  // while a measure in points is unaffected.
  const base = bar.o > 0 ? bar.o : Number.NaN;
  const move = measure === 'percent' ? (100 * points) / base : points;
  if (!Number.isFinite(move) || !Number.isFinite(threshold)) return undefined;
  // The bar must really rise, so a threshold of 0 doesn't accept a bar that closes on its open.
  if (type === 'signal') return move > 0 && threshold! >= 0 && move >= threshold!;
  return comparison === 'maximum' ? move <= threshold! : move >= threshold!;
}

/** Whether a distance turned from the near side, or from zero, to the far one; undefined when one is unknown. */
export function crosses(before: number, now: number, direction: number): Verdict {
  if (!Number.isFinite(before) || !Number.isFinite(now)) return undefined;
  // Starting on the level counts and ending on it doesn't. Upwards through 100, a move from 99 to
  // 100 is not yet a cross, the next from 100 to 101 is, and one from 101 to 102 is none, so a
  // pause on the level neither loses the cross nor counts it twice.
  return before * direction <= 0 && now * direction > 0;
}

/** Whether the last close went through a level. */
function crossesLevel({ edge = Number.NaN, last, direction }: Question, level = Number.NaN): Verdict {
  // Both distances use the same level. An absent price or level becomes NaN, which `crosses`
  // answers with undefined.
  return crosses(edge - level, last.c - level, direction);
}

const averageOf = (bars: readonly TestBar[], length: number | undefined, family: string | undefined) =>
  average(bars, length, family) ?? Number.NaN;

/** An average before the last bar and with it. An exponential one walks all bars, so that is done once. */
function lastTwoAverages({ bars, prior, last }: Question, length?: number, family?: string): number[] {
  const before = averageOf(prior, length, family);
  // The exponential average goes one step on from `before`; the simple one is taken anew over
  // `bars`. With a length of 20, closes of 100 and then one of 101 give 100 and 100.05.
  return [before, family === 'EMA' ? emaStep(before, last.c, length!) : averageOf(bars, length, family)];
}

/**
 * Touching an edge is enough, as both comparisons include equality.
 */
const overlaps = ({ h, l }: Bar, zone: { low: number; high: number }) => l <= zone.high && h >= zone.low;

function hasNewExtreme({ rule: { length: count }, prior, last }: Question, direction: number): Verdict {
  // A count of 0 must stop here, because `slice(-0)` would return the whole history instead of
  // nothing.
  if (!Number.isInteger(count) || count! < 1 || prior.length < count!) return undefined;
  const window = prior.slice(-count!);
  // Strict comparison: a high that merely equals an earlier one is not new.
  return direction > 0 ? window.every(({ h }) => last.h > h) : window.every(({ l }) => last.l < l);
}

function hasVolume({ rule: { threshold }, last }: Question, reference: readonly Bar[] = []): Verdict {
  const { volumeRatio } = candleRatios(reference, last, true);
  // No ratio means that the volume can't be judged. A volume of 150 against a reference of 100
  // gives 1.5 and meets a threshold of 1.5.
  return volumeRatio === null ? undefined : volumeRatio >= threshold!;
}

function isInGap(find: (bars: readonly Bar[]) => FairValueZone[]): Reading {
  return ({ bars, last, direction }) => {
    if (bars.length < 3) return undefined;
    // The last bar is part of the search, so a gap counts by its state after that bar. The
    // comparison with 0 binds first: `bullish` is matched against whether the direction is up.
    return find(bars.slice(-gapBars)).some(gap => gap.bullish === direction > 0 && overlaps(last, gap));
  };
}

function isInBlock({ bars, last }: Question, direction: number): Verdict {
  if (bars.length < 8) return undefined;
  // Leaves the last bar out, so it can't create or use up the block that it is tested against.
  const before = bars.slice(-blockBars, -1);
  // The bar must touch the block without closing beyond its far edge. For a bullish block from 100
  // to 102, a low of 99 with a close of 100.5 still holds, but a close of 99.5 doesn't.
  return activeOrderBlocks(before, direction).some(
    block => overlaps(last, block) && (direction > 0 ? last.c >= block.low : last.c <= block.high),
  );
}

function crossesOpen(question: Question, direction: 1 | -1): Verdict {
  const { last, isForming } = question;
  const isMarked = direction > 0 ? last.openCross?.up : last.openCross?.down;
  // A closed bar may have crossed its open and come back, which its closing price can't show, so
  // the recorded crossing decides first. Without one, and for a forming bar, the price before and
  // the last price are compared.
  return (!isForming && isMarked) || crossesLevel({ ...question, direction }, last.o);
}

/** Whether the last bar broke or swept a swing. */
function marksStructure(kind: StructureMark['kind']): Reading {
  return ({ bars, last, direction }) => {
    if (bars.length < 7) return undefined;
    // Matching the end with the last bar's time drops breaks that happened earlier in the window.
    return structureLiquidity(bars.slice(-structureBars)).some(
      mark => mark.kind === kind && mark.end === last.time && mark.bullish === direction > 0,
    );
  };
}

/** Whether the last bar reached the swing that was still open before it. */
function reachesLiquidity(kind: 'BSL' | 'SSL'): Reading {
  return ({ bars, prior, last }) => {
    if (bars.length < 7) return undefined;
    // Searched without the last bar, which could otherwise have closed the very swing that it
    // reaches.
    const open = structureLiquidity(prior.slice(-structureBars)).find(mark => mark.kind === kind);
    // Without an open swing the answer is undefined. A wick that just touches the price is enough;
    // the close plays no part.
    return open && (kind === 'BSL' ? last.h >= open.price : last.l <= open.price);
  };
}

const readings: Record<Exclude<RuleType, 'bar-change' | 'bar-range'>, Reading> = {
  'price-average'(question) {
    const { rule, previous, last, direction } = question;
    const [before, now] = lastTwoAverages(question, rule.length, rule.family);
    // Each close is measured against the average of its own moment. The earlier side is the
    // previous close even for a forming bar, not the price just before.
    return crosses(previous.c - before, last.c - now, direction);
  },

  averages(question) {
    const { rule, direction } = question;
    const first = lastTwoAverages(question, rule.length, rule.family);
    const second = lastTwoAverages(question, rule.second, rule.otherFamily);
    // The gap between the two averages is the distance: it must turn from zero or the near side to
    // the far one.
    return crosses(first[0] - second[0], first[1] - second[1], direction);
  },

  perfect({ bars, last, direction }) {
    if (bars.length < 200) return undefined;
    // Definitions on another field than the close become null instead of being dropped, so the
    // others keep their positions.
    const averages = smaDefinitions.map(([length, field]) =>
      field === 'c' ? { value: averageOf(bars, length, 'SMA') } : null,
    );
    // With enough bars, the lack of an ordered trend is a plain no.
    return perfectSmaTrend(averages, last.c)?.direction === (direction > 0 ? 'Bull' : 'Bear');
  },

  regression({ bars, direction }) {
    const line = linearRegression(bars);
    return line ? line.slope * direction > 0 : undefined;
  },

  'trend-line'({ prior, previous, last, direction }) {
    // An upward break is tested on the line through highs, a downward one on the line through
    // lows.
    const line = trendLineAnchors(prior).find(({ field }) => field === (direction > 0 ? 'h' : 'l'));
    if (!line) return undefined;
    const { time } = last;
    return crosses(previous.c - line.priceAt(previous.time), last.c - line.priceAt(time, time), direction);
  },

  fibo({ rule: { threshold = Number.NaN }, previous, last, direction }) {
    // The threshold is a percentage of the previous bar: 50 on a range from 100 to 110 gives 105.
    const level = fibonacciPrice(previous, threshold / 100) ?? Number.NaN;
    return crosses(previous.c - level, last.c - level, direction);
  },

  pattern({ bars, last, direction }) {
    if (bars.length < minimumPatternBars) return undefined;
    // A figure from earlier in the window doesn't count; its time must be that of the last bar.
    return analyzeChartPatterns(bars.slice(-patternBars)).some(
      figure => figure.direction === direction && figure.time === last.time,
    );
  },

  extreme: question => hasNewExtreme(question, question.direction),
  // The level is the last bar's own open, so a closed bar needs a previous close at or below it to
  // cross upwards.
  open: question => crossesLevel(question, question.last.o),
  volume: question => hasVolume(question, question.prior),
  'same-slot-volume': question =>
    hasVolume(
      question,
      question.isForming ? question.series.currentSlotReference : question.series.slotReference,
    ),

  bands({ bars, direction }) {
    if (bars.length < 21) return undefined;
    const expected = direction > 0 ? bollingerTypes.bull : bollingerTypes.bear;
    return bollingerReentry(bars, bars.length - 1)?.name === expected;
  },

  structure({ rule: { structure }, bars }) {
    const { high, low } = marketStructure(bars);
    // HH and LH label highs; other values are looked up among the lows. A side without a label yet
    // gives undefined.
    const side = structure === 'HH' || structure === 'LH' ? high : low;
    return side ? side.label === structure : undefined;
  },

  fvg: isInGap(activeFairValueGaps),
  ifvg: isInGap(activeInverseFairValueGaps),
  block: question => isInBlock(question, question.direction),
  'bull-block': question => isInBlock(question, 1),
  'bear-block': question => isInBlock(question, -1),

  rsi({ rule: { length = 14, threshold = Number.NaN }, bars, direction }) {
    // A short result leaves NaN in place, so too few bars end as undefined.
    const [before = Number.NaN, now = Number.NaN] = lastTwoRsi(bars, length);
    return crosses(before - threshold, now - threshold, direction);
  },

  signal(question) {
    // `bullish-bar` was answered before this table is reached, and an unknown signal falls through
    // to undefined.
    switch (question.rule.signal) {
      case 'new-high':
        return hasNewExtreme(question, 1);
      case 'new-low':
        return hasNewExtreme(question, -1);
      case 'cross-up-open':
        return crossesOpen(question, 1);
      case 'cross-down-open':
        return crossesOpen(question, -1);
    }
  },

  mode: question => crossesLevel(question, question.last.profile?.mode?.price),
  poc: question => crossesLevel(question, question.last.profile?.poc?.price),
  vwap(question) {
    const { weighted = 0, volume = 0 } = question.last.profile ?? {};
    // A weighted sum of 402 over a volume of 4 gives a level of 100.5; without volume there is
    // nothing to divide by.
    return volume > 0 ? crossesLevel(question, weighted / volume) : undefined;
  },

  bos: marksStructure('BOS'),
  choch: marksStructure('CHoCH'),
  sweep: marksStructure('Liquidity Sweeps'),
  bsl: reachesLiquidity('BSL'),
  ssl: reachesLiquidity('SSL'),

  channel({ rule: { level }, prior, last, edge = Number.NaN, direction }) {
    const channel = priceChannel(prior);
    if (!channel) return undefined;
    const { slope, bars, top, middle, bottom } = channel;
    // Any level other than `top` or `bottom` means the middle line.
    const line = level === 'top' ? top : level === 'bottom' ? bottom : middle;
    // The line is read at the channel's last bar and then one bar further on, where the new bar
    // stands. With 20 bars, a start of 100 and a slope of 0.5, that is 109.5 and 110.
    return crosses(
      edge - (line + slope * (bars.length - 1)),
      last.c - (line + slope * bars.length),
      direction,
    );
  },

  support({ rule: { length, threshold = 10 }, series: { tickSize = 0.25 }, bars, prior, last, direction }) {
    if (bars.length < 9) return undefined;
    // A level needs at least two touches even if the rule asks for fewer or names no number, and a
    // negative tolerance counts as zero ticks.
    const levels = supportResistance(prior, tickSize, {
      touches: Math.max(2, length ?? 0),
      ticks: Math.max(0, threshold),
      requireSweep: false,
    });
    const level = levels.find(({ field }) => field === (direction > 0 ? 'l' : 'h'));
    if (!level) return undefined;
    const { price } = level;
    // The bar must reach the level and close on its own side or exactly on it: for a support at 5,
    // a low of 4.9 with a close of 6 holds.
    return direction > 0 ? last.l <= price && last.c >= price : last.h >= price && last.c <= price;
  },
};
