import { barEndExclusive, candleBounds, sessionClock } from '../../../market-time/time/clock';
import type { Bar, Frame } from '../../../market-time/types';
import type { FinvizEvent, FinvizEventKind } from '../events/event';
import { type AnalystTone, finvizAnalystTone } from './analyst-tone';
import { availableFinvizEvents, isFinvizConsensus, isTimedFinvizEvent } from './available-events';
import { type EarningsTone, finvizEarningsSurprise } from './earnings-tone';

/** One marker with its events. */
export interface FinvizMarkerGroup {
  /** Stays the same from one drawing to the next. */
  id: string;
  kind: FinvizEventKind | 'mixed';
  tone?: AnalystTone | EarningsTone;
  /** Middle of the marker on the time axis, in pixels. */
  x: number;
  /** 0 for the upper row, 1 for the lower one. */
  lane: number;
  /** The times of all its events are known. */
  timed: boolean;
  /** No candle is shown for its time. */
  betweenBars: boolean;
  /** Neighbours stand in it for lack of room. */
  aggregated?: boolean;
  events: FinvizEvent[];
}

/** The time axis on which the markers stand. */
export interface MarkerAxis {
  frame?: Pick<Frame, 'key' | 'minutes'>;
  bars: readonly Bar[];
  /** Left edge of the first bar, and the width of each. */
  left: number;
  spacing: number;
}

/** Height of one row of markers. */
export const finvizMarkerLaneHeight = 26;
const lanes = 2;
const leastGap = 26;
const equityOpen = 9 * 60 + 30;
const equityClose = 16 * 60;

/** The times and the New York dates of one bar on screen. */
interface Interval {
  start: number;
  end: number;
  first: string;
  last: string;
}

/** Where something stands, counted in bars from the left edge. */
interface Anchor {
  position: number;
  betweenBars?: boolean;
}

const intervals = new WeakMap<Bar, Interval & { key: string }>();

/** What a bar covers; undefined when its times make no sense. Worked out once a bar. */
function intervalOf(bar: Bar, frame: Pick<Frame, 'key' | 'minutes'>): Interval | undefined {
  const { key } = frame;
  const start = key === 'tick' ? bar.time : candleBounds(frame, bar).start;
  const end = barEndExclusive(frame, bar);
  if (!(end > start) || !Number.isFinite(end - start)) return undefined;
  const known = intervals.get(bar);
  if (known?.start === start && known.end === end && known.key === key) return known;
  const last = sessionClock(end - 1).date;
  // A trading day belongs to the date on which it closes.
  const interval = { key, start, end, last, first: key === '1d' ? last : sessionClock(start).date };
  intervals.set(bar, interval);
  return interval;
}

/** The place of the first of some sorted items that passes a test which all after it pass, too. */
function firstPlace<Item>(items: readonly Item[], passes: (item: Item) => boolean): number {
  let from = 0;
  let to = items.length;
  while (from < to) {
    const middle = (from + to) >> 1;
    if (passes(items[middle])) to = middle;
    else from = middle + 1;
  }
  return from;
}

type Placed = Interval & { index: number };

function timeAnchor(time: number, shown: readonly Placed[], isTick: boolean): Anchor | undefined {
  const next = firstPlace(shown, ({ end }) => end > time);
  const interval = shown[next];
  if (!interval) return undefined;
  const { index, start, end } = interval;
  if (time >= start) {
    const isPoint = isTick && end - start <= 1;
    return { position: index + (isPoint ? 0.5 : (time - start) / (end - start)) };
  }
  // Nights, weekends and missing bars: the edge between the two neighbours.
  const before = shown[next - 1];
  return before && { position: (before.index + index + 1) / 2, betweenBars: true };
}

function dayAnchor(date: string, shown: readonly Placed[]): Anchor | undefined {
  const first = firstPlace(shown, ({ last }) => last >= date);
  const after = firstPlace(shown, interval => interval.first > date);
  if (after <= first) return undefined;
  return { position: (shown[first].index + shown[after - 1].index + 1) / 2 };
}

