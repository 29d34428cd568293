/*
 * Builds the feed of the mini charts from what the panel holds at the moment of the call.
 */
import { createMiniChartFeed } from '../../feeds/mini/feed';
import type { MiniChartFeed } from '../../feeds/mini/types';
import { eodhdCredential } from '../../providers/eodhd/access';
import { createEodhdDailyChart } from '../../providers/eodhd/daily-chart';
import { miniChartProviders } from '../../providers/stock-history/mini-providers';
import type { Panel } from '../panel';

/** The feed of the mini charts, with the relay and the providers of this window. */
export function createPanelMiniFeed(panel: Panel, onChange: () => void): MiniChartFeed {
  // A daily reader already on the panel is shared; otherwise this feed gets its own. Like the two
  // relay functions below, it is looked up once.
  const eodhd = panel.stockDayReaders?.eodhd ?? createEodhdDailyChart(panel.local, eodhdCredential);
  return createMiniChartFeed(onChange, {
    useIB: !panel.mode.android,
    providers: miniChartProviders(eodhd),
    updateIbkrRelay: panel.ibkr?.update,
    startIbkrRelay: panel.ibkr?.ensure,
  });
}
