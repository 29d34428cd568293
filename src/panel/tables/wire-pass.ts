import { displayChartSeries } from '../../chart/series/displayed-series';
import type { MarketState } from '../../feeds/types';
import type { Bar, PriceMark } from '../../market-time/types';
import { guard } from '../../shell/guard';
import { createTurns } from '../../shell/sight';
import { feedStatus } from '../../tables-alerts/feed-status';
import {
  createPanelPass,
  type PanelPass,
  type PanelReading,
  passOrder,
} from '../../tables-alerts/panel-pass';
import { drawPriceHeader, type PriceReadout } from '../../tables-alerts/price-header';
import { drawAverageRow } from '../../tables-alerts/tables/average-tables';
import { drawRow } from '../../tables-alerts/tables/candle-table';
import { drawQuoteSummary } from '../../tables-alerts/tables/quote-summary';
import { createCountdowns } from '../../tables-alerts/timers/countdowns';
import type { Panel } from '../panel';

declare module '../panel' {
  interface Panel {
    /** The panel pass: a feature that redraws with it adds its step here. */
    pass?: PanelPass;
    /** Draws also the rows of the units that are out of sight: another window is about to copy them. */
    drawAllUnits?(): void;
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
    get rows() {
      return tables?.rows ?? [];
    },
    openTrade: () =>
      panel.replayMarket
        ? panel.replayOrders?.openTrade()
        : (panel.relayVenues?.openTrade() ?? panel.trading?.zirivez.openTrade()),
  });
  panel.ticks.add(1000, 30, 'countdowns', () => countdowns.renderCountdowns());
  panel.chart?.hook('time', ({ now }) => countdowns.renderChartCountdown(now));

  const pass = createPanelPass({
    market: panel.displayMarket,
    threshold: () => panel.tables?.ratioLimit() ?? 1.5,
    miniBar: () => panel.miniSelectionBar?.(),
  });
  panel.pass = pass;
  panel.ticks.add(5000, 50, 'panel pass', panel.scheduleRender);

  pass.add(passOrder.ladder, 'ladder', () => panel.trading?.ladder.drawLadder());
  pass.add(passOrder.countdowns, 'countdowns', ({ now }) => countdowns.renderCountdowns(now));
  pass.add(passOrder.price, 'price', ({ market, price, now, replay, equity }) => {
    const stock = market && equity && !replay ? panel.equityPrice?.(market, price, now) : undefined;
    drawPriceHeader(market, stock ?? price);
  });
  wireUnits(panel, pass);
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

/** Draws the rows and the quote cards of the units; what is unusual about a forming bar is an alert, too. */
function wireUnits(panel: Panel, pass: PanelPass): void {
  const { tables } = panel;
  let last: PanelReading | undefined;
  let wasLoaded: boolean | undefined;
  const turns = createTurns(() => last && draw(last));
  const hasTurn = (row: Element) => (!panel.isOpening || row.checkVisibility()) && turns.isDue(row);

  function drawRows({ now, threshold, readings }: PanelReading, isDue: (row: Element) => boolean): void {
    for (const unit of tables?.rows ?? []) {
      const { key } = unit.frame;
      guard(`table row ${key}`, () => {
        const { row: source, price, extremes, mode } = readings.units.get(key)!;
        if (isDue(unit.row)) drawRow(unit, source, now, threshold, extremes, mode);
        for (const averages of [unit.averages.smas, unit.averages.emas])
          if (isDue(averages.row)) drawAverageRow(averages, source, price);
      });
    }
  }

  function drawCards({ market, replay, readings, planOf, threshold }: PanelReading): void {
    if (tables?.miniCandleView !== 'time') return;
    const due = [...tables.quoteSummary].filter(([, { row }]) => hasTurn(row));
    const plans = new Map(due.map(([unit]) => [unit, planOf?.(unit) ?? {}]));
    drawQuoteSummary(new Map(due), readings.quotes, plans, {
      extremes: readings.extremes,
      approxSeconds: replay && !(market?.replayTime !== undefined && market.local),
      ratioThreshold: threshold,
    });
  }

  function draw(reading: PanelReading): void {
    drawRows(reading, hasTurn);
    drawCards(reading);
  }

  pass.add(passOrder.units, 'units', reading => {
    const { market, now, replay, readings } = reading;
    // A replay raises the alerts of its own bars, whatever the panel draws of them.
    if (market && !replay)
      for (const { frame, series } of readings.units.values())
        if (series && !frame.rolling)
          guard(`alerts ${frame.key}`, () => panel.alerts.indicators(market, series, frame.label, now));
    if (market !== last?.market || panel.market?.historyLoaded !== wasLoaded) turns.restart();
    wasLoaded = panel.market?.historyLoaded;
    last = reading;
    drawRows(reading, hasTurn);
  });
  pass.add(passOrder.quotes, 'quotes', drawCards);
  panel.drawAllUnits = () => last && drawRows(last, () => true);
}
