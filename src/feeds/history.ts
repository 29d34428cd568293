import { mergeBars } from '../market-time/candles/bars';
import { normalizeLiveDays, seedLiveDay } from '../market-time/candles/live-daily';
import { candleBounds, calendarDay as day, minute } from '../market-time/time/clock';
import type { Bar, Frame } from '../market-time/types';
import { number } from '../shell/formats';
import { guard } from '../shell/guard';
import { isCancelled } from '../shell/net/failures';
import { after } from '../shell/worker-clock';
import { updateClosedIndicators } from './closed-indicators';
import { candlesAskedUntil } from './first-market';
import { mergeSecondBars, mergeTimeBars } from './history-merge';
import {
  errorStatus,
  firstFrame,
  type HistoryRequest,
  historyRequest,
  isFinal,
  refreshRequest,
  retrieveBars,
  timeFrames,
} from './history-request';
import { marketNow } from './market-clock';
import { addAlerts } from './market-helpers';
import { checkPerfectSmaAlert } from './price-alerts';
import type { TradeRoad } from './tick-road';
import type { AlertSink, FeedState, LiveMarketState, LiveSeries } from './types';

const refreshWait = 15_000;
/** How long after a full minute the service is asked for it. */
const minuteLead = 1000;
const limitedWait = 30_000;

/**
 * The refreshes come four times a minute, the first of them just after its start: so new candles open on time. One
 * that ends late is not followed at once by the next.
 */
function untilRefresh(now: number): number {
  const wait = refreshWait - ((now - minuteLead) % refreshWait);
  return wait < refreshWait / 3 ? wait + refreshWait : wait;
}

/** Older bars for the indicators, read once for each market. */
const deepHistories = [
  { key: '1m', limit: 20_000, days: 36 },
  { key: '1d', limit: 5000, days: 11_255 },
];

/** What the history needs. Optional entries are features that may not be built; they are read when called. */
export interface HistoryContext {
  state: FeedState;
  alerts: AlertSink;
  requestPanel(): void;
  /** Draws the panel at once. */
  drawPanel?(): void;
  /** Ends the session that VevozudU no longer accepts. */
  rejectSession(token: string): void;
  /** The unit shown on the chart: its bars come first. */
  chartFrame(): string;
  /** Bars that the chart shows. */
  chartBarCount(): number;
  /** Ends when the panel is built, or has taken too long: its code comes before the units that nobody sees yet. */
  untilBuilt?(): Promise<void> | undefined;
  /** A replay is reading its bars from the same service. */
  isLoadingReplay?(): boolean;
  observeStrategy?(time: number): void;
  /** Reads the past sessions when a view shows them. */
  loadSessionArchive?(): void;
  /** Reads what the chart asks for beyond the daily bars. */
  refreshChartHistory?(state: LiveMarketState): void;
}

