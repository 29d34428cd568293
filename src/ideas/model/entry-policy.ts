import type { TradeBiasPlan } from '../../journal/review/types';
import { fastAverageEntry } from '../../journal/trade/entry/fast-average-entry';
import { entryOrderPolicy } from '../../journal/trade/order-policy';
import type {
  EntryConfirmation,
  EntryOrderDecision,
  FastAverageEntryReading,
  TradeIdea,
} from '../../journal/trade/types';
import type { JournalForecast } from '../../journal/types';
import { firstBarFrom, isFirstOfContract, isWholeBar, soundPrices } from '../../market-time/candles/bars';
import type { Bar } from '../../market-time/types';

/** A proposed trade that wants its entry, with the closed bars of the unit that it was found on. */
export interface TradeEntryRequest {
  side: number;
  price?: number;
  tickSize?: number;
  asOf: number;
  horizonMs: number;
  frameMs: number;
  bars: readonly Bar[];
  plan?: Pick<TradeBiasPlan, 'strength' | 'forecast'>;
  forecast?: JournalForecast;
  fastEntry?: FastAverageEntryReading;
  confirmation?: EntryConfirmation;
}

const wickCount = 3;

/** The last closed bars before a time, when they are one unbroken and recent run; any defect leaves none. */
export function entryWicks(bars: readonly Bar[], asOf: number, frameMs: number): Bar[] {
  const end = firstBarFrom(bars, asOf);
  const wicks = bars
    .slice(Math.max(0, end - wickCount), end)
    .map(bar => ({ ...bar, endTime: bar.endTime ?? bar.time + frameMs }));
  const isUnbroken = wicks.every((bar, index) => {
    const { time, endTime, contractCode } = bar;
    if (!isWholeBar(bar) || isFirstOfContract(bar)) return false;
    if (!soundPrices(bar) || endTime - time !== frameMs || endTime > asOf) return false;
    const before = wicks[index - 1];
    if (!before) return true;
    const hasRolled = contractCode && before.contractCode && contractCode !== before.contractCode;
    return before.endTime === time && !hasRolled;
  });
  const last = wicks.at(-1);
  return isUnbroken && last && asOf - last.endTime <= 2 * frameMs ? wicks : [];
}

/** Decides the entry of a proposal, on which its stop, its target and its statistics are then built. */
export function tradeEntryPolicy(request: TradeEntryRequest): EntryOrderDecision {
  const { side, price, tickSize, asOf, horizonMs, frameMs, bars, plan, confirmation } = request;
  const market = { side, price, tickSize, asOf };
  const strong = plan?.strength === 'strong';
  return entryOrderPolicy({
    ...market,
    horizonMs,
    forecast: request.forecast ?? plan?.forecast,
    fastEntry: request.fastEntry ?? fastAverageEntry(bars, { ...market, frameMs, strong }),
    wicks: entryWicks(bars, asOf, frameMs),
    confirmation,
  });
}

/** Whether a limit still waits at least a tick from the quote, or a market entry was confirmed as immediate. */
export function entryQuoteIsPassiveOrImmediate(
  { side, entry, orderType, entryPolicy }: Pick<TradeIdea, 'side' | 'entry' | 'orderType' | 'entryPolicy'>,
  price = Number.NaN,
  tickSize = 0,
): boolean {
  if (!Number.isFinite(price + entry) || !(tickSize > 0)) return false;
  if (orderType === 'limit') return (price - entry) * side >= tickSize * (1 - 1e-6);
  return orderType === 'market' && entryPolicy?.marketImmediate === true;
}
