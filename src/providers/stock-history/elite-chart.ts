import type { ChartSource } from '../../chart/chart-source';
import { miniSources } from '../../feeds/mini/labels';
import { isFreshElite } from '../../feeds/mini/provider-times';
import { selectedMiniHistory } from '../../feeds/mini/selected-history';
import type { MiniChartReading } from '../../feeds/mini/types';
import { isIbkrEquity } from '../../feeds/relays/ibkr-equities';
import { equityIntradayBounds } from '../../feeds/shown-bounds';
import type { LiveMarketState } from '../../feeds/types';
import { mergeBars, soundPrices } from '../../market-time/candles/bars';
import { slotStart } from '../../market-time/candles/external-chart-history';
import { minute } from '../../market-time/time/clock';
import { ibkrEquityBounds } from '../../market-time/time/equity-bounds';
import type { Bar, Frame, Span } from '../../market-time/types';

/** Finviz Elite bars that end in the forming one. */
export type EliteEntry = MiniChartReading & { bars: Bar[]; verifiedAt: number };

/** The units in minutes that Finviz has for a stock, besides the day. */
export const eliteWidths: readonly (number | undefined)[] = [1, 5, 15, 30, 60];

const tradeSilence = 15_000;

/** Whether IBKR has a bar of the unit: any while it is connected, else one that has only just ended. */
export function hasUsableStockIbkrHistory(
  state: LiveMarketState,
  frame: Frame,
  now: number,
  source: ChartSource,
): boolean {
  const width = frame.minutes! * minute;
  const earliest = state.feedConnected ? -Infinity : now - Math.min(width, minute);
  function holdsOne(bars: readonly Bar[] = []): boolean {
    for (let index = bars.length - 1; index >= 0; index--) {
      const bar = bars[index];
      if ((bar.endTime ?? bar.time + width) < earliest) break;
      if (bar.time <= now && soundPrices(bar)) return true;
    }
    return false;
  }
  const { current, closed, chartArchive } = source;
  const paged = state.brokerChartArchives?.get(frame.key)?.bars;
  return (
    [current && [current], closed, chartArchive, paged].some(holdsOne) ||
    holdsOne(selectedMiniHistory(state, frame.key, now))
  );
}

/** The regular-hours candle of a stock that is forming now, when IBKR doesn't deliver it. */
export function stockEliteSlot(
  state: LiveMarketState,
  frame: Frame,
  now: number,
  source: ChartSource,
): Span | undefined {
  if (state.feedProvider !== 'ibkr' || !isIbkrEquity(state.contract) || !eliteWidths.includes(frame.minutes))
    return undefined;
  const isUp = state.feedConnected && state.feedReady && !state.feedTickDenied;
  const silence = now - (state.last?.time ?? -Infinity);
  if (isUp && silence >= 0 && silence <= tradeSilence) return undefined;
  if (hasUsableStockIbkrHistory(state, frame, now, source)) return undefined;
  const slot = ibkrEquityBounds(frame, now, state.regularHours);
  const own = equityIntradayBounds(state, frame, now);
  return slot?.start === own?.start && slot?.end === own?.end ? slot : undefined;
}

/** The entry, when it is fresh, of this stock and unit, and ends in the candle of the slot. */
export function verifiedStockElite(
  entry: MiniChartReading | undefined,
  symbol: string,
  frame: Frame,
  slot: Span | undefined,
  now: number,
): EliteEntry | undefined {
  const { verifiedAt = NaN, liveMinute = NaN, bars = [] } = entry ?? {};
  const forming = bars.at(-1);
  if (!entry || !slot || !forming || entry.source !== miniSources.eliteLive) return undefined;
  const isOwn = entry.symbol === symbol && entry.contract === symbol && entry.minutes === frame.minutes;
  const isOfSlot = liveMinute === slotStart(verifiedAt, minute) && liveMinute >= slot.start;
  const isForming = forming.time === slot.start && forming.endTime === slot.end && soundPrices(forming);
  return isOwn && isFreshElite(entry, now) && isOfSlot && isForming ? (entry as EliteEntry) : undefined;
}

/** The Elite entry that stands in for IBKR's forming candle: that of the card or the chart's own, the later one. */
export function stockEliteChart(
  state: LiveMarketState,
  frame: Frame,
  now: number,
  native: ChartSource,
): EliteEntry | undefined {
  const slot = stockEliteSlot(state, frame, now, native);
  if (!slot) return undefined;
  const [card, own] = [state.miniSelection?.readCandles(), state.stockChartFallback?.live].map(entry =>
    verifiedStockElite(entry, state.contract!.name, frame, slot, now),
  );
  return card && (!own || card.verifiedAt >= own.verifiedAt) ? card : own;
}

/** A source with Elite's forming candle, and Elite's closed ones before all of its own. */
export function withStockEliteChart(
  state: LiveMarketState,
  frame: Frame,
  source: ChartSource,
  elite: EliteEntry,
): ChartSource {
  const current = elite.bars.at(-1)!;
  const native = [...source.closed, ...(source.current ? [source.current] : [])].filter(
    ({ time }) => time < current.time,
  );
  const { chartArchive = [] } = source;
  const first = Math.min(...[chartArchive[0], native[0], current].map(bar => bar?.time ?? Infinity));
  const older = elite.bars.filter(({ time, endTime }) => {
    const slot = equityIntradayBounds(state, frame, time);
    return slot?.start === time && slot.end === endTime && slot.end <= first;
  });
  return chartArchive.length
    ? { ...source, chartArchive: [...older, ...chartArchive], closed: mergeBars([], native), current }
    : { ...source, closed: mergeBars(older, native), current };
}
