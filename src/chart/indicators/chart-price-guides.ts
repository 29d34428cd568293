/*
 * Turns the chosen indicators of several units into line segments over the displayed candles.
 * `chartPriceGuides` picks the units and their series, then passes a shared context to one builder
 * per kind. Each builder reads its study through a `closedStudy` reader, limited by the cutoff and
 * a number of candles, and maps the times of the result to places on the chart. Because a study's
 * unit can differ from the chart's, lines are clipped by time first and converted to places
 * afterwards.
 */
import { medianOverlay, medianSeries, normalizeMedianPeriod } from '../../market-time/indicators/median';
import { chartIndex } from '../../market-time/indicators/regression';
import { elliottOverlay, elliottWaves } from '../../market-time/indicators/wave-squeeze';
import { barEnd, calendarDay } from '../../market-time/time/clock';
import { indicatorFrames } from '../../market-time/time/frames';
import type { Bar, BarSeries, Frame } from '../../market-time/types';
import type { OverlayChoice } from '../types';
import { alignToBars } from './adx';
import { passedPart } from './bar-steps';
import {
  channelOverlay,
  channelPlace,
  priceChannel,
  type SupportResistanceSettings,
  supportResistance,
  supportResistanceDefaults,
  supportResistanceOverlay,
} from './chart-price-indicators';
import { type BarReader, closedStudy } from './closed-study';

/** A line over the candles; positions are fractional places among the displayed candles. */
export interface PriceGuide {
  /** Absent where a line only leads on to the next one. */
  label?: string;
  /** Label of its unit, the second part of the line's label. */
  unit: string;
  color: string;
  dash?: readonly number[];
  kind: 'median' | 'top' | 'middle' | 'bottom' | 'wave';
  /**
   * Each entry is a straight piece with a place and a price at both ends. A gap in the line is
   * simply a missing piece.
   */
  segments: [x1: number, price1: number, x2: number, price2: number][];
  /** Place of a dot on the line. */
  event?: number;
}

/** What the guides of every kind read. */
interface GuideContext {
  bars: readonly Bar[];
  /** The unit of the displayed candles, when it is one that has indicators. */
  chartFrame: Frame | undefined;
  /** Starts of the first and the last displayed candle. */
  firstTime: number;
  /**
   * This is where the last candle starts, not where it ends; only `waveGuides` works out the end
   * as well.
   */
  lastTime: number;
  cutoff: number;
  readBars: BarReader;
}

interface GuideUnit {
  frame: Frame;
  /**
   * Undefined when no series is held for the unit, or none is active for the chart's own.
   */
  source: BarSeries | undefined;
}

/**
 * Handed out by rank among the units that show a median, and reused from the fifth on. Hiding one
 * unit can therefore recolour those after it.
 */
const medianColors = ['#65f0ec', '#d8a0ff', '#a5e38d', '#f3c785'];
/**
 * `kind` also names the field of the channel that holds the line's price, as `channelGuides` reads
 * `channel[kind]`.
 */
const channelLines = [
  { kind: 'top', title: 'Canal haut', color: '#6bb8ff', dash: undefined },
  { kind: 'middle', title: 'Milieu', color: '#c2ddfa', dash: [4, 4] },
  { kind: 'bottom', title: 'Canal bas', color: '#6bb8ff', dash: undefined },
] as const;

/** Candles before the `lookback` of a support or resistance, for the RSI to settle. */
const rsiWarmUp = 120;
/**
 * The candles handed to the regression. With fewer than 20 `priceChannel` answers null and no
 * channel is drawn.
 */
const channelBars = 20;
const waveBars = 300;

/**
 * The medians, channels, supports, resistances and waves of all units that show them, from candles that had ended by
 * `cutoff`. `active` is the displayed series, read in place of the chart unit's own one.
 */