/** An event just outside the shown candles, but on a day that they show. */
function edgeAnchor(
  { date, time }: { date: string; time: number },
  shown: readonly Placed[],
  frameKey: string | undefined,
  equitySession: boolean,
): Anchor | undefined {
  if (frameKey === '1d') {
    const day = shown.find(({ last }) => last === date);
    return day && { position: day.index + (time >= day.end ? 1 : 0), betweenBars: true };
  }
  if (!equitySession) return undefined;
  const { minute } = sessionClock(time);
  const first = shown[0];
  const last = shown.at(-1)!;
  if (minute < equityOpen && first.first === date && sessionClock(first.start).minute === equityOpen)
    return { position: first.index, betweenBars: true };
  if (minute >= equityClose && last.last === date && sessionClock(last.end).minute === equityClose)
    return { position: last.index + 1, betweenBars: true };
  return undefined;
}

function toneOf(event: FinvizEvent): FinvizMarkerGroup['tone'] {
  if (event.kind === 'earnings') return finvizEarningsSurprise(event).tone;
  return event.kind === 'rating' ? finvizAnalystTone(event) : undefined;
}

/** Puts a group without a place of its own into a neighbour, the most similar one first. */
function join(group: FinvizMarkerGroup, neighbours: readonly FinvizMarkerGroup[]): void {
  const [upper, lower] = neighbours;
  const candidates = [lower, upper];
  const target =
    candidates.find(({ kind, tone }) => kind === group.kind && tone === group.tone) ??
    candidates.find(({ kind }) => kind === group.kind) ??
    (upper.x > lower.x ? upper : lower);
  target.events.push(...group.events);
  target.aggregated = true;
  if (target.kind !== group.kind) target.kind = 'mixed';
  if (target.kind === 'mixed' || target.kind === 'dividend') target.tone = undefined;
  else if (target.tone !== group.tone) target.tone = 'mixed';
  target.timed &&= group.timed;
  target.betweenBars ||= group.betweenBars;
}

/** Spreads the groups over the rows, from left to right. */
function pack(groups: readonly FinvizMarkerGroup[]): FinvizMarkerGroup[] {
  const placed: FinvizMarkerGroup[] = [];
  const latest: FinvizMarkerGroup[] = [];
  for (const group of groups) {
    const lane = Array.from({ length: lanes }, (_, index) => index).find(
      index => !latest[index] || group.x - latest[index].x >= leastGap,
    );
    if (lane === undefined) join(group, latest);
    else {
      group.lane = lane;
      latest[lane] = group;
      placed.push(group);
    }
  }
  return placed;
}

/** Places the events that have happened by a moment under the candles of their time. */
export function finvizChartAnchors(
  { frame, bars, left, spacing }: MarkerAxis,
  events: readonly FinvizEvent[],
  now: number,
  { replay = false, equitySession = false } = {},
): FinvizMarkerGroup[] {
  if (!frame || !(spacing > 0) || !Number.isFinite(left) || !Number.isFinite(now)) return [];
  const shown = bars.flatMap((bar, index) => {
    const interval = intervalOf(bar, frame);
    return interval ? [{ ...interval, index }] : [];
  });
  if (!shown.length) return [];

  const today = sessionClock(now).date;
  const groups = new Map<string, FinvizMarkerGroup>();
  for (const event of availableFinvizEvents(events, now, { replay })) {
    const timed = isTimedFinvizEvent(event);
    if (event.date > today || isFinvizConsensus(event) || (timed && event.time > now)) continue;
    const { kind, date } = event;
    const tone = toneOf(event);
    const id = [timed ? `t:${event.time}` : `d:${date}`, kind, tone].filter(Boolean).join(':');
    const known = groups.get(id);
    if (known) {
      known.events.push(event);
      continue;
    }
    const anchor = timed
      ? (timeAnchor(event.time, shown, frame.key === 'tick') ??
        edgeAnchor(event, shown, frame.key, equitySession))
      : dayAnchor(date, shown);
    if (!anchor) continue;
    const { position, betweenBars = false } = anchor;
    groups.set(id, {
      id,
      kind,
      tone,
      x: left + position * spacing,
      lane: 0,
      timed,
      betweenBars,
      events: [event],
    });
  }
  return pack([...groups.values()].sort((a, b) => a.x - b.x || (a.id < b.id ? -1 : 1)));
}

/** How many rows the markers need. */
export function finvizMarkerLaneCount(groups: readonly FinvizMarkerGroup[]): number {
  return groups.reduce((rows, { lane }) => Math.max(rows, lane + 1), 0);
}
