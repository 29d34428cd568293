import { $ } from '../../shell/lookup';
import { makeToolDetachable } from '../../shell/windows/floating-tools';
import { openOnDemand } from '../../statistics/selection/on-demand';
import type { MarketDashboard, MarketDashboardContext } from '../../statistics/selection/run';
import type { Panel } from '../panel';

/** Loads and sets up the code of a dashboard. */
type Load = (context: MarketDashboardContext, panel: Panel) => Promise<MarketDashboard>;

/** Each by the name in the ids of its button "chart-open-…" and of its "…-dialog". */
const dashboards: Record<string, Load> = {
  volatility: async context =>
    (await import('../../statistics/volatility/volatility-dialog')).setupVolatility(context),
  'volume-stat': async (context, panel) =>
    (await import('../../statistics/volume/volume-dialog')).setupVolumeStat(context, () => panel.market),
  performance: async context =>
    (await import('../../statistics/performance/dialog')).setupPerformance(context),
  'hl-time': async context => (await import('../../statistics/hl-time/dialog')).setupHlTime(context),
};

/** Connects the dashboards of the market, each of which is loaded when it is first opened. */
export function wireMarketStatistics(panel: Panel): void {
  if (panel.mode.detached) return;
  const context = { history: panel.statisticsHistory!, getState: () => panel.displayMarket() };
  for (const [name, load] of Object.entries(dashboards)) {
    const opener = `chart-open-${name}`;
    const dialog = $<HTMLDialogElement>(`${name}-dialog`)!;
    openOnDemand($(opener)!, dialog, context.history, () => load(context, panel));
    if (!panel.mode.android) makeToolDetachable(dialog, [opener]);
  }
}
