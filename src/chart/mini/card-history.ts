import { selectedMiniHistory } from '../../feeds/mini/selected-history';
import type { LiveMarketState } from '../../feeds/types';
import { firstBarFrom, mergeBars } from '../../market-time/candles/bars';
import { createMemo } from '../chart-input';
import type { SourceStep } from '../chart-source';

/** Completes the chart of a stock with the IBKR candles of the card that asked for it; the chart's own win. */
export function cardHistory(market: () => LiveMarketState | undefined): SourceStep {
  const memo = createMemo();
  return (source, { live, unitKey, now, barCount }) => {
    const { closed, current, revision } = source;
    const bars = live && closed.length < barCount ? selectedMiniHistory(market(), unitKey, now) : undefined;
    if (!bars?.length) return source;
    const merged = memo('closed', [bars, closed, closed.length, revision, current?.time], () =>
      mergeBars(bars.slice(0, firstBarFrom(bars, current?.time ?? Infinity)), closed),
    );
    return { ...source, closed: merged };
  };
}
