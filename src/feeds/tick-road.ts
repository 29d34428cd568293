import { addTick, applyTradeToBar, recordPriceMode, trackExtremes } from '../market-time/candles/bars';
import { closeLiveDay, seedLiveDay } from '../market-time/candles/live-daily';
import { recordSecondTrade } from '../market-time/candles/second-candles';
import { alertEvents } from '../market-time/levels/price-events';
import { candleBounds } from '../market-time/time/clock';
import { ibkrEquityBounds } from '../market-time/time/equity-bounds';
import { frames, historyLimit, secondFrames } from '../market-time/time/frames';
import type { Bar, Frame } from '../market-time/types';
import { guard } from '../shell/guard';
import { silentAlerts } from './alert-sink';
import { recordClosedBar } from './closed-indicators';
import { noteTradeDate } from './market-clock';
import { completeLiveSecond, recordTradeAlerts } from './market-helpers';
import type { VolumeCapture } from './order-flow/volume-capture';
import {
  checkAverageCrossings,
  checkPerfectSmaAlert,
  checkTargetAlerts,
  type TargetPlanAlerts,
  trackAggregateDayAlerts,
  trackRollingAlerts,
} from './price-alerts';
import type {
  AlertSink,
  FeedState,
  LiveMarketState,
  LiveSeries,
  MarketState,
  QueuedTrade,
  TradeBuffer,
  TradePrint,
} from './types';

/** How far a price may be dated ahead of this computer's clock and still count as just traded. */
const clockLead = 5000;
const queueLimit = 20_000;
const queueCut = 1000;

const tickFrame = frames[0];
const dayFrame = frames[frames.length - 1];
const barFrames = frames.filter(frame => frame !== tickFrame && !secondFrames.includes(frame));

/** A stock has no futures day: levels, guards and rules made for futures leave it alone. */
const isStock = ({ contract }: MarketState) => contract?.secType === 'STK';

/** What the trade road needs. Optional entries are features that may not be built; they are read at each trade. */
export interface TradeRoadContext {
  alerts: AlertSink;
  readonly targets?: TargetPlanAlerts;
  state: FeedState;
  requestPanel(): void;
  requestChart(): void;
  /** Take-profit and stop-loss levels that this system guards itself. */
  observeLocalLevels(price: number, time: number): void;
  /** The range seen by the probability-of-touch panel. */
  observeTouchRange?(price: number): void;
  /** Asks every watched account whether one of its limits demands an exit. */
  checkLimits(): void;
  observeStrategy?(time: number): void;
  createTradeBuffer?(): TradeBuffer;
  /** Adds a trade to the volume by price and side of its 100-tick bar. */
  addFootprint?(bar: Bar, trade: TradePrint, tickSize: number): void;
}

/**
 * The road of every live price: through the tape, the volume profile, the alerts and the bars, in a fixed order. It
 * runs whole for each trade, so it touches the forming bars only and leaves all drawing to the passes. No failing
 * step keeps a trade from the bars.
 */
