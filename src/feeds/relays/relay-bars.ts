import { firstBarFrom, mergeBars } from '../../market-time/candles/bars';
import {
  aggregateExternalMinutes,
  externalMinuteHistory,
} from '../../market-time/candles/external-chart-history';
import {
  addSessionSummary,
  mergeSessionMinutes,
  summarizeSessions,
} from '../../market-time/candles/session-summaries';
import { minute } from '../../market-time/time/clock';
import type { EquitySpan } from '../../market-time/time/equity-bounds';
import { frames, historyLimit } from '../../market-time/time/frames';
import type { Bar, Frame } from '../../market-time/types';
import { guard } from '../../shell/guard';
import { recordClosedBar, updateClosedIndicators } from '../closed-indicators';
import { equityChartBounds, equityIntradayBounds, externalBounds } from '../shown-bounds';
import type { AlertSink, LiveMarketState, LiveSeries } from '../types';
import type { SeedDetails } from './feed-reply';
import { isIbkrEquity } from './ibkr-equities';

/** The most older bars that a unit keeps for the chart. */
const archiveLimit = 20_000;

const barFrames = frames.filter(({ minutes = 0 }) => minutes >= 1);
const minuteFrame = barFrames[0];

/** The span of a relay feed's bar that holds a time; a stock has none outside its session. */
function relayBounds(state: LiveMarketState, frame: Frame, time: number): EquitySpan | undefined {
  return isIbkrEquity(state.contract) ? equityChartBounds(state, frame, time) : externalBounds(frame, time);
}

/** Whether a stock trades at a time, in the hours that its chart follows; a future always does. */
export function isInSession(state: LiveMarketState, time: number): boolean {
  return !isIbkrEquity(state.contract) || equityIntradayBounds(state, minuteFrame, time) !== undefined;
}

function closeBar(
  alerts: AlertSink,
  state: LiveMarketState,
  frame: Frame,
  series: LiveSeries,
  bar: Bar,
  time: number,
): void {
  const { closed, chartArchive } = series;
  closed.push(bar);
  if (closed.length > historyLimit) {
    const oldest = closed.shift()!;
    if (chartArchive && state.feedProvider === 'ibkr') {
      // The archive may hold copies of the closed bars already.
      chartArchive.splice(firstBarFrom(chartArchive, oldest.time), Number.POSITIVE_INFINITY, oldest);
      if (chartArchive.length > archiveLimit) chartArchive.shift();
    }
  }
  if (frame === minuteFrame) {
    series.sessionMinutes = mergeSessionMinutes(series.sessionMinutes ?? [], [bar]);
    if (!isIbkrEquity(state.contract)) addSessionSummary((series.sessionSummaries ??= []), bar);
  }
  guard('closed relay bar', () => recordClosedBar(alerts, state, series, frame.label, time));
}

/**
 * Closes the bars that a trade leaves behind and opens those that it begins. The relays have no history refresh that
 * would do it. A bar that may lack trades is marked as partial.
 */
export function openRelayBars(
  alerts: AlertSink,
  state: LiveMarketState,
  { time, price }: { time: number; price: number },
  isContinuous: boolean,
): void {
  for (const frame of barFrames) {
    const series = state.series.get(frame.key);
    if (!series) continue;
    const { current } = series;
    if (current && !isContinuous && time >= current.time) current.partial = true;
    if (current && time < current.endTime!) continue;

    series.nextTrades = undefined;
    if (current) {
      series.current = undefined;
      series.revision++;
      closeBar(alerts, state, frame, series, current, time);
    }
    const span = relayBounds(state, frame, time);
    // The first trades of a stream may be older than the history that came with them.
    if (!span || span.start <= (series.closed.at(-1)?.time ?? Number.NEGATIVE_INFINITY)) continue;
    const { start, end } = span;
    const opened: Bar = { time: start, endTime: end, o: price, h: price, l: price, c: price, v: 0 };
    opened.hTime = opened.lTime = time;
    if (!isContinuous || current?.endTime !== start) opened.partial = true;
    series.current = opened;
    series.volumeCutoff = Math.min(series.volumeCutoff ?? time, time - 1);
    series.revision++;
  }
}

/** The minutes that a stock's chart may use: those of its session. */
function sessionMinutes(state: LiveMarketState, series: LiveSeries): Pick<LiveSeries, 'closed' | 'current'> {
  const inside = ({ time }: Bar) => isInSession(state, time);
  const { closed, sessionMinutes: minutes = closed, current } = series;
  return { closed: minutes.filter(inside), current: current && inside(current) ? current : undefined };
}

/** Rebuilds every unit of a minute and more from a relay's minutes. Gives the number of minutes taken over. */
export function seedRelayBars(
  alerts: AlertSink,
  state: LiveMarketState,
  rows: readonly Bar[],
  { historyCutoff, historyDelayed }: SeedDetails,
): number {
  const now = Date.now();
  const known = state.series.get(minuteFrame.key);
  const equity = isIbkrEquity(state.contract);
  const received = equity ? rows.filter(row => row && isInSession(state, row.time)) : rows;
  const source = equity && known ? sessionMinutes(state, known) : known;
  const minutes = externalMinuteHistory(received, source, { now, cutoff: historyCutoff });
  const { closed, latestAccepted: latest, accepted } = minutes;

  if (equity && latest && latest.time + minute >= (state.equityChartMinute?.time ?? 0))
    state.equityChartMinute = { price: latest.c, time: latest.time + minute, delayed: historyDelayed };

  for (const frame of barFrames) {
    const series = state.series.get(frame.key);
    if (!series) continue;
    const bounds = (unit: Frame, time: number) => relayBounds(state, unit, time);
    const built = aggregateExternalMinutes(minutes, frame, bounds, now);
    const isDaily = frame.key === '1d';
    const exact = isDaily ? state.brokerDailyHistory?.bars.filter(bar => !bar.continuous) : undefined;
    const bars = exact?.length ? mergeBars(built.closed, exact, Number.POSITIVE_INFINITY) : built.closed;
    series.closed = bars.slice(-historyLimit);
    series.chartArchive =
      state.feedProvider === 'ibkr' && bars.length > historyLimit ? bars.slice(0, -historyLimit) : undefined;
    series.current = built.current;
    series.nextTrades = undefined;
    const counted = isDaily && equity ? closed.findLast(bar => bounds(frame, bar.time)) : closed.at(-1);
    series.volumeCutoff = counted ? counted.time + minute - 1 : Number.NEGATIVE_INFINITY;
    series.lastTradeTime = Math.max(series.lastTradeTime, series.volumeCutoff);
    series.loadedAt = now;
    if (frame === minuteFrame) {
      series.sessionMinutes = closed;
      series.sessionSummaries = equity ? undefined : summarizeSessions(closed);
    }
    series.revision++;
    guard('relay indicators', () => updateClosedIndicators(alerts, state, series, frame.label, now));
  }

  const newest = minutes.current ?? closed.at(-1);
  if (newest) state.historyQuote = { price: newest.c, time: newest.time };
  if (accepted) state.historyLoaded = true;
  return accepted;
}