export function chartPriceGuides(
  bars: readonly Bar[],
  sources: ReadonlyMap<string, BarSeries>,
  selection: Readonly<OverlayChoice>,
  active: BarSeries | undefined,
  chartKey: string,
  cutoff: number,
  readBars: BarReader,
  tickSize: number | undefined,
  settings: Readonly<Record<string, Partial<SupportResistanceSettings> | undefined>> = {},
  periodSettings: { median?: Readonly<Record<string, { period?: unknown } | undefined>> } = {},
): PriceGuide[] {
  const firstTime = bars[0]?.time;
  const lastTime = bars[bars.length - 1]?.time;
  // Written as a negation so that an empty chart, whose times are undefined, ends here too, along
  // with a single candle.
  if (!(firstTime < lastTime)) return [];
  const chartFrame = indicatorFrames.find(({ key }) => key === chartKey);
  const context: GuideContext = { bars, chartFrame, firstTime, lastTime, cutoff, readBars };
  // Units follow the order of `indicatorFrames`, not that of the selection, which keeps the order
  // of the lines and the median colours steady.
  const units = (overlay: string): GuideUnit[] =>
    indicatorFrames
      .filter(({ key }) => selection[key]?.includes(overlay))
      .map(frame => ({ frame, source: frame.key === chartKey ? active : sources.get(frame.key) }));

  // An unknown tick size becomes 0, for which `supportResistance` finds no levels; the other kinds
  // do without it.
  return [
    ...units(medianOverlay).flatMap((unit, rank) => {
      const period = normalizeMedianPeriod(periodSettings.median?.[unit.frame.key]?.period);
      return medianGuide(context, unit, period, medianColors[rank % medianColors.length]);
    }),
    ...units(channelOverlay).flatMap(unit => channelGuides(context, unit)),
    ...units(supportResistanceOverlay).flatMap(unit =>
      levelGuides(context, unit, tickSize ?? 0, settings[unit.frame.key]),
    ),
    ...units(elliottOverlay).flatMap(unit => waveGuides(context, unit)),
  ];
}

/**
 * The medians are returned with the candles they were computed from, since a place in one list is
 * used as an index into the other.
 */
const readMedians = closedStudy((candles, period: number) => ({
  candles,
  medians: medianSeries(candles, period),
}));

function medianGuide(
  { bars, chartFrame, firstTime, cutoff, readBars }: GuideContext,
  { frame, source }: GuideUnit,
  period: number,
  color: string,
): PriceGuide[] {
  // How many candles of the unit fit between the left edge and the cutoff. An infinite cutoff
  // gives Infinity, which the cap in the next step brings down to 20,000.
  const covered = Math.ceil((cutoff - firstTime) / unitLength(frame));
  // Enough candles for a median at the left edge, plus three spare. A period of 3 over 300 covered
  // candles asks for 306; smaller sums are raised to 250.
  const limit = Math.min(20_000, Math.max(250, period + covered + 3));
  const { candles, medians } = readMedians(frame, source, cutoff, readBars, limit, period);
  // Each displayed candle takes the median of the unit's candle aligned with it; where there is
  // none the value is undefined.
  const values = alignToBars(frame, candles, bars, chartFrame, cutoff).map(place => medians[place]);
  // Joins neighbours only when both have a value, so the line breaks at a gap instead of bridging
  // it. The first candle has no neighbour before it and starts no piece.
  const segments = values.flatMap((value, i): PriceGuide['segments'] => {
    const before = values[i - 1];
    return value === undefined || before === undefined ? [] : [[i - 1, before, i, value]];
  });
  const label = `${medianOverlay} ${period} Close · ${frame.label}`;
  return segments.length ? [{ label, unit: frame.label, color, dash: [2, 3], kind: 'median', segments }] : [];
}

/**
 * Milliseconds in one candle of the unit. Units without minutes, days, week or fortnight count as
 * 30 days, which is near enough because the result only sizes the read.
 */
function unitLength({ minutes, days, week, period }: Frame): number {
  if (minutes) return minutes * 60_000;
  return (days ?? (week ? 7 : period === 'fortnight' ? 14 : 30)) * calendarDay;
}

const readChannel = closedStudy(priceChannel);

/** The channel along its candles, led on by up to one candle. */
function channelGuides(context: GuideContext, { frame, source }: GuideUnit): PriceGuide[] {
  const { bars, firstTime, lastTime, cutoff, readBars } = context;
  const channel = readChannel(frame, source, cutoff, readBars, channelBars);
  // A channel that begins at or after the last displayed candle has nothing to the left of the
  // edge.
  if (!channel || channel.bars[0].time >= lastTime) return [];
  const points = channel.bars.map(({ time }, place) => ({ time, place }));
  // Leads the channel on to the right edge. `channelPlace` stops one candle past the last, so the
  // added place is 20 at most for candles 0 to 19, however far away `lastTime` is.
  if (channel.bars.at(-1)!.time < lastTime)
    points.push({ time: lastTime, place: channelPlace(channel, lastTime) });

  // Cuts each stretch between two channel candles to the displayed time. The place is interpolated
  // at the cut, so a clipped piece still lies on the same line.
  const steps = points.slice(1).flatMap((to, i) => {
    const from = points[i];
    const start = Math.max(firstTime, from.time);
    const end = Math.min(lastTime, to.time);
    if (!(start < end)) return [];
    const placeAt = (time: number) =>
      from.place + (to.place - from.place) * passedPart(from.time, to.time, time);
    return [
      { x1: chartIndex(bars, start), from: placeAt(start), x2: chartIndex(bars, end), to: placeAt(end) },
    ];
  });
  // Without this, three labelled lines with no segments would be returned.
  if (!steps.length) return [];
  return channelLines.map(({ kind, title, color, dash }) => {
    // The channel's prices hold at its first candle, so the slope is multiplied by the place
    // counted from there: a middle of 0 with slope 1 is 17 at place 17.
    const priceAt = (place: number) => channel[kind] + channel.slope * place;
    return {
      label: `${title} · ${frame.label}`,
      unit: frame.label,
      color,
      dash,
      kind,
      segments: steps.map(({ x1, from, x2, to }) => [x1, priceAt(from), x2, priceAt(to)]),
    };
  });
}

