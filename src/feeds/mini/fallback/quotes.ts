/*
 * Reads the last prices of stocks and futures side by side and stores them as the quote of their
 * series. Each side returns a source with its prices, or nothing where it may not ask.
 * refreshQuotes settles the two independently, so a failure on one side doesn't cost the other its
 * prices, and a used-up quota holds back later polls through quoteQuotaUntil.
 */
import { isCancelled } from '../../../shell/net/failures';
import { miniSources } from '../labels';
import { failureKind, retryTime } from '../provider-times';
import type { MiniRun } from '../state';
import { isFuture } from '../symbols';

type Prices = { source: string; prices: Map<string, number> } | undefined;

async function stockQuotes(
  { state, providers }: MiniRun,
  list: string[],
  signal: AbortSignal,
): Promise<Prices> {
  if (!list.length) return undefined;
  if (state.access && Date.now() >= state.eliteRetry)
    try {
      return { source: miniSources.elite, prices: await providers.eliteStocks(state.access, list, signal) };
    } catch (error) {
      // A cancelled read or a used-up quota ends the attempt. After other failures Elite rests for
      // three minutes and the plain Finviz read below takes over, if permitted.
      if (isCancelled(error) || failureKind(error) === 'quota') throw error;
      state.eliteRetry = Date.now() + 180_000;
    }
  return state.permitted
    ? { source: miniSources.finviz, prices: await providers.stocks(list, signal) }
    : undefined;
}

async function futureQuotes(
  { state, providers }: MiniRun,
  list: string[],
  signal: AbortSignal,
): Promise<Prices> {
  if (!list.length || !state.permitted) return undefined;
  return { source: miniSources.finviz, prices: await providers.futures(list, signal) };
}

/** Reads the last prices of some symbols from Finviz; a failure leaves those that were known. */
export async function refreshQuotes(run: MiniRun, symbols: readonly string[]): Promise<void> {
  const { state, loop } = run;
  const { sourceRevision } = state;
  // One limit of 6.5 seconds covers everything, so a slow failure of Elite leaves less time for
  // plain Finviz.
  const signal = AbortSignal.any([loop.signal, AbortSignal.timeout(6500)]);
  const stocks = symbols.filter(symbol => !isFuture(symbol));
  loop.readingQuotes = true;
  const outcomes = await Promise.allSettled([
    stockQuotes(run, stocks, signal),
    futureQuotes(run, symbols.filter(isFuture), signal),
  ]);
  // allSettled doesn't reject, so the flag is cleared after failures too; left set, it would stop
  // pollFinviz from asking for prices.
  loop.readingQuotes = false;
  if (loop.signal.aborted || state.sourceRevision !== sourceRevision) return;

  for (const outcome of outcomes) {
    if (outcome.status === 'rejected') {
      if (failureKind(outcome.reason) === 'quota') state.quoteQuotaUntil = retryTime(outcome.reason);
      continue;
    }
    if (!outcome.value) continue;
    const { source, prices } = outcome.value;
    for (const symbol of symbols) {
      // A missing price becomes 0 and is skipped like a negative or infinite one; the known quote
      // then keeps its old receivedAt and can expire.
      const price = prices.get(symbol) ?? 0;
      if (Number.isFinite(price) && price > 0)
        state.series.get(symbol)!.quote = { price, source, receivedAt: Date.now() };
    }
  }
  run.notify();
}
