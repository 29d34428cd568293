/*
 * Rebuilds a picture field by field from a value of unknown shape, so that only checked prices,
 * times and texts get into the storage. Small readers each return a fresh part or undefined, and
 * `snapshotVisual` collects them and gives up when no part is left. Every reader gets the same
 * time limit. Averages, trend lines and the regression are turned into plain lines and bounds,
 * which pass the same checks when they are read again.
 */
import type { ChartPatternPoint } from '../../chart/detectors/chart-pattern-analysis';
import { fieldsOf } from '../../shell/values/records';
import type { CueLine, VisualCue } from '../types';
import {
  directionOf,
  entriesOf,
  isPrice,
  isTime,
  listLimit,
  type StoredRecord,
  textOf,
} from './stored-values';
import type { ReasonVisualSnapshot } from './types';

type Segment = [from: ChartPatternPoint, to: ChartPatternPoint];

const averageLimit = 20;
/**
 * Serves as the list of accepted families too: an average of any other family has no colour and is
 * dropped.
 */
const averageColors: Partial<Record<string, string>> = { SMA: '#ffd776', EMA: '#c7adff' };
const hexColor = /^#(?:[\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/i;

const isKnown = (time: unknown, until: number): time is number => isTime(time) && time <= until;

/** The entries that can be kept; nothing when there are none. */
function kept<Entry>(entries: readonly (Entry | undefined)[]): Entry[] | undefined {
  const sound = entries.filter((entry): entry is Entry => entry !== undefined);
  return sound.length ? sound : undefined;
}

function pointOf(value: unknown, until: number): ChartPatternPoint | undefined {
  const { time, price } = fieldsOf(value);
  return isKnown(time, until) && isPrice(price) ? { time, price } : undefined;
}

function segmentOf(
  from: ChartPatternPoint | undefined,
  to: ChartPatternPoint | undefined,
): Segment | undefined {
  // Two points at the same time make no segment, nor do points in reverse order; they aren't
  // swapped.
  return from && to && from.time < to.time ? [from, to] : undefined;
}

function lineOf(value: unknown, until: number): CueLine | undefined {
  // Only an absent time becomes the limit. A time that is present but invalid, such as null, loses
  // the line.
  const { price, time = until, end, label, color } = fieldsOf(value);
  if (!isPrice(price) || !isKnown(time, until)) return undefined;
  // The end is compared with the start before it is cut. As the start is never past the limit, the
  // cut end can't fall before it: start 5, end 120 and limit 100 give 5 to 100.
  return {
    price,
    time,
    end: isTime(end) && end >= time ? Math.min(end, until) : undefined,
    label: textOf(label),
    color: typeof color === 'string' && hexColor.test(color) ? color : undefined,
  };
}

/** An average becomes a line at the price that it had. */
function averageLine(value: unknown, until: number): CueLine | undefined {
  // The price is the one at the limit, so the line starts there. An EMA of length 20 becomes a
  // line labelled "EMA 20" in the colour of its family, which the hex check of `lineOf` accepts
  // when it is read again.
  const { family, length, price } = fieldsOf(value);
  const color = typeof family === 'string' ? averageColors[family] : undefined;
  if (!color || !Number.isInteger(length) || !(Number(length) > 0) || !isPrice(price)) return undefined;
  return { price, time: until, label: `${family} ${length}`, color };
}

function candleOf(
  value: unknown,
  until: number,
): NonNullable<ReasonVisualSnapshot['candles']>[number] | undefined {
  const { time, endTime, h, l } = fieldsOf(value);
  if (!isKnown(time, until) || !isPrice(h) || !isPrice(l) || l > h) return undefined;
  // Unlike the end of a line, an end time past the limit is left out and not cut: the candle
  // stays, with its start only.
  return { time, endTime: isKnown(endTime, until) && endTime >= time ? endTime : undefined, h, l };
}

function pivotOf(value: unknown, until: number) {
  const point = pointOf(value, until);
  return point && { ...point, label: textOf(fieldsOf(value).label) };
}

function zoneOf(value: unknown, until: number): VisualCue['zone'] {
  const { low, high, time = until, bullish } = fieldsOf(value);
  if (!isPrice(low) || !isPrice(high) || low > high || !isKnown(time, until)) return undefined;
  return { low, high, time, bullish: typeof bullish === 'boolean' ? bullish : undefined };
}

function candlestickOf(value: unknown, until: number): VisualCue['candlestick'] {
  const { first, last, high, low, name: title, category, direction, invalid, confirmedAt } = fieldsOf(value);
  const [from, to] = [fieldsOf(first).time, fieldsOf(last).time];
  const name = textOf(title);
  // Equal times are allowed here, as a figure can consist of one candle.
  if (!isKnown(from, until) || !isKnown(to, until) || from > to) return undefined;
  if (!name || !isPrice(high) || !isPrice(low) || low > high) return undefined;
  // An unknown category becomes "context". A confirmation after the limit is left out while the
  // figure itself stays.
  return {
    name,
    category: category === 'reversal' || category === 'continuation' ? category : 'context',
    direction: directionOf(direction),
    high,
    low,
    invalid: invalid === true,
    confirmedAt: isKnown(confirmedAt, until) ? confirmedAt : undefined,
    first: { time: from },
    last: { time: to },
  };
}

