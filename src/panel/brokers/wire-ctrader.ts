import { setupCTraderDialog } from '../../brokers/ctrader/dialog';
import type { Panel } from '../panel';

/** Offers the charts of a cTrader account where a relay can be reached. */
export function wireCTrader(panel: Panel): void {
  if (panel.mode.showProviderLogins) panel.onPageHide('cTrader', setupCTraderDialog().close);
}
