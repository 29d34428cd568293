import { createTwoDayQuoteChart } from '../../chart/quick-views/quote-two-day';
import { createSessionChartDialog } from '../../chart/quick-views/session-chart-dialog';
import { passOrder } from '../../tables-alerts/panel-pass';
import { createStructureReplay } from '../../tables-alerts/structure-replay/structure-replay';
import type { Panel } from '../panel';

declare module '../panel' {
  interface Panel {
    /** Brings the replay's clock and buttons in the market structure in line with the replay. */
    syncStructureReplay?(): void;
  }
}

/** Connects the small charts of the shown market and the replay of the market structure. */
export function wireQuickViews(panel: Panel): void {
  const { displayMarket, pass, tables } = panel;
  if (!pass || !tables) return;

  const twoDays = createTwoDayQuoteChart({
    market: displayMarket,
    timeViewShown: () => tables.miniCandleView === 'time',
    opener: tables.quoteSummary.get('last-48h')!.horizon,
  });
  panel.openTwoDayQuoteChart = twoDays.openTwoDayQuoteChart;
  pass.add(passOrder.quotes, 'two-day chart', twoDays.updateTwoDayQuoteChart);

  const session = createSessionChartDialog(displayMarket);
  panel.openSessionChart = session.openSessionChart;
  panel.renderSessionChart = session.renderSessionChart;

  panel.syncStructureReplay = createStructureReplay({
    market: displayMarket,
    moveByBar: (direction, unitKey) => panel.replay?.moveReplayByBar(direction, unitKey),
    refresh: () => panel.refreshStructure?.(),
  });
  pass.add(passOrder.dialogs, 'structure replay', panel.syncStructureReplay);
}