function divergenceOf(value: unknown, until: number): VisualCue['rsiDivergence'] {
  const { first, last, field, direction, kind } = fieldsOf(value);
  // Both ends need a finite RSI beside a valid point; one bad end loses the whole divergence.
  const [from, to] = [first, last].map(end => {
    const point = pointOf(end, until);
    const { rsi } = fieldsOf(end);
    return point && typeof rsi === 'number' && Number.isFinite(rsi) ? { ...point, rsi } : undefined;
  });
  if (!from || !to || from.time >= to.time) return undefined;
  // These choices have no empty case: any field but "h" is read as "l", and a direction that isn't
  // above zero, or is no number, as -1.
  return {
    first: from,
    last: to,
    field: field === 'h' ? 'h' : 'l',
    direction: Number(direction) > 0 ? 1 : -1,
    kind: kind === 'non-confirmation' ? kind : 'regular',
  };
}

function trendSegment(value: unknown, until: number): Segment | undefined {
  const { field, first, second } = fieldsOf(value);
  if (field !== 'h' && field !== 'l') return undefined;
  // The field names the price to read from both bars: "h" joins two highs, "l" two lows.
  const [from, to] = [first, second].map(bar => {
    const { time, [field]: price } = fieldsOf(bar);
    return pointOf({ time, price }, until);
  });
  return segmentOf(from, to);
}

function regressionSegments(value: unknown, until: number): (Segment | undefined)[] {
  const { slope, startPrice, bars } = fieldsOf(value);
  if (typeof slope !== 'number' || !isPrice(startPrice)) return [];
  // The price follows from the bar's place in the list: a start of 100 and a slope of 2 give 100,
  // 102, 104. A bar with a bad time still counts, so the prices after it don't shift.
  const points = entriesOf(bars).map((bar, index) =>
    pointOf({ time: fieldsOf(bar).time, price: startPrice + index * slope }, until),
  );
  // After `slice(1)` the index points at the bar before, so neighbours are joined and n bars give
  // at most n - 1 segments. A missing point loses the segments on both its sides.
  return points.slice(1).map((to, index) => segmentOf(points[index], to));
}

/** The chart figure, with the trend lines and the regression as bounds of it. */
function figureOf({ pattern, trends, regression }: StoredRecord, until: number): VisualCue['pattern'] {
  const { name, direction, time, anchorTime, bounds: drawn, pivots: swings, level } = fieldsOf(pattern);
  const segments = [
    ...entriesOf(drawn).map(bound => {
      const [from, to] = entriesOf(bound, 2);
      return segmentOf(pointOf(from, until), pointOf(to, until));
    }),
    ...entriesOf(trends).map(trend => trendSegment(trend, until)),
    ...regressionSegments(regression, until),
  ];
  // The limit holds for the three sources together, in their order: the figure's own bounds come
  // first and the regression is cut first.
  const bounds = kept(segments)?.slice(0, listLimit) ?? [];
  const pivots = kept(entriesOf(swings).map(point => pointOf(point, until)));
  // Time and level are checked as one point, so the figure keeps both or neither.
  const breakout = pointOf({ time, price: level }, until);
  if (!bounds.length && !pivots && !breakout) return undefined;
  return {
    name: textOf(name) ?? '',
    direction: directionOf(direction),
    bounds,
    pivots,
    anchorTime: isKnown(anchorTime, until) ? anchorTime : undefined,
    time: breakout?.time,
    level: breakout?.price,
  };
}

/**
 * A picture as it can be stored: bounded, plain, and without anything that wasn't known at a time. Nothing when none of
 * it can be drawn. A stored picture that is read again gives the same.
 */
export function snapshotVisual(visual: unknown, until: number): ReasonVisualSnapshot | undefined {
  const cue = fieldsOf(visual);
  // A single `candle` is read as a list of one, but only where `candles` is absent. The result has
  // just `candles`.
  const { candle, candles = candle === undefined ? [] : [candle], candleAlignment: side } = cue;
  // Lines stand before averages, so the averages are the first to go when the sum passes the
  // limit.
  const lines = [
    ...entriesOf(cue.lines).map(line => lineOf(line, until)),
    ...entriesOf(cue.averages, averageLimit).map(average => averageLine(average, until)),
  ];
  const drawn: ReasonVisualSnapshot = {
    lines: kept(lines)?.slice(0, listLimit),
    candles: kept(entriesOf(candles).map(bar => candleOf(bar, until))),
    pivots: kept(entriesOf(cue.pivots).map(pivot => pivotOf(pivot, until))),
    zone: zoneOf(cue.zone, until),
    candlestick: candlestickOf(cue.candlestick, until),
    rsiDivergence: divergenceOf(cue.rsiDivergence, until),
    pattern: figureOf(cue, until),
  };
  // Only parts that can be drawn count; a title or a unit alone doesn't make a picture.
  if (Object.values(drawn).every(part => part === undefined)) return undefined;
  return {
    title: textOf(cue.title),
    frame: textOf(cue.frame, 80),
    unit: textOf(cue.unit, 80),
    candleAlignment: side === 'bull' || side === 'bear' ? side : undefined,
    patternLabel: textOf(cue.patternLabel),
    ...drawn,
  };
}
