import { displayChartSeries } from '../chart/displayed-series';
import type { MarketState } from '../feeds/types';
import type { Bar, PriceMark } from '../market-time/types';
import { guard } from '../shell/guard';
import { drawRow } from '../tables-alerts/candle-table';
import { createCountdowns, type OpenTrade } from '../tables-alerts/countdowns';
import { feedStatus } from '../tables-alerts/feed-status';
import { createPanelPass, type PanelPass, type PanelReading, passOrder } from '../tables-alerts/panel-pass';
import { drawPriceHeader, type PriceReadout } from '../tables-alerts/price-header';
import { drawQuoteSummary } from '../tables-alerts/quote-summary';
import type { Panel } from './panel';

declare module './panel' {
  interface Panel {
    /** The panel pass: a feature that redraws with it adds its step here. */
    pass?: PanelPass;
    countdowns?: ReturnType<typeof createCountdowns>;
    /** The open position of the chart's account in the shown contract, for the trade timer. */
    openTrade?(now: number): OpenTrade | undefined;
    /** The newest bar of the mini chart that asked for this chart. */
    miniSelectionBar?(): Bar | undefined;
    /** The price of a live stock, with words on where it comes from. */
    equityPrice?(market: MarketState, known: PriceMark | undefined, now: number): PriceReadout | undefined;
    /** The session of the shown stock is over. */
    equityClosed?(now: number): boolean;
  }
}

/** Connects the panel pass with what it draws of the market: price, units, quote cards, countdowns and status. */
export function wirePass(panel: Panel): void {
  const { tables } = panel;
  // A detached table shows what its main window sends, nothing of its own.
  if (panel.mode.detached) return;
  const chartUnit = () => panel.chart?.unitKey() ?? '5m';
  const countdowns = createCountdowns({
    market: panel.displayMarket,
    chartUnit,
    alerts: () => panel.alerts,
    rows: tables?.rows ?? [],
    openTrade: now => panel.openTrade?.(now),
  });
  panel.countdowns = countdowns;
  panel.ticks.add(1000, 30, 'countdowns', () => countdowns.renderCountdowns());
  panel.chart?.hook('time', ({ now }) => countdowns.renderChartCountdown(now));

  const pass = createPanelPass({
    market: panel.displayMarket,
    threshold: () => panel.tables?.ratioLimit() ?? 1.5,
    miniBar: () => panel.miniSelectionBar?.(),
  });
  panel.pass = pass;
  panel.ticks.add(5000, 50, 'panel pass', panel.scheduleRender);

  pass.add(passOrder.ladder, 'ladder', () => panel.drawLadder?.());
  pass.add(passOrder.countdowns, 'countdowns', ({ now }) => countdowns.renderCountdowns(now));
  pass.add(passOrder.price, 'price', ({ market, price, now, replay, equity }) => {
    const stock = market && equity && !replay ? panel.equityPrice?.(market, price, now) : undefined;
    drawPriceHeader(market, stock ?? price);
  });
  pass.add(passOrder.units, 'units', reading => drawUnits(panel, reading));
  pass.add(passOrder.quotes, 'quotes', ({ market, replay, readings, plans, threshold }) => {
    if (tables?.miniCandleView !== 'time') return;
    drawQuoteSummary(tables.quoteSummary, readings.quotes, plans ?? new Map(), {
      extremes: readings.extremes,
      approxSeconds: replay && !(market?.replayTime !== undefined && market.local),
      ratioThreshold: threshold,
    });
  });
  pass.add(passOrder.chart, 'chart', panel.scheduleChartRender);
  pass.add(passOrder.status, 'status', ({ market, now, price, equity }) => {
    const unit = chartUnit();
    const status = feedStatus(market, {
      now,
      price,
      shown: displayChartSeries(market, unit === 'tick' ? '1m' : unit, now),
      equityClosed: equity && panel.equityClosed?.(now),
    });
    if (status) panel.reportStatus(status.message, status.tone, status.urgent);
  });
}

/** Draws the row of every unit; what is unusual about a forming bar is an alert, too. */
function drawUnits(panel: Panel, { market, now, replay, threshold, readings }: PanelReading): void {
  for (const row of panel.tables?.rows ?? []) {
    const { key, label } = row.frame;
    guard(`table row ${key}`, () => {
      const { row: source, price, extremes, mode, series } = readings.units.get(key)!;
      // A replay raises the alerts of its own bars, whatever the panel draws of them.
      if (market && series && !replay && !row.frame.rolling)
        panel.alerts.indicators(market, series, label, now);
      drawRow(row, source, price, now, threshold, extremes, mode);
    });
  }
}
