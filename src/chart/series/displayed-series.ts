import { updateAverages } from '../../feeds/closed-indicators';
import type { DerivedSeries, MarketState } from '../../feeds/types';
import { aggregatedIndicatorHistory } from '../../market-time/candles/aggregation';
import { minuteHistory } from '../../market-time/candles/bars';
import { slotStart } from '../../market-time/candles/external-chart-history';
import { appendReplayBar } from '../../market-time/candles/replay-bars';
import { globexBounds } from '../../market-time/time/clock';
import { frames, historyLimit } from '../../market-time/time/frames';
import type { Bar, BarSeries, Frame } from '../../market-time/types';

const minuteLength = 60_000;
/** Minutes from which a long replay derives its rolling units. */
const longReplayMinutes = 20_000;

/** The part of a rebuilt unit that stays while the forming minute moves. */
interface RebuiltHistory {
  minutes: readonly Bar[];
  length: number;
  /** The forming minute that is not in it. */
  without?: number;
  /** State of a forming minute that belongs to an ended candle and is therefore in it. */
  late: string;
  bucket: number;
  closed: Bar[];
  /** The forming candle as far as the closed minutes know it. */
  forming?: Bar;
  revision: number;
}

const rebuiltUnits = new WeakMap<MarketState, Map<string, RebuiltHistory>>();

/**
 * The series that the chart shows for a unit. A live intraday unit whose own bars have not come yet is rebuilt from
 * the minutes.
 */
export function displayChartSeries(
  state: MarketState | undefined,
  key: string,
  now: number,
): BarSeries | undefined {
  const native = state?.series.get(key);
  if (!state || state.replayTime !== undefined || native?.closed.length || native?.current) return native;
  const { minutes = 0 } = frames.find(frame => frame.key === key) ?? {};
  if (minutes <= 1 || key === '1d') return native;
  const minute = state.series.get('1m');
  const history = minute && minuteHistory(minute);
  if (!history?.length && !minute?.current) return native;
  return fromMinutes(state, key, minutes * minuteLength, history ?? [], minute?.current, now);
}

function fromMinutes(
  state: MarketState,
  key: string,
  width: number,
  minutes: readonly Bar[],
  partial: Bar | undefined,
  now: number,
): BarSeries {
  const bucketOf = (time: number) => slotStart(time, width);
  const bucket = bucketOf(now);
  const moving = partial && bucketOf(partial.time) === bucket ? partial : undefined;
  const late = partial && !moving ? [partial.time, partial.h, partial.l, partial.c, partial.v].join('/') : '';

  let units = rebuiltUnits.get(state);
  if (!units) rebuiltUnits.set(state, (units = new Map()));
  let known = units.get(key);
  if (
    known?.minutes !== minutes ||
    known.length !== minutes.length ||
    known.without !== partial?.time ||
    known.late !== late ||
    known.bucket !== bucket
  ) {
    const closed: Bar[] = [];
    for (const bar of minutes) if (bar.time !== partial?.time) appendMinute(closed, bar, bucketOf);
    if (partial && !moving) appendMinute(closed, partial, bucketOf);
    const forming = closed.at(-1)?.time === bucket ? closed.pop() : undefined;
    known = {
      minutes,
      length: minutes.length,
      without: partial?.time,
      late,
      bucket,
      closed: closed.slice(-historyLimit),
      forming,
      revision: (known?.revision ?? 0) + 1,
    };
    units.set(key, known);
  }
  const forming = known.forming ? [{ ...known.forming }] : [];
  if (moving) appendMinute(forming, moving, bucketOf);
  return { closed: known.closed, current: forming[0], revision: known.revision, fromMinutes: true };
}

/** Only the prices and the volume of a minute say something about the longer candle. */
function appendMinute(
  candles: Bar[],
  { time, o, h, l, c, v, hTime, lTime }: Bar,
  bucketOf: (time: number) => number,
): void {
  appendReplayBar(candles, { time, o, h, l, c, v, hTime, lTime }, bucketOf);
}

/**
 * The past bars and the averages of a unit that has no series of its own; `bar` is its window up to now. The history
 * is regrouped once a minute, or once a trading day for the units made of days.
 */
export function derivedSeries(
  state: MarketState | undefined,
  frame: Frame,
  bar: Bar | undefined,
  now: number,
): DerivedSeries | undefined {
  if (!state) return undefined;
  const source = state.series.get(frame.minutes ? '1m' : '1d');
  const history = source?.indicatorHistory ?? (frame.minutes ? source?.sessionMinutes : source?.closed) ?? [];
  const bucket = frame.minutes ? Math.floor(now / minuteLength) : globexBounds(now).start;
  const newest = history.at(-1);

  let known = state.derived.get(frame.key);
  if (known?.history !== history || known.bucket !== bucket || known.newest !== newest) {
    const sample = state.long && frame.minutes ? history.slice(-longReplayMinutes) : history;
    const closed = aggregatedIndicatorHistory(frame, { sessionMinutes: sample }, { closed: sample }, now);
    const revision = (known?.revision ?? 0) + 1;
    const alerts = known?.alerts ?? [];
    known = { history, newest, bucket, revision, closed, alerts, lastTradeTime: -Infinity };
    updateAverages(known);
  }
  // A record of its own for each call: who still holds the one before keeps the window that it was drawn from.
  const derived = { ...known, current: bar && windowBar(frame, bar, now) };
  state.derived.set(frame.key, derived);
  return derived;
}

function windowBar(frame: Frame, bar: Bar, now: number): Bar {
  if (frame.minutes) return { ...bar, endTime: now };
  const lastTime = bar.lastTime ?? bar.time;
  const slides = frame.days !== undefined || frame.period === 'trailing-month';
  return { ...bar, time: slides ? lastTime : bar.time, endTime: globexBounds(lastTime).end };
}
