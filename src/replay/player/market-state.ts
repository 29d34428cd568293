/*
 * Builds the market that a replay starts from out of its loaded contexts: candle series, last
 * price, and empty records for alerts and signals. The indicators are warmed last, because they
 * are given the finished market with its series. From a restored run this code takes over the
 * three stats fields and nothing else.
 */
import { createBarSeries } from '../../feeds/market-state';
import type { LiveSeries } from '../../feeds/types';
import { createSessionVolume } from '../../market-time/levels/session-volume';
import { aggregateDayFrames } from '../../market-time/time/frames';
import type { PriceMark } from '../../market-time/types';
import { createReplayAlertLog } from '../../tables-alerts/alerts/alert-journal';
import { replayFrames } from '../data/frames';
import type { ReplayData } from '../data/types';
import type { ReplayMarket, SavedReplay } from '../types';
import { createReplaySeries, warmReplayIndicators } from './candles';

function priceAtStart({ contexts }: ReplayData): PriceMark | undefined {
  const minutes = contexts.get('1m');
  // The last closed second comes first, then the running minute, then the last closed minute.
  // Seconds without history fall through to the minutes, and with no candle at all the market
  // starts without a last price.
  const candle = contexts.get('1s')?.history.at(-1) ?? minutes?.current ?? minutes?.history.at(-1);
  return candle && { price: candle.c, time: candle.time };
}

/** The market of a replay at its start; a `restored` run keeps its name. */
export function createReplayMarket(data: ReplayData, restored?: SavedReplay): ReplayMarket {
  const { contract, start, local, long, regularHours } = data;
  const series = new Map<string, LiveSeries>();
  for (const frame of replayFrames) {
    const { history, current } = data.contexts.get(frame.key)!;
    // The copy gives the series its own array, so that adding closed candles to it leaves the
    // context's history unchanged for another start from the same data.
    series.set(frame.key, createReplaySeries(data, frame, [...history], current));
  }
  series.set('tick', Object.assign(createBarSeries(), { status: 'Indisponible en Replay' }));
  // The abort controller belongs to this one state, so ending its loads of older days does not
  // touch those of a state that replaces it.
  const market: ReplayMarket = {
    ...createReplayAlertLog(),
    contract,
    local,
    long,
    regularHours,
    replayData: data,
    relayed: data.provider !== undefined,
    grids: data.contexts,
    historyAbort: new AbortController(),
    series,
    replayTime: start,
    revealed: 0,
    feedReady: true,
    last: priceAtStart(data),
    sessionVolume: createSessionVolume(contract.tickSize),
    statsId: restored?.statsId ?? crypto.randomUUID(),
    statsCreated: restored?.statsCreated ?? Date.now(),
    statsStart: restored?.statsStart ?? start,
    sessionIndicators: [],
    technicalSignals: new Map(),
    derived: new Map(),
    aggregateDayAlerts: new Map(aggregateDayFrames.map(({ key }) => [key, { alerts: [] }])),
  };
  warmReplayIndicators(market);
  return market;
}
