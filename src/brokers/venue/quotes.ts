import { marketNow } from '../../feeds/market-clock';
import type { IbkrContractRow } from '../../feeds/relays/ibkr-contracts';
import { sameIbkrFuture } from '../../feeds/relays/ibkr-contracts';
import type { LiveMarketState } from '../../feeds/types';
import { recentPrice } from '../ibkr/account/metrics';
import { ibkrAge } from '../ibkr/times';
import type { BrokerChartContext, Quote } from './types';

/** How old in ms a quote may be for each use. */
const quoteAges = { preferred: 5000, entry: ibkrAge.reference, mark: 15_000 } as const;

function recent(quote: Quote | undefined, longest: number, now: number): Quote | undefined {
  const isRecent = quote && quote.price > 0 && quote.time <= now && now - quote.time <= longest;
  return isRecent && Number.isFinite(quote.price) ? { price: quote.price, time: quote.time } : undefined;
}

/** Whether a quote is recent enough to be sent as the reference of exits. */
export const freshIbkrExecutionMark = (mark: Quote | undefined, now = Date.now()): mark is Quote =>
  Number.isSafeInteger(mark?.time) && recent(mark, quoteAges.entry, now) !== undefined;

/** How far a price may be dated ahead although both clocks agree. */
const leastSkew = 500;

/** The relay's quote, dated by this computer's clock: where that is slow, the market's times lie ahead of it. */
function relayQuote({ snapshot, scope }: BrokerChartContext, now: number): Quote | undefined {
  const quote = snapshot?.executionQuote;
  if (!scope || quote?.conId !== scope.contract.conId) return undefined;
  const time = quote.time - Math.max(0, Math.round(marketNow(scope.state, now) - now));
  return { price: quote.price, time: time <= now + leastSkew ? Math.min(time, now) : time };
}

const newer = (chart: Quote | undefined, relay: Quote | undefined) =>
  chart && (!relay || chart.time > relay.time) ? chart : relay;

/** The chart's last price while its feed is alive. */
export const lastPrice = (market: LiveMarketState, now = Date.now()): number | undefined =>
  recentPrice(undefined, 0, market, now);

/** The price against which protections and stops are judged. */
export function ibkrProtectionPrice(context: BrokerChartContext | undefined): number | undefined {
  const scope = context?.scope;
  return scope && recentPrice(context.snapshot, Number(scope.contract.conId), scope.state, Date.now());
}

/** The quote from which IBKR's brackets are priced. */
export function ibkrEntryReference(
  context: BrokerChartContext | undefined,
  now = Date.now(),
): Quote | undefined {
  if (!context?.scope) return undefined;
  const dated = (quote?: Quote) => (freshIbkrExecutionMark(quote, now) ? quote : undefined);
  const relay = dated(relayQuote(context, now));
  if (relay && now - relay.time <= quoteAges.preferred) return relay;
  const { feedReady, executionMark } = context.scope.state;
  return newer(feedReady ? dated(executionMark) : undefined, relay);
}

/** The price at which an IBKR position is valued: only IBKR's own, of this very contract. */
export function ibkrPositionMark(context: BrokerChartContext, now = Date.now()): number | undefined {
  const { scope, position } = context;
  const shown = scope?.state.contract;
  if (!scope || !shown || position?.conId !== scope.contract.conId) return undefined;
  if (shown.conId !== undefined && shown.conId !== position.conId) return undefined;
  const { feedProvider, feedReady, executionMark } = scope.state;
  const isOwnFeed =
    feedProvider === 'ibkr' &&
    feedReady &&
    (shown.conId === position.conId || sameIbkrFuture(shown.name, scope.contract as IbkrContractRow));
  const chart = isOwnFeed ? recent(executionMark, quoteAges.mark, now) : undefined;
  return newer(chart, recent(relayQuote(context, now), quoteAges.mark, now))?.price;
}
