/*
 * Decides on each chart pass what stands in for a stock's missing IBKR bars. The source step comes
 * first and sets the two shared variables: an Elite entry that is merged into the source, or else
 * a preview that is drawn in the chart's place. The price, label and scene steps only read them,
 * so they depend on the source step of the same pass.
 */
import { type ChartMoment, createMemo } from '../../chart/chart-input';
import type { ChartPass } from '../../chart/chart-pass';
import type { StockChartFallback } from '../../feeds/chart-history/types';
import { isIbkrEquity } from '../../feeds/relays/ibkr-equities';
import type { LiveMarketState } from '../../feeds/types';
import { type FallbackContext, refreshStockChartFallback, stockChartFallback } from './chart-fallback';
import { type EliteEntry, stockEliteChart, withStockEliteChart } from './elite-chart';
import { type PreviewContext, setupStockPreview } from './preview';

/** How long IBKR has to fill a new chart before other providers are asked. */
const brokerLead = 1500;

/** Lets Finviz stand in on the chart of a stock that IBKR leaves without bars. Gives whether the preview is drawn. */
export function setupStockChart(chart: ChartPass, context: FallbackContext & PreviewContext): () => boolean {
  const view = setupStockPreview(context);
  const memo = createMemo();
  let elite: EliteEntry | undefined;
  let preview: StockChartFallback | undefined;

  function liveStock({ market, unitKey }: ChartMoment): LiveMarketState | undefined {
    const state = market?.replayTime === undefined ? market : undefined;
    return state && isIbkrEquity(state.contract) && context.isShown(state, unitKey) ? state : undefined;
  }

  chart.source(60, (source, moment) => {
    const state = liveStock(moment);
    const { unit, unitKey, now, barCount } = moment;
    elite = preview = undefined;
    if (!state || !unit) return source;
    // Keeps the time of the first pass for this state and unit. A pass 1499 ms later asks nobody
    // yet, one at 1500 ms does.
    const openedAt = memo('opened', [state.abort.signal, unitKey], () => now);
    if (now - openedAt >= brokerLead)
      void refreshStockChartFallback(context, state, { unit, now, barCount, source });
    elite = stockEliteChart(state, unit, now, source);
    if (!elite) {
      preview = stockChartFallback(state, unitKey, source);
      return source;
    }
    const { closed, current, chartArchive, revision } = source;
    // The merged source is kept until one of these changes, which spares a merge on each pass.
    const marks = [elite.bars, closed, closed.length, revision, current?.time, chartArchive];
    return memo('elite', marks, () => withStockEliteChart(state, unit, source, elite!));
  });
  chart.hook('price', moment => {
    if (!elite) return;
    const price = elite.bars.at(-1)!.c;
    moment.last = {
      price,
      time: elite.verifiedAt,
      chartTag: 'Dernier · Elite',
      mode: 'Finviz Elite · secours · reçu',
    };
    // The price shown here was received from Elite, not from IBKR.
    moment.readOnly = true;
  });
  chart.hook('readings', moment => view.label(moment, elite !== undefined, preview));
  chart.scene(moment => {
    if (preview) view.draw(moment, preview);
    return preview !== undefined;
  });
  return () => preview !== undefined;
}
