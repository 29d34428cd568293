/*
 * Fills the cards that have no usable native series, futures from one route and stocks from
 * another, and words the relay's state for them. pollCompatibleIb asks both routes at once and
 * hands the answers to takeFuture and takeStock, which write series.compatible next to the native
 * entry. Bars that a reply lacks leave the earlier ones in place. The time of the next round and
 * whether a route was connected stay in state.relay, where reportCompatibility reads the latter.
 */
import { aggregateComparisonMinutes } from '../../../market-time/candles/relay-minutes';
import { calendarDate } from '../../../market-time/time/wall-time';
import type { Bar } from '../../../market-time/types';
import { equityBars, safeBars, sessionDate, unitOf } from '../bars';
import { archiveEntry, usableNativeIb } from '../entries';
import { hasBars } from '../join';
import { miniSources } from '../labels';
import {
  inReplay,
  type MiniFeedState,
  type MiniRun,
  type MiniSeries,
  regularStock,
  reportIB,
} from '../state';
import { dailyMinutes, isFuture, supportsAlternateFeed } from '../symbols';
import { relayText } from '../texts';
import type { MiniChartQuote } from '../types';
import { requestRelay } from './request';

interface CorrelationReply {
  provider: string;
  connected: boolean;
  rows: ({ symbol: string; contractName?: string; bars?: Bar[]; error?: string } | null)[];
}

interface StockSnapshot {
  price: number;
  time: number;
  tradeTime?: number;
  dailyBars?: ((Omit<Bar, 'time'> & { date: string }) | null)[];
}

interface QuoteReply {
  connected: boolean;
  quotes: Record<string, StockSnapshot | undefined>;
  minuteHistory: Record<string, Bar[]>;
  historyErrors: Record<string, string>;
  errors: Record<string, string>;
}

const interval = 5000;

function takeFuture(series: MiniSeries, { provider, rows }: Partial<CorrelationReply>, now: number): void {
  const { symbol, minutes } = series;
  const row =
    provider === 'IBKR' && Array.isArray(rows) ? rows.find(one => one?.symbol === symbol) : undefined;
  series.compatibilityError = relayText(row?.error);
  // Without a row or bars the earlier ones stay; only the error text has been renewed by now.
  if (!Array.isArray(row?.bars)) return;
  const bars = aggregateComparisonMinutes(row.bars, unitOf(minutes), now).slice(-100);
  const contract = relayText(row.contractName, 30) || symbol;
  if (bars.length) series.compatible = { symbol, minutes, contract, source: miniSources.ibkrHistory, bars };
}

function quoteOf(snapshot: StockSnapshot | undefined, now: number): MiniChartQuote | undefined {
  if (!snapshot) return undefined;
  const { price, time, tradeTime } = snapshot;
  // A time may run up to a second ahead of this clock: with now at 10,000, a time of 11,000 passes
  // and 11,001 drops the quote.
  if (![price, time].every(value => Number.isFinite(value) && value > 0) || time > now + 1000)
    return undefined;
  return { price, source: miniSources.ibkr, receivedAt: time, observedAt: tradeTime ? time : undefined };
}

function daysOf(snapshot: StockSnapshot | undefined): Bar[] {
  const listed = Array.isArray(snapshot?.dailyBars) ? snapshot.dailyBars : [];
  const days = listed.flatMap(day => {
    if (!day) return [];
    const { date, o, h, l, c, v } = day;
    return { time: sessionDate(calendarDate(String(date)) ?? Number.NaN), o, h, l, c, v };
  });
  return safeBars(days);
}

