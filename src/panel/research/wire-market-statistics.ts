/*
 * Gives each dashboard that has a loader its opening button and, outside Android, a window of its
 * own. All share one context with the history and the displayed market.
 */
import { $ } from '../../shell/lookup';
import { makeToolDetachable } from '../../shell/windows/floating-tools';
import { dashboards } from '../../statistics/dashboards';
import { openOnDemand } from '../../statistics/selection/on-demand';
import type { Panel } from '../panel';

/** Connects the dashboards of the market, each of which is loaded when it is first opened. */
export function wireMarketStatistics(panel: Panel): void {
  // A detached window opens no further dashboards.
  if (panel.mode.detached) return;
  const context = { history: panel.statisticsHistory!, getState: () => panel.displayMarket() };
  for (const { name, load } of dashboards) {
    if (!load) continue;
    const opener = `chart-open-${name}`;
    const dialog = $<HTMLDialogElement>(`${name}-dialog`)!;
    // `load` runs only on demand, and reads the live market through a function at that time.
    openOnDemand($(opener)!, dialog, context.history, () => load(context, () => panel.market));
    if (!panel.mode.android) makeToolDetachable(dialog, [opener]);
  }
}
