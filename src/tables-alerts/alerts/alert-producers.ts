import type { LiveSeries, MarketState } from '../../feeds/types';
import { candleRatios } from '../../market-time/indicators/candle-metrics';
import { bollingerReentry, formingRsi } from '../../market-time/indicators/oscillators';
import { fibonacciCrossings } from '../../market-time/levels/fibonacci';
import { indicatorAlerts } from '../../market-time/levels/price-events';
import { confirmedPatterns } from '../../market-time/structure/patterns';
import { candleBounds } from '../../market-time/time/clock';
import { frames } from '../../market-time/time/frames';
import type { Bar } from '../../market-time/types';
import { fibLabel, number, ratio } from '../../shell/formats';
import { publishedNewsType } from './alert-journal';
import type { AlertLog } from './alert-log';
import { type NewsReading, recentImportantNews } from './important-news';

/** A headline stays important for half as long, so it is logged once. */
const newsMemory = 30 * 60_000;

/** A unit or session whose forming bar is watched. */
export type WatchedSeries = Pick<LiveSeries, 'closed' | 'current' | 'revision' | 'logSignals'> & {
  /** False for a session that is over. */
  inProgress?: boolean;
};

/** The alerts that come from bars, Fibonacci levels and the news, written into the alert log. */
export function createAlertProducers({
  recordAlert,
  flushAlertLog,
}: Pick<AlertLog, 'recordAlert' | 'flushAlertLog'>) {
  /** Time of each headline already logged, by its key. */
  const loggedMarketNews = new Map<string, number>();
  /** The last reading of each live unit: a market that is loaded again goes on from it. */
  const liveSignals = new Map<string, NonNullable<LiveSeries['logSignals']>>();

  /** When a market was first looked at, by its contract. */
  const firstLooks = new Map<string | undefined, number>();

  /** Records the figures that the bar at `index` completes and its return into the Bollinger bands. */
  function logClosedBarSignals(
    state: MarketState,
    scope: string,
    bars: Bar[],
    index: number,
    time: number,
  ): void {
    const close = `Clôture ${number(bars[index]?.c)}`;
    for (const { name, neckline } of confirmedPatterns(bars, index))
      recordAlert(state, scope, name, `${close} · Ligne de cou ${number(neckline)}`, time);
    const reentry = bollingerReentry(bars, index);
    if (reentry) recordAlert(state, scope, reentry.name, `${close} · Bande ${number(reentry.level)}`, time);
  }

  /** Records the Fibonacci levels between the last trade and this one; no bar may hold this trade yet. */
  function trackFibonacciCrossings(state: MarketState, price: number, time: number): void {
    const previous = state.fibTrade;
    if (previous && time < previous.time) return;
    state.fibTrade = { price, time };
    if (!previous || price === previous.price) return;
    for (const frame of frames) {
      const bar = state.series.get(frame.key)?.current;
      if (!bar) continue;
      const crossings = fibonacciCrossings(bar, previous.price, price);
      if (!crossings.length) continue;
      const { start, end } = candleBounds(frame, bar);
      if (previous.time < start || (frame.minutes && time >= end)) continue;
      for (const { ratio: share, type, level, direction } of crossings) {
        const name = `Fibonacci ${fibLabel(share * 100)} % ${direction}`;
        recordAlert(state, frame.label, name, `${number(price)} · Niveau ${number(level)}`, time, type);
      }
    }
  }

  /** Records what has become unusual about the forming bar since it was last looked at. */
  function logIndicatorAlerts(
    state: MarketState,
    series: WatchedSeries,
    scope: string,
    threshold: number,
    now: number,
  ): void {
    const { closed, current } = series;
    if (!current || !closed.length || series.inProgress === false) return;
    const { rangeRatio, volumeRatio } = candleRatios(closed, current, true);
    const metrics = { rangeRatio, volumeRatio, rsi: formingRsi(closed, current.c) };
    const signals = indicatorAlerts(metrics, threshold);
    const { logSignals } = series;
    const isKnown =
      logSignals?.time === current.time &&
      logSignals.rsi === signals.rsi &&
      logSignals.volume === signals.volume &&
      logSignals.volatility === signals.volatility;
    // So it is for nearly every trade.
    if (isKnown) return;
    const key = state.replayTime === undefined && `${state.contract?.name} ${scope}`;
    const known = logSignals ?? (key ? liveSignals.get(key) : undefined);
    const previous = known?.time === current.time ? known : undefined;
    series.logSignals = { ...signals, time: current.time };
    if (key) liveSignals.set(key, series.logSignals);
    const name = state.contract?.name;
    if (!firstLooks.has(name)) firstLooks.set(name, now);
    // How a bar stands when the page opens is no news: each reload would tell it again.
    if (key && !known && current.time <= firstLooks.get(name)!) return;
    if (signals.rsi && signals.rsi !== previous?.rsi)
      recordAlert(state, scope, `RSI · ${signals.rsi}`, number(metrics.rsi), now);
    if (signals.volume && !previous?.volume)
      recordAlert(state, scope, 'Volume anormal', ratio(metrics.volumeRatio), now);
    if (signals.volatility && !previous?.volatility)
      recordAlert(state, scope, 'Volatilité anormale', ratio(metrics.rangeRatio), now);
  }

  /** Records the important headlines of a reading of the news feed, each once. */
  function recordPublishedNews(state: MarketState, news: NewsReading, now: number): void {
    for (const [key, time] of loggedMarketNews) if (now - time > newsMemory) loggedMarketNews.delete(key);
    let found = false;
    for (const row of recentImportantNews(news, now).sort((a, b) => a.time - b.time)) {
      if (loggedMarketNews.has(row.key)) continue;
      const { key, name, value, time, direction, link } = row;
      if (!recordAlert(state, 'Nouvelles', name, value, time, publishedNewsType, { direction, link })) return;
      loggedMarketNews.set(key, time);
      found = true;
    }
    if (found) flushAlertLog();
  }

  return { logClosedBarSignals, trackFibonacciCrossings, logIndicatorAlerts, recordPublishedNews };
}