function takeStock(state: MiniFeedState, series: MiniSeries, reply: Partial<QuoteReply>, now: number): void {
  const { symbol, minutes, compatible: stored } = series;
  series.compatibilityError = relayText(reply.historyErrors?.[symbol] || reply.errors?.[symbol]);
  const snapshot = reply.quotes?.[symbol];
  const quote = quoteOf(snapshot, now);
  const isDaily = minutes === dailyMinutes;
  const rules = { regularOnly: regularStock(state, series) };
  const bars = isDaily ? [] : equityBars(reply.minuteHistory?.[symbol], minutes, now, rules);
  const days = bars.length ? [] : daysOf(snapshot);
  const about = { symbol, contract: symbol, quote };
  // Minute bars win. Daily bars stand in only on a daily card or where nothing of the card's unit
  // is stored: a 5-minute card that holds 5-minute bars keeps them and takes just the new quote,
  // while one that holds daily bars gets the new days.
  if (bars.length) series.compatible = { ...about, minutes, source: miniSources.ibkrHistory, bars };
  else if (days.length && (isDaily || stored?.minutes !== minutes))
    series.compatible = { ...about, minutes: dailyMinutes, source: miniSources.ibkrDaily, bars: days };
  else if (stored && quote) series.compatible = { ...stored, quote };
}

/** Reads what the groups lack from two routes that older relays have, too. They know only the present. */
export async function pollCompatibleIb(run: MiniRun): Promise<void> {
  const { state, loop } = run;
  if (inReplay(state) || Date.now() < state.relay.compatibilityAt) return;
  const missing = [...state.series.values()].filter(
    series => supportsAlternateFeed(series.symbol) && !usableNativeIb(state, series),
  );
  if (!missing.length) return;
  // Moved on before the first wait, since takeGroup calls this without waiting for it and may do
  // so every 50 ms.
  state.relay.compatibilityAt = Date.now() + interval;

  async function read<Reply extends object>(path: string, query?: Record<string, string>) {
    // A failed route gives undefined instead of rejecting, so that the other one's answer is still
    // used. An abort is swallowed here too, hence the test once both are in.
    const reply = await requestRelay<Reply>(run, path, query, 8000).catch(() => undefined);
    return reply?.ok ? reply.payload : undefined;
  }
  const futures = missing.filter(({ symbol }) => isFuture(symbol));
  const stocks = missing.filter(({ symbol }) => !isFuture(symbol));
  const minuteSymbols = stocks.map(({ symbol }) => symbol).join(',');
  const [markets, quotes] = await Promise.all([
    futures.length ? read<CorrelationReply>('/ibkr-correlations') : undefined,
    stocks.length ? read<QuoteReply>('/nasdaq100-quotes', { minuteSymbols }) : undefined,
  ]);
  if (loop.signal.aborted) return;

  const now = Date.now();
  state.relay.compatibilityConnected =
    (markets?.provider === 'IBKR' && markets.connected === true) || quotes?.connected === true;
  // A route that isn't connected changes no card, so bars and errors from an earlier round stay.
  if (markets?.connected === true) for (const series of futures) takeFuture(series, markets, now);
  if (quotes?.connected === true) for (const series of stocks) takeStock(state, series, quotes, now);
  if (markets?.connected || quotes?.connected) run.notify();
}

/** Tells how many cards an older relay still fills. */
export function reportCompatibility(run: MiniRun): void {
  const { state } = run;
  const all = [...state.series.values()];
  const isLive = !inReplay(state);
  const hasLocal = ({ compatible }: MiniSeries) => isLive && hasBars(compatible);
  // Bars from these routes count only in the card's own unit. With ten cards and just one filled,
  // a 5-minute card with daily bars, ready is 0, yet isAvailable is true and the text reads 0/10.
  const ready = all.filter(
    series =>
      usableNativeIb(state, series) ||
      hasBars(archiveEntry(state, series)) ||
      (hasLocal(series) && series.compatible?.minutes === series.minutes),
  ).length;
  const isAvailable = ready > 0 || all.some(hasLocal);
  const problem = isAvailable
    ? `Historique IBKR · ${ready}/${all.length} graphiques à l’unité choisie.`
    : state.relay.upgradeProblem || 'Le relais IBKR actif doit être mis à jour pour ces mini-graphiques.';
  // Live, a connected route is enough to report a link before any bars have come; in a replay that
  // flag could be left from earlier and doesn't count.
  reportIB(run, isAvailable || (isLive && state.relay.compatibilityConnected), problem);
}
