/*
 * Works out from the shared state what a card shows and what still keeps the cards incomplete. For
 * the candles, a full live entry of Elite wins; otherwise those of IBKR and the providers are
 * weighed or joined. readSeries then adds a price, a note on the history and an error where they
 * apply, while readStatus looks at the coverage of the series together. Nothing is requested here,
 * and the caller passes the time against which ages and waits are measured.
 */
import { duringStockCashSession } from './bars';
import {
  brokerEntry,
  closedReplayEntry,
  eliteBackup,
  hasRequestedIbBars,
  needsEliteBackup,
  usableIB,
} from './entries';
import { chooseCandles, hasBars } from './join';
import { miniSources } from './labels';
import { inReplay, type MiniFeedState, type MiniSeries, regularStock, targetOf } from './state';
import { dailyMinutes, isFuture, supportsAlternateFeed } from './symbols';
import { finvizTexts, stockMessage } from './texts';
import type { MiniChartEntry, MiniChartFeedStatus, MiniChartQuote, MiniChartReading } from './types';

const eliteQuoteAge = 30_000;
/** A provider's price that nothing has renewed for so long no longer stands in front of newer candles. */
const quoteAge = 75_000;

function providerQuote(
  state: MiniFeedState,
  series: MiniSeries,
  local: MiniChartEntry | undefined,
  now: number,
) {
  const { quote, symbol, minutes } = series;
  // Nothing renews this price once IBKR is back.
  const isCovered = isFuture(symbol) ? usableIB(state, series) : hasRequestedIbBars(local, minutes);
  if (!quote || isCovered) return undefined;
  const isOutrun = quote.source === miniSources.elite || hasRequestedIbBars(local, minutes);
  const life = quote.source === miniSources.elite ? eliteQuoteAge : quoteAge;
  // An Elite price of 31 seconds is dropped in any case. Another price of 80 seconds goes only if
  // IBKR has current candles of the asked unit; since those already cover a stock above, this
  // concerns futures whose candles don't fill the card yet.
  return isOutrun && now - quote.receivedAt > life ? undefined : quote;
}

function shownQuote(
  state: MiniFeedState,
  series: MiniSeries,
  { local, verified }: { local?: MiniChartEntry; verified?: MiniChartEntry },
  now: number,
): MiniChartQuote | undefined {
  if (inReplay(state)) return undefined;
  // A price kept from a broken connection is passed over, which lets a provider's take its place.
  const own = local?.stale ? undefined : local?.quote;
  // Beside a full live chart of Elite no provider price is added; needsQuote doesn't ask for one
  // then either.
  const quote = own ?? (verified ? undefined : providerQuote(state, series, local, now));
  if (!quote || !regularStock(state, series)) return quote;
  // The time of the price decides, not the present: an IBKR price observed at 15:59 in New York
  // can stay after the close.
  return duringStockCashSession(quote.observedAt ?? quote.receivedAt) ? quote : undefined;
}

/**
 * The first matching reason wins: a running read hides the last error, and that error hides a
 * missing right or quota.
 */
function historyStatusOf(state: MiniFeedState, series: MiniSeries, now: number): string | undefined {
  const reading = state.loop?.readingCandles.get(series.symbol);
  if (reading) return `Recherche de bougies · ${reading}.`;
  if (series.candleError) return series.candleError;
  if (!state.permitted && !state.access) return finvizTexts.permission;
  if (now < state.candleQuotaUntil) return finvizTexts.quota;
  return series.due === undefined ? 'Historique complémentaire en attente.' : undefined;
}

/** What the card of a symbol shows now. */
export function readSeries(
  state: MiniFeedState,
  series: MiniSeries,
  now: number,
): MiniChartReading | undefined {
  const { symbol, minutes: width, ib: native, archive } = series;
  const count = targetOf(state, series);
  const local = brokerEntry(state, series);
  const backup = closedReplayEntry(state, series.alternate);
  const verified = eliteBackup(state, series, now);
  const result = verified ?? chooseCandles(local, backup, { width, count, memo: series.joins.mixed });
  const quote = shownQuote(state, series, { local, verified }, now);

  const isFull = result !== undefined && result.bars.length >= count;
  const isComplete = isFull && result.minutes === width;
  // With nothing to add, the entry itself is returned rather than a copy.
  if (isComplete && !quote && !result.quote && !result.error) return result;

  const isStock = !isFuture(symbol);
  // Enough candles in days also settle a card of minutes, so it gets no note about missing
  // history.
  const isSettled = isComplete || (isFull && result.minutes === dailyMinutes);
  const historyStatus = isStock && !isSettled ? historyStatusOf(state, series, now) : undefined;
  const error = stockMessage(symbol, native?.error || archive?.error || series.compatibilityError || '');
  if (hasBars(result)) {
    const isUnexplained = !hasBars(backup) && !historyStatus;
    // quote replaces that of the result even when undefined, so a price that shownQuote rejected
    // doesn't come back. The IBKR error appears only where neither backup candles nor a note on
    // the history explain the state.
    return { ...result, quote, historyStatus, error: result.error || (isUnexplained && error) || undefined };
  }

  // Where historyStatus is set it already tells of the running read or of candleError, which would
  // otherwise appear twice.
  const problem = [error, !historyStatus && series.candleError].filter(Boolean).join(' · ');
  const delayCode = native?.delayCode;
  if (problem || quote || historyStatus || delayCode)
    return { quote, error: problem, historyStatus, delayCode };
  const isLoading = isStock && (native || archive || state.loop?.compatibility);
  return isLoading ? { error: `Historique IBKR de ${symbol} en cours de chargement.` } : undefined;
}

/** What keeps the cards from being complete now. */
export function readStatus(state: MiniFeedState, now: number): MiniChartFeedStatus {
  const { relay, permitted, access, ibProblem } = state;
  const missing = [...state.series.values()].filter(
    series =>
      supportsAlternateFeed(series.symbol) &&
      (!usableIB(state, series) || needsEliteBackup(state, series, now)),
  );
  // A stock that has backup candles, such as days from EODHD, doesn't raise the message, and
  // neither do futures.
  const waitsForRight =
    !permitted &&
    !access &&
    missing.some(({ symbol, alternate }) => !isFuture(symbol) && !hasBars(alternate));
  return {
    connected: relay.connected,
    permitted,
    ibProblem,
    needsFallback: missing.length > 0,
    finvizProblem: waitsForRight ? 'Le bouton « Autoriser Finviz » active le secours pour les actions.' : '',
  };
}