export function createTradeRoad(context: TradeRoadContext, volume: VolumeCapture) {
  let { alerts } = context;
  /** How far trades are usually dated ahead of this computer's clock. */
  let lead = 0;

  /**
   * When a trade happened. A date that is yet to come counts as of now: every bar and alert would otherwise wait until
   * the clock has caught up with it. A clock that is slow sees all trades ahead, and soon takes them as they are.
   */
  function tradeTime(dated: number): number {
    const now = Date.now();
    const most = Math.max(0, lead) + clockLead;
    lead = Math.min(dated - now, most);
    return dated - now > most ? now : dated;
  }

  /**
   * Takes a new price. Without a `time` the price is undated: it counts as of now and gives way to any dated one.
   * `execution` tells a trade, or a quote with a time of its own.
   */
  function updateLast(state: MarketState, price: number, time?: number, execution = false): void {
    const live = state.replayTime === undefined;
    const now = live ? Date.now() : Infinity;
    // A stamp ahead of the clock would otherwise hold the price until the clock catches up.
    const seenAt = Math.min(time ?? Date.now(), now);
    const mark = { price, time: seenAt };
    // Under a slow clock every price is dated ahead, and none may keep the mark at an old one.
    const latest = now + Math.max(0, lead) + clockLead;
    if (live && execution && price > 0 && time !== undefined && time <= latest)
      if (!state.executionMark || seenAt >= state.executionMark.time) state.executionMark = mark;

    const previous = state.last;
    if (previous && !previous.undated && seenAt < previous.time) {
      context.requestPanel();
      return;
    }
    state.last = time === undefined ? { ...mark, undated: true } : mark;

    if (live && !context.state.replayMarket && !isStock(state)) {
      guard('touch range', () => context.observeTouchRange?.(price));
      guard('limits', () => context.checkLimits());
    }
    if (live && previous && context.targets)
      guard('target alerts', () =>
        checkTargetAlerts(alerts, context.targets!, state, previous.price, price, seenAt),
      );
    if (price !== previous?.price) {
      if (previous)
        guard('average crossings', () => checkAverageCrossings(alerts, state, previous.price, price, seenAt));
      guard('perfect averages', () => {
        for (const { key, label } of frames) {
          const series = state.series.get(key);
          if (series?.smas) checkPerfectSmaAlert(alerts, state, series, label, seenAt);
        }
      });
    }
    context.requestPanel();
  }

  /** Closes the live daily bar once its trading day has ended. */
  function closeLiveDayAndUpdate(state: MarketState, time: number): void {
    const series = state.series.get(dayFrame.key);
    if (!series || !closeLiveDay(series, time)) return;
    guard('closed day', () => recordClosedBar(alerts, state, series, dayFrame.label, time));
    context.requestPanel();
  }

  function recordEvents(
    state: LiveMarketState,
    series: LiveSeries,
    scope: string,
    bar: Bar,
    trade: QueuedTrade,
  ): void {
    const events = alertEvents(bar, bar.c, trade.price);
    if (events.length)
      guard('trade alerts', () =>
        recordTradeAlerts(alerts, state, series, scope, events, trade.price, trade.time),
      );
  }

  function addToTickBar(state: LiveMarketState, print: TradePrint, trade: QueuedTrade): void {
    const series = state.series.get(tickFrame.key);
    if (!series) return;
    const { label } = tickFrame;
    if (series.current) recordEvents(state, series, label, series.current, trade);
    const full = addTick(series, trade);
    const bar = series.current!;
    const { addFootprint } = context;
    if (addFootprint && state.contract)
      guard('footprint', () => addFootprint(bar, print, state.contract!.tickSize));
    if (!full) return;

    bar.priceCounts = undefined;
    guard('indicator alerts', () => alerts.indicators(state, series, label, trade.time));
    series.closed.push(bar);
    if (series.closed.length > historyLimit) series.closed.shift();
    series.current = undefined;
    series.revision++;
    guard('closed tick bar', () => {
      recordClosedBar(alerts, state, series, label, trade.time);
      checkPerfectSmaAlert(alerts, state, series, label, trade.time);
    });
  }

  function addToSecondBar(state: LiveMarketState, frame: Frame, trade: QueuedTrade): void {
    const series = state.series.get(frame.key);
    if (!series) return;
    const { time, price } = trade;
    guard('closed second bar', () => completeLiveSecond(alerts, state, frame, series, time));
    const bar = series.current;
    if (bar && time >= bar.time && time < bar.endTime! && time >= bar.lastTrade!)
      recordEvents(state, series, frame.label, bar, trade);
    recordSecondTrade(series, frame.size!, time, price, trade.volume);
    if (series.current) guard('indicator alerts', () => alerts.indicators(state, series, frame.label, time));
  }

  /** Bars of a minute and more are closed and opened by the history refresh: what comes too early waits for it. */
  function addToBar(state: LiveMarketState, frame: Frame, trade: QueuedTrade): void {
    const series = state.series.get(frame.key);
    if (!series) return;
    const { time, price } = trade;
    const { pendingVolume, current: bar } = series;
    if (pendingVolume && time > pendingVolume.cutoff) pendingVolume.trades.push(trade);
    if (!bar || time >= candleBounds(frame, bar).end) {
      const queue = (series.nextTrades ??= []);
      queue.push(trade);
      if (queue.length > queueLimit) queue.splice(0, queueCut);
      return;
    }
    if (time < bar.time) return;
    recordPriceMode(bar, price);
    const counted = time > (series.volumeCutoff ?? -Infinity) ? trade.volume : 0;
    if (time < series.lastTradeTime) {
      bar.v = (bar.v ?? 0) + counted;
      trackExtremes(bar, price, time);
      return;
    }
    recordEvents(state, series, frame.label, bar, trade);
    applyTradeToBar(bar, price, counted, time);
    series.lastTradeTime = time;
  }

  /** What a trade does to the session volume, the live day and the windows around it. */
  function trackFuturesDay(state: LiveMarketState, price: number, time: number): void {
    volume.scheduleVolumeSave(state);
    void volume.backfillDomVolume(state);

    const daily = state.series.get(dayFrame.key);
    const minutes = state.series.get('1m');
    guard('live day', () => {
      closeLiveDayAndUpdate(state, time);
      // Without its minutes the day would begin at this price, and every move would pass for a new extreme.
      if (daily && minutes?.closed.length) seedLiveDay(daily, minutes, time, price);
    });
    // These compare the trade with the bars as they stood before it.
    guard('fibonacci alerts', () => alerts.fibonacci(state, price, time));
    guard('day window alerts', () => trackAggregateDayAlerts(alerts, state, price, time));
    guard('rolling window alerts', () => trackRollingAlerts(alerts, state, price, time));
  }

  /** Runs one live trade down the whole road. */
  function trackTrade(state: LiveMarketState, print: TradePrint): void {
    const dated = Date.parse(print.timestamp);
    const { price, volume: size } = print;
    if (!Number.isFinite(dated) || !Number.isFinite(price) || !Number.isFinite(size)) return;
    const time = tradeTime(dated);
    noteTradeDate(state, dated);
    const trade: QueuedTrade = { time, price, volume: size };

    const stock = isStock(state);
    state.timeSales.add(time, print);
    if (!stock && !context.state.replayMarket)
      guard('local levels', () => context.observeLocalLevels(price, time));
    guard('session volume', () => state.sessionVolume?.add(price, size, time));
    if (size > 0)
      guard('volume statistics', () => {
        state.volumeTrades ??= context.createTradeBuffer?.();
        state.volumeTrades?.add(time, price, size, print.type);
      });
    guard('last price', () => updateLast(state, price, time, true));
    if (!stock) trackFuturesDay(state, price, time);

    guard('100-tick bar', () => addToTickBar(state, print, trade));
    for (const frame of secondFrames) guard('second bar', () => addToSecondBar(state, frame, trade));
    for (const frame of barFrames) {
      // The day of a stock is its regular session.
      if (stock && frame === dayFrame && !ibkrEquityBounds(dayFrame, time, state.regularHours)) continue;
      guard('time bar', () => addToBar(state, frame, trade));
    }

    if (!stock && state.historyLoaded && !state.refreshingAlertHistory) {
      guard('alert rules', () => alerts.observeRules(state, time));
      if (!context.state.replayMarket) guard('strategy', () => context.observeStrategy?.(time));
    }
    context.requestChart();
  }

  /** Takes a trade from before the feed was there: the bars hold it, but it is no news. */
  function trackPastTrade(state: LiveMarketState, print: TradePrint): void {
    alerts = silentAlerts;
    trackTrade(state, print);
    alerts = context.alerts;
  }

  return { updateLast, trackTrade, trackPastTrade, closeLiveDayAndUpdate };
}

export type TradeRoad = ReturnType<typeof createTradeRoad>;
