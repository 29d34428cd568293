/*
 * Plans the moving averages and VWAP lines of a chart as stepped curves, with axis labels, the
 * prices the scale must include and a paint step. Averages come from `chartAverages`, VWAP points
 * from a focus, the input or the trading day; each becomes one value or null per displayed candle,
 * which `steps` turns into segments. `plan` also leaves a status sentence that `after` writes out,
 * so within one drawing `plan` has to run first.
 */
import { firstBarFrom } from '../../market-time/candles/bars';
import { sessionVwap, timeframeVwap } from '../../market-time/levels/volume-levels';
import { barEnd } from '../../market-time/time/clock';
import type { BarSeries, ChartLevel, LevelKind } from '../../market-time/types';
import { number } from '../../shell/formats';
import { chartBars } from '../chart-data';
import { type AverageLine, chartAverages } from '../indicators/chart-averages';
import { regularEquitySession } from '../indicators/equity-day';
import type { ExtendedDay } from '../indicators/session-poc';
import { studyPulse } from '../series/viewed-time';
import { type ChartInput, type ChartLayer, type LevelMark, ranks, slots, type VwapSource } from '../types';
import { drawSegments, missesBand, type Segment } from './segments';
import { writeStatus } from './status-text';
import { unitDeps } from './unit-deps';

/**
 * Given out by place in the list of sources and reused from the start after the fourth.
 */
const vwapColors = ['#56dfec', '#79c5ff', '#7fecbe', '#acabfc'];
/** Candles before the displayed ones after which the slowest average has settled. */
const warmUp = 1000;
const lineWidth = 1.25;

type Values = readonly (number | null)[];

/** A line of steps over the candles with its label on the price axis. */
interface Curve extends Pick<AverageLine, 'label' | 'tag' | 'color' | 'dash' | 'price'> {
  points: Values;
  prices: readonly number[];
}

/** The moving averages and the average prices weighted by volume, of all units that show them. */
export function curvesLayer(extendedDay?: ExtendedDay): ChartLayer {
  // Carried from `plan` to `after`, which clears it, so that a later drawing whose planning fails
  // early does not show an old sentence.
  let status = '';
  return {
    id: 'curves',
    order: 50,
    plan(input, { focus }) {
      const averages = unitAverages(input);
      const sources = shownVwaps(input, focus?.vwap, extendedDay);
      // A source without a curve is dropped here, yet still uses up its place, so the colours of
      // the others do not shift when it appears.
      const vwaps = sources.flatMap((source, place) => vwapCurve(input, source, place) ?? []);
      // Built from the sources rather than the curves, and before the early return, so that a VWAP
      // without points is still reported.
      status = sources
        .map(({ frame, points }) => {
          const last = points.at(-1);
          return `VWAP ${frame.label} · ${last ? number(last.price) : 'données insuffisantes'}`;
        })
        .join(' | ');
      const curves: Curve[] = [...averages, ...vwaps];
      if (!curves.length) return undefined;
      // Only the axis label goes: the line is still painted and its prices still count for the
      // scale, as both use `curves`.
      const named = averages.filter(({ averageKey }) => !focus?.averages?.has(averageKey));
      return {
        marks: [
          ...named.map(curve => axisMark(curve, ranks.averages, 'average')),
          ...vwaps.map(curve => axisMark(curve, ranks.vwap, 'vwap')),
        ],
        prices: curves.flatMap(({ prices }) => prices),
        paint: [
          [
            slots.curves,
            surface => {
              for (const { points, prices, color, dash } of curves)
                if (!missesBand(surface, prices[0], prices[1]))
                  drawSegments(surface, steps(points), color, dash, lineWidth);
            },
          ],
        ],
      };
    },
    after() {
      writeStatus('chart-vwap-status', status);
      status = '';
    },
  };
}

function axisMark({ label, tag, price, color }: Curve, rank: number, kind: LevelKind): LevelMark {
  const level: ChartLevel = { label, tag, price, color, kind };
  return { rank, line: 'none', level };
}

/** The lowest and the highest value: all that the price scale asks for. */
function extremes(points: Values): number[] {
  let low = Number.POSITIVE_INFINITY;
  let high = Number.NEGATIVE_INFINITY;
  for (const point of points) {
    // Null has to be skipped, because in a comparison it would count as 0 and become the lowest
    // price.
    if (point === null) continue;
    if (point < low) low = point;
    if (point > high) high = point;
  }
  // The bounds are still crossed when there was no value at all; the scale then gets nothing
  // instead of infinities.
  return low > high ? [] : [low, high];
}