/** Reads the bars of every unit again and again: this closes and opens those of a minute and more. */
export function createHistory(
  context: HistoryContext,
  { closeLiveDayAndUpdate }: Pick<TradeRoad, 'closeLiveDayAndUpdate'>,
) {
  const { alerts } = context;
  const isLive = (state: LiveMarketState) => context.state.market === state;

  /** Reads bars of the state's contract. A refused session is reported before the failure goes on. */
  async function retrieve(state: LiveMarketState, request: HistoryRequest): Promise<Bar[]> {
    const { token } = context.state;
    try {
      return await retrieveBars(state.contract!.id, request, token, state.abort.signal);
    } catch (error) {
      if (token && errorStatus(error) === 401 && isLive(state)) context.rejectSession(token);
      throw error;
    }
  }

  /** Reads the bars of a unit as of `end`, the forming one too; without it where the service gives none. */
  async function retrieveSeriesBars(
    state: LiveMarketState,
    request: HistoryRequest,
    end: number,
  ): Promise<Bar[]> {
    const read = async (wanted: HistoryRequest) =>
      (await retrieve(state, wanted)).filter(({ time }) => time <= end);
    try {
      const bars = await read({ ...request, includePartialBar: true });
      if (bars.length) return bars;
    } catch (error) {
      if (isFinal(error)) throw error;
    }
    const seen = (state.last ?? state.historyQuote)?.time ?? Infinity;
    const stop = Math.min(Date.parse(request.endTime), seen + minute);
    const days = request.unit === 4 ? Math.ceil(1.6 * context.chartBarCount()) + 7 : 8;
    const whole = await read({
      ...request,
      startTime: new Date(stop - days * day).toISOString(),
      endTime: new Date(stop).toISOString(),
      limit: Math.min(request.limit, 420),
      includePartialBar: false,
    });
    // A bar that ended while the service was asked again holds trades after `end`, which would count twice.
    const frame = timeFrames.find(({ unit, size }) => unit === request.unit && size === request.unitNumber)!;
    return whole.filter(bar => candleBounds(frame, bar).end <= end);
  }

  async function loadSecondBars(state: LiveMarketState, frame: Frame, series: LiveSeries): Promise<void> {
    const now = marketNow(state);
    const width = frame.size! * 1000;
    const bars = (await retrieve(state, refreshRequest(frame, series.answeredUntil, now)))
      .filter(({ time }) => time + width <= now)
      .map(bar => ({ ...bar, endTime: bar.time + width }));
    if (!isLive(state)) return;
    series.loadedAt = now;
    // A service that lags behind this clock has yet to tell what lies between its newest bar and now.
    series.answeredUntil = bars.at(-1)?.endTime ?? series.answeredUntil ?? now;
    if (mergeSecondBars(series, bars))
      guard('second indicators', () => updateClosedIndicators(alerts, state, series, frame.label, now));
  }

  async function loadTimeBars(state: LiveMarketState, frame: Frame, series: LiveSeries): Promise<void> {
    // Candles that were asked for ahead know the trades up to then.
    const end = candlesAskedUntil(state.contract!.id, frame) ?? marketNow(state);
    series.pendingVolume = { cutoff: end, trades: [] };
    if (frame.key === '1d') closeLiveDayAndUpdate(state, end);
    let bars = await retrieveSeriesBars(state, refreshRequest(frame, series.loadedAt, end), end);
    if (frame.key === '1d') bars = normalizeLiveDays(bars);
    if (!isLive(state) || !bars.length) return;

    const lastClosed = series.closed.at(-1)?.time;
    const news = mergeTimeBars(frame, series, bars, end);
    series.loadedAt = end;
    const newest = bars[bars.length - 1];
    // A day's close is told with its own time, not with that of the evening before.
    const seenAt = Math.min(end, candleBounds(frame, newest).end - 1);
    if (seenAt > (state.historyQuote?.time ?? -Infinity))
      state.historyQuote = { price: newest.c, time: seenAt };

    const { label } = frame;
    const { closed } = series;
    guard('history alerts', () => {
      // A first load tells the past, not news.
      if (lastClosed !== undefined)
        for (let i = closed.findLastIndex(({ time }) => time <= lastClosed) + 1; i < closed.length; i++)
          alerts.closedBar(state, label, closed, i, end);
      const events = news.events.map(({ name }) => name);
      addAlerts(series, events);
      const now = marketNow(state);
      for (const { name, price } of news.events) alerts.record(state, label, name, number(price), now);
    });
    guard('history indicators', () => {
      if (news.closed) updateClosedIndicators(alerts, state, series, label, end);
      checkPerfectSmaAlert(alerts, state, series, label, end);
    });
    const daily = state.series.get('1d');
    if (frame.key === '1m' && daily) {
      const now = marketNow(state);
      closeLiveDayAndUpdate(state, now);
      seedLiveDay(daily, series, now);
    }
  }

  /** Reads one unit; a failure is noted on its series. */
  async function loadSeries(state: LiveMarketState, frame: Frame): Promise<void> {
    const series = state.series.get(frame.key);
    if (!series || !state.contract || state.feedProvider !== 'zirivez') return;
    const bySecond = frame.unit === 1;
    try {
      await (bySecond ? loadSecondBars : loadTimeBars)(state, frame, series);
      series.error = series.errorStatus = undefined;
    } catch (error) {
      const status = errorStatus(error);
      if (isLive(state) && !isCancelled(error) && status !== 401) {
        series.error = !bySecond || !series.closed.length;
        series.errorStatus = status;
      }
    } finally {
      series.pendingVolume = undefined;
    }
    if (!isLive(state)) return;
    if (frame.key === '1d') guard('chart history', () => context.refreshChartHistory?.(state));
    context.requestPanel();
  }

  const isLimited = (state: LiveMarketState, group: readonly Frame[]) =>
    group.some(({ key }) => state.series.get(key)?.errorStatus === 429);

  /** Reads the chart's unit, then the others by threes. False when the service set a limit. */
  async function loadAll(state: LiveMarketState): Promise<boolean> {
    const first = firstFrame(context.chartFrame());
    const others = timeFrames.filter(frame => frame !== first);
    // The trades between the chart's bars and the start of the feed would be missing until the next refresh.
    const closeGap = async () => {
      const readAt = state.series.get(first.key)?.volumeCutoff ?? Infinity;
      const isMissing = readAt < (state.feedConnectedAt ?? -Infinity);
      if (isMissing && isLive(state) && !context.isLoadingReplay?.()) await loadSeries(state, first);
    };
    let group = [first];
    while (group.length && isLive(state) && !context.isLoadingReplay?.()) {
      await Promise.all(group.map(frame => loadSeries(state, frame)));
      if (isLimited(state, group)) return false;
      // The trader who has just opened the market waits for these candles and their price.
      if (!state.historyLoaded && group[0] === first && isLive(state)) {
        context.drawPanel?.();
        await context.untilBuilt?.();
        await closeGap();
      }
      group = others.splice(0, 3);
    }
    if (!group.length) await closeGap();
    return !isLimited(state, [first]);
  }

  /** Refreshes every unit, then again every 15 s, for as long as the state is the live one. */
  async function refreshHistory(state: LiveMarketState): Promise<void> {
    if (state.feedProvider !== 'zirivez') return;
    const schedule = (wait: number) => {
      state.historyTimer = after(wait, () => void refreshHistory(state));
    };
    if (context.isLoadingReplay?.()) return schedule(untilRefresh(marketNow(state)));

    state.refreshingAlertHistory = true;
    state.historyLimited = (await guard('history refresh', () => loadAll(state))) === false;
    if (!isLive(state)) return;
    state.historyLoaded = true;
    state.refreshingAlertHistory = false;
    const now = marketNow(state);
    guard('alert rules', () => alerts.observeRules(state, now));
    if (!context.state.replayMarket) guard('strategy', () => context.observeStrategy?.(now));

    const isSound = timeFrames.every(({ key }) => !state.series.get(key)?.error);
    if (!state.historyLimited && !context.isLoadingReplay?.() && isSound) {
      void loadIndicatorHistory(state);
      guard('session archive', () => context.loadSessionArchive?.());
    }
    context.requestPanel();
    schedule(state.historyLimited ? limitedWait : untilRefresh(now));
  }

  /** Reads the older bars that long indicators need, once for each market. */
  async function loadIndicatorHistory(state: LiveMarketState): Promise<void> {
    if (state.feedProvider !== 'zirivez' || state.indicatorHistoryLoading || state.indicatorHistoryAttempted)
      return;
    state.indicatorHistoryLoading = state.indicatorHistoryAttempted = true;
    for (const { key, limit, days } of deepHistories) {
      const frame = timeFrames.find(unit => unit.key === key)!;
      const series = state.series.get(key);
      const first = series?.closed[0];
      if (!series || !first) continue;
      const end = first.time - 1;
      try {
        const bars = await retrieve(state, historyRequest(frame, end - days * day, end, limit));
        if (!isLive(state)) break;
        const older = key === '1d' ? normalizeLiveDays(bars) : bars;
        series.indicatorHistoryLimit = limit;
        series.indicatorHistory = mergeBars(older, series.sessionMinutes ?? series.closed, limit);
        series.revision++;
        context.requestPanel();
      } catch (error) {
        if (!isLive(state) || errorStatus(error) === 429) break;
      }
    }
    state.indicatorHistoryLoading = false;
  }

  return { refreshHistory, loadSeries, retrieveSeriesBars, loadIndicatorHistory };
}
