import { allowFinvizDays } from '../../feeds/chart-history/stock-days';
import type { StockDayReaders } from '../../feeds/chart-history/types';
import { zurAzirCredentialsKey } from '../../providers/api-data/saved-credentials';
import { eodhdCredential } from '../../providers/eodhd/access';
import { createEodhdDailyChart } from '../../providers/eodhd/daily-chart';
import { finvizAccessKey } from '../../providers/finviz/settings';
import { finvizStockHistoryOrigins, loadFinvizStockHistory } from '../../providers/finviz/stock-history';
import { providerDays } from '../../providers/stock-history/chart-days';
import { setupStockChart } from '../../providers/stock-history/stock-chart';
import { host } from '../../shell/host';
import { askFor } from '../../shell/net/permission';
import type { Panel } from '../panel';

declare module '../panel' {
  interface Panel {
    /** Who has the days of a stock that IBKR lacks. */
    stockDayReaders?: StockDayReaders;
    /** Another provider's bars stand in the place of a stock's empty chart. */
    showsStockPreview?(): boolean;
  }
}

/** Completes the charts of an IBKR stock from Finviz and EODHD, with the button that allows Finviz. */
export function wireStockHistory(panel: Panel): void {
  const { relayHistory, local, session } = panel;
  if (!relayHistory) return;
  panel.stockDayReaders = {
    finviz: loadFinvizStockHistory,
    eodhd: createEodhdDailyChart(local, eodhdCredential),
  };
  panel.chart?.source(
    40,
    providerDays(() => panel.market),
  );
  wireIntraday(panel, panel.stockDayReaders.eodhd);

  relayHistory.allowFallback = async state => {
    const ask = () => askFor({ origins: finvizStockHistoryOrigins() }, 'refused');
    if (await allowFinvizDays(state, ask)) panel.refreshChartHistory?.(state);
    panel.scheduleChartRender();
  };

  /** A new access may bring what is missing: no need to wait for the next try. The days on screen stay meanwhile. */
  function askAgain(): void {
    const state = panel.market;
    if (state?.stockChartFallback) {
      state.stockChartFallback.controller.abort();
      state.stockChartFallback = { ...state.stockChartFallback, pending: false, retryAt: 0 };
    }
    if (!state?.finvizDailyHistory) return;
    const { before, wanted, bars } = state.finvizDailyHistory;
    // A read that is under way with the old access finds its record replaced.
    state.finvizDailyHistory = { before, wanted, bars, pending: false, retryAt: 0 };
    panel.refreshChartHistory?.(state);
  }
  session.onChanged.addListener(changes => changes[finvizAccessKey] && askAgain());
  local.onChanged.addListener(changes => changes[zurAzirCredentialsKey] && askAgain());
  host().permissions?.onAdded?.addListener(askAgain);
}

function wireIntraday(panel: Panel, eodhd: StockDayReaders['eodhd']): void {
  const { chart, session } = panel;
  if (!chart) return;
  const isAtLiveEdge = () => chart.navigation.chartEndTime === undefined && !chart.navigation.chartFutureDate;
  panel.showsStockPreview = setupStockChart(chart, {
    view: chart.view,
    access: async () => (await session.get(finvizAccessKey).catch(() => undefined))?.[finvizAccessKey],
    finviz: loadFinvizStockHistory,
    eodhd,
    isShown: (state, key) => panel.displayMarket() === state && chart.unitKey() === key && isAtLiveEdge(),
    events: () => panel.finviz?.eventLane,
    requestChart: panel.scheduleChartRender,
  });
}
