import { chartFeedNames } from '../../feeds/feed-names';
import { type ChartChoice, miniMnqSelection } from '../../feeds/mini/selection';
import type { MiniChartReading } from '../../feeds/mini/types';
import type { LiveMarketState } from '../../feeds/types';
import { frames } from '../../market-time/time/frames';
import { chartBars } from '../chart-data';
import { displayChartSeries } from '../series/displayed-series';
import { baskets, mostIntradayBars } from './baskets';

/** The MNQ chart that the trader left: the way back to it, and its last candles by unit in minutes. */
export interface RememberedMnq extends ChartChoice {
  snapshots: Map<number, MiniChartReading>;
}

/** What to remember of a market that is about to be replaced; nothing unless it is MNQ. */
export function rememberMnq(
  state: LiveMarketState | undefined,
  preferred: string,
  now: number,
): RememberedMnq | undefined {
  const contract = state?.contract;
  if (!contract || !(miniMnqSelection(contract.id) || /^MNQ[HMUZ]\d{1,4}$/.test(contract.name)))
    return undefined;
  const { name, tickSize } = contract;
  const source = `Dernier graphique principal · ${chartFeedNames[state.feedProvider]}`;
  const snapshots = new Map<number, MiniChartReading>();
  for (const minutes of baskets[0].units) {
    const { key } = frames.find(frame => frame.minutes === minutes)!;
    const bars = chartBars(displayChartSeries(state, key, now), mostIntradayBars, now).map(bar => ({
      ...bar,
    }));
    if (bars.length)
      snapshots.set(minutes, { symbol: 'MNQ', contract: name, minutes, bars, tickSize, source, stale: true });
  }
  return {
    id: [preferred, contract.id].find(miniMnqSelection) ?? 'MNQ',
    provider: state.feedProvider,
    snapshots,
  };
}