const readLevels = closedStudy(supportResistance);

/** The support and the resistance, from their first swing to the right edge, with a dot at the last sweep. */
function levelGuides(
  { bars, firstTime, lastTime, cutoff, readBars }: GuideContext,
  { frame, source }: GuideUnit,
  tickSize: number,
  settings: Partial<SupportResistanceSettings> | undefined,
): PriceGuide[] {
  // With the defaults this is 120 + 120 = 240 candles. `supportResistance` cuts back to the
  // lookback itself, so the extra ones reach the RSI but not the swings.
  const limit = (settings?.lookback ?? supportResistanceDefaults.lookback) + rsiWarmUp;
  return readLevels(frame, source, cutoff, readBars, limit, tickSize, settings).flatMap(
    ({ field, price, first, sweep, count }): PriceGuide[] => {
      // A level first touched at or beyond the right edge would leave a line of no length.
      if (first.time >= lastTime) return [];
      const isSupport = field === 'l';
      const start = chartIndex(bars, Math.max(firstTime, first.time));
      // A sweep outside the displayed candles gets no dot; converting its time anyway could put
      // one on a candle that did not sweep.
      const isShown = sweep && sweep.time >= firstTime && sweep.time <= lastTime;
      return [
        {
          label: `${isSupport ? 'Support' : 'Résistance'} · ${frame.label} · ${count} tests`,
          unit: frame.label,
          color: isSupport ? '#87dfac' : '#ffa2a9',
          dash: [6, 4],
          kind: isSupport ? 'bottom' : 'top',
          segments: [[start, price, bars.length - 1, price]],
          ...(isShown && { event: chartIndex(bars, sweep.time) }),
        },
      ];
    },
  );
}

const readWaves = closedStudy(elliottWaves);

/** One line a wave; a wave that the edge of the chart cuts has neither label nor dot. */
function waveGuides(
  { bars, chartFrame, firstTime, lastTime, cutoff, readBars }: GuideContext,
  { frame, source }: GuideUnit,
): PriceGuide[] {
  const { points, side, forming } = readWaves(frame, source, cutoff, readBars, waveBars);
  const newest = bars[bars.length - 1];
  // Uses the end of the last candle, not its start. On a 5-minute chart whose last candle starts
  // at 10:00, a 1-minute wave ending at 10:03 thus counts as complete and keeps its label and dot.
  const chartEnd = Math.min(
    cutoff,
    chartFrame ? barEnd(chartFrame, newest) : (newest.endTime ?? newest.time),
  );
  return points.slice(1).flatMap((to, i): PriceGuide[] => {
    const from = points[i];
    const start = Math.max(from.time, firstTime);
    const end = Math.min(chartEnd, to.time);
    if (!(start < end)) return [];
    // Places stop at the last candle although times may run on inside it. A wave lying wholly
    // within that candle gets the same place twice and is left out below.
    const x1 = chartIndex(bars, Math.min(start, lastTime));
    const x2 = chartIndex(bars, Math.min(end, lastTime));
    if (x1 === x2) return [];
    // Takes the unclamped times, so a cut wave has its true price at the edge: from 100 to 110
    // over candles 4 to 8, it stands at 105 at candle 6.
    const priceAt = (time: number) =>
      from.price + (to.price - from.price) * passedPart(from.time, to.time, time);
    return [
      {
        ...(end === to.time && { label: `Elliott ${to.label} · ${frame.label}`, event: x2 }),
        unit: frame.label,
        color: side === 1 ? '#bba3ff' : '#ffbd86',
        dash: forming ? [5, 3] : undefined,
        kind: 'wave',
        segments: [[x1, priceAt(start), x2, priceAt(end)]],
      },
    ];
  });
}
