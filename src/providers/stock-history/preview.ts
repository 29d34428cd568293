import { type ChartMoment, chartInput, chartUnit, createMemo } from '../../chart/chart-input';
import type { ChartView } from '../../chart/chart-view';
import { drawSessionChart } from '../../chart/quick-views/session-chart';
import type { ChartInput, ChartLayer } from '../../chart/types';
import type { StockChartFallback } from '../../feeds/chart-history/types';
import { miniSources } from '../../feeds/mini/labels';
import { minute } from '../../market-time/time/clock';
import { $ } from '../../shell/lookup';
import { paintAttribute, paintHidden, paintText } from '../../shell/paint';

/** What the preview needs of the chart. */
export interface PreviewContext {
  view: ChartView;
  /** The corporate events under the candles, where the window has them. */
  events(): ChartLayer | undefined;
  requestChart(): void;
}

const bubblesText =
  'Cet aperçu historique contient des bougies agrégées. Le volume par prix est disponible avec les transactions en direct.';
const noStudies = { series: new Map(), levelSources: [], vwapSources: [] };

function labelOf({ market, unit, unitKey }: ChartMoment, preview?: StockChartFallback): string {
  const asked = unit?.label ?? unitKey;
  if (!preview) return `${market?.contract?.name} · ${asked} · ${miniSources.eliteLive} · secours`;
  const description = preview.minutes === 1440 ? `1 j · unité demandée ${asked}` : asked;
  return `${market?.contract?.name} · ${description} · ${preview.source} · historique`;
}

/** Shows a stock's bars from another provider in the chart's place, and says so over the chart. */
export function setupStockPreview({ view, events, requestChart }: PreviewContext) {
  const canvas = $<HTMLCanvasElement>('live-chart')!;
  const label = $('chart-stock-preview')!;
  const legend = $('chart-volume-bubbles-legend')!;
  const memo = createMemo();
  let shown: ChartInput | undefined;

  return {
    /** Names the source of the chart while that is not IBKR. */
    label(moment: ChartMoment, isElite: boolean, preview?: StockChartFallback): void {
      paintHidden(label, !isElite && !preview);
      if (!label.hidden) paintText(label, labelOf(moment, preview));
      if (preview || !shown) return;
      events()?.after?.(undefined, shown);
      paintHidden(legend, true);
      shown = undefined;
    },

    draw(moment: ChartMoment, preview: StockChartFallback): void {
      // The chart's layers hide what is theirs after the first such pass, the events' markers too.
      if (!shown) requestChart();
      const unitKey = preview.minutes === 1440 ? '1d' : moment.unitKey;
      const source = { closed: preview.bars ?? [], revision: 0 };
      const input = chartInput({ ...moment, unitKey, unit: chartUnit(unitKey), source }, {}, noStudies, memo);
      shown = input;
      const plan = events()?.plan(input, {});
      const layout = drawSessionChart(canvas, input.bars, input.tickSize, {
        interval: preview.minutes! * minute,
        showDates: true,
        frame: input.unit,
        cursor: { view, key: unitKey, scope: moment.market },
        lanes: plan?.lanes,
      });
      events()?.after?.(layout, input);
      paintAttribute(canvas, 'aria-label', labelOf(moment, preview));
      paintHidden(legend, !$<HTMLInputElement>('chart-volume-bubbles')!.checked);
      paintText($('chart-volume-bubbles-status')!, bubblesText);
    },
  };
}