/** Each candle keeps the value of the one before it up to its middle and shows its own from there. */
function* steps(points: Values): Generator<Segment> {
  // For [null, 5, 5, 7] this yields [0.5, 5, 3, 5], the riser [3, 5, 3, 7] and [3, 7, 3.5, 7].
  // Equal neighbours merge into one segment.
  let value: number | null = null;
  let start = 0;
  for (let index = 0; index < points.length; index++) {
    const next = points[index];
    if (next === value) continue;
    if (value !== null) {
      // Before a gap the line stops at the middle of the last candle that has a value.
      const end = next === null ? index - 1 : index;
      if (start < end) yield [start, value, end, value];
      if (next !== null) yield [index, value, index, next];
    }
    // After a gap the line begins at the candle's left edge. This reads the old `value`, so it
    // must come before the assignment below.
    start = value === null ? index - 0.5 : index;
    value = next;
  }
  if (value !== null) yield [start, value, points.length - 0.5, value];
}

function unitAverages(input: ChartInput): (AverageLine & Curve)[] {
  const { bars, series, overlays, unitKey } = input;
  const hasAverages = Object.values(overlays).some(kinds => kinds.includes('SMA') || kinds.includes('EMA'));
  if (!hasAverages || !bars.length) return [];
  return input.memo('averages', unitDeps(input, ['SMA', 'EMA']), () =>
    chartAverages(bars, new Map(series).set(unitKey, ownSeries(input)), overlays, unitKey).map(line => ({
      ...line,
      prices: extremes(line.points),
    })),
  );
}

/** The displayed series, led back into the archive where the candles on screen come from there. */
function ownSeries({ source, bars, endTime }: ChartInput): BarSeries {
  const { closed, chartArchive, current } = source;
  // The index equals the number of closed candles before the first displayed one; with 1000 or
  // more the archive is not needed.
  if (!chartArchive?.length || firstBarFrom(closed, bars[0].time) >= warmUp) return source;
  const history = chartBars(source, bars.length + warmUp, endTime);
  // The forming candle stays in `current` alone; left in `closed` as well, it would be there
  // twice.
  return { ...source, closed: history.at(-1) === current ? history.slice(0, -1) : history };
}

/** The lines of a focus, then those chosen for units that it leaves out. */
function shownVwaps(
  input: ChartInput,
  focused: readonly VwapSource[] = [],
  extendedDay?: ExtendedDay,
): VwapSource[] {
  // Copied because `unshift` below would otherwise change the array of the input.
  const chosen = [...(input.vwapSources ?? [])];
  if (input.overlays['1d']?.includes('VWAP')) chosen.unshift(sessionLine(input, extendedDay));
  // Keyed by unit, so if a focus names a unit twice, the later source wins.
  const units = new Map(focused.map(source => [source.frame.key, source]));
  return [...units.values(), ...chosen.filter(({ frame }) => !units.has(frame.key))];
}

/** The average price line of the trading day on screen. */
function sessionLine(input: ChartInput, extendedDay?: ExtendedDay): VwapSource {
  const { series, equity, bars, cutoff } = input;
  const minute = series.get('1m');
  if (!equity) return { frame: { key: '1d', label: 'Globex' }, points: sessionVwap(minute, cutoff) };
  const last = bars.at(-1);
  const extended = last && extendedDay?.(last.time);
  const label = extended ? 'heures étendues NY' : '09h30–16h00';
  // The label is among the inputs so that switching between extended and regular hours computes
  // the points anew.
  const points = input.memo(
    'day vwap',
    [minute, minute?.revision, studyPulse(input), last?.time, label],
    () => {
      if (!last) return [];
      // The last candle is stretched over the whole session, so the average starts at its opening
      // and not at that candle.
      const { start, end } = extended ?? regularEquitySession(last.time);
      return timeframeVwap({ key: '1d' }, { ...last, time: start, endTime: end }, minute, cutoff, 1);
    },
  );
  return { frame: { key: '1d', label }, points };
}

/** Each candle shows the value that was known at its end. */
function vwapCurve(input: ChartInput, { frame, points }: VwapSource, place: number): Curve | undefined {
  const { bars, source, unit, cutoff } = input;
  const last = points.at(-1);
  if (!last || !bars.length) return undefined;
  let next = 0;
  const values = bars.map(bar => {
    // The forming candle has not ended yet, so it may use whatever is known at the cutoff.
    const end = bar === source.current ? cutoff : Math.min(cutoff, barEnd(unit, bar));
    // `next` never moves back: candles and points both run forward in time, so one pass over the
    // points serves all candles. If points become known at minutes 1, 2 and 3, a candle ending at
    // 2 leaves `next` at 2 and shows the second point.
    while (next < points.length && points[next].availableAt <= end) next++;
    // Before the first known point the index is -1, which finds nothing and gives null.
    return points[next - 1]?.price ?? null;
  });
  // If even the newest candle precedes the first known point, there is nothing to draw.
  if (values.at(-1) === null) return undefined;
  return {
    label: `VWAP · ${frame.label}`,
    tag: `VWAP ${frame.label}`,
    color: vwapColors[place % vwapColors.length],
    dash: place ? [5, 3] : undefined,
    price: last.price,
    points: values,
    prices: extremes(values),
  };
}
