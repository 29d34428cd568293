import type { MarketState } from '../../feeds/types';
import { type ShownGrades, tradeGradesLayer } from '../../journal/grades/card-layer';
import { currentJournalTradeGrades } from '../../journal/grades/fresh';
import { withJournalTradeRisk } from '../../journal/grades/scenario-risk';
import { createGradesStep } from '../../journal/grades/step';
import type { TradeGradeSummary } from '../../journal/grades/types';
import { createConsensusUnitsMenu } from '../../journal/grades/units-menu';
import { journalTradeDurationMs } from '../../journal/trade/durations';
import type { TradeSide } from '../../journal/trade/types';
import { $ } from '../../shell/lookup';
import { renderFullscreenTradeEstimate } from '../../tables-alerts/timers/countdowns';
import type { Panel } from '../panel';

/** The journal's grades as the chart of this moment has them. */
export interface ChartGrades {
  /** With the risk of their scenarios; present also while the forecast is hidden. */
  readonly summary?: TradeGradeSummary;
  /** Where the forecast stands; nothing while it isn't drawn. */
  readonly shown?: ShownGrades;
}

declare module '../panel' {
  interface Panel {
    /** The journal's grades of a market; after 15 seconds without anything that could be acted on. */
    journalGrades?(market: MarketState | undefined, now: number): TradeGradeSummary | undefined;
    chartGrades?(): ChartGrades;
    /** Sides whose stop and target the trader wants to see on the chart. */
    tradeLevelSides?(): Iterable<TradeSide>;
  }
}

/** Lets the journal judge its trade call, and shows both scenarios beside the candles. */
export function wireJournalGrades(panel: Panel): void {
  const { chart, journal, journalChoices: choices, journalReaders: readers, settings } = panel;
  if (!chart || !journal || !choices) {
    $('chart-consensus-units')!.hidden = true;
    return;
  }
  const menu = createConsensusUnitsMenu({ $, settings, refresh: panel.scheduleRender });
  const isShown = () => panel.displayToggles?.syncChartJournalPredictionsToggle() ?? false;
  journal.demand('predictions', () => choices.read().projection || isShown());
  journal.group(
    'grades',
    createGradesStep({
      readers,
      analyze: journal.analyze,
      consensusUnits: menu.selected,
      refresh: panel.scheduleRender,
    }),
  );

  panel.journalGrades = (market, now) => {
    const pass = journal.latest(market, now);
    const { horizon, tradeMinutes } = choices.read();
    const asked = pass?.market.choices;
    const isSame = asked?.horizon === horizon && asked.tradeMinutes === tradeMinutes;
    const isOpen = journalTradeDurationMs(tradeMinutes, now) > 0;
    return isSame && isOpen ? currentJournalTradeGrades(pass?.grades?.shown, now) : undefined;
  };

  let summary: TradeGradeSummary | undefined;
  let shown: ShownGrades | undefined;
  panel.chartGrades = () => ({ summary, shown });
  chart.hook('journal', ({ market, now, endTime }) => {
    const grades = endTime === undefined ? panel.journalGrades?.(market, now) : undefined;
    const forecasts = { journal: panel.auditForecast?.(market), recognition: panel.recognitionForecast?.() };
    summary = grades && withJournalTradeRisk(grades, forecasts, now);
    renderFullscreenTradeEstimate(summary, isShown());
  });
  const plot = $('live-chart')!.parentElement!;
  chart.layer(
    tradeGradesLayer({
      read: () => (isShown() ? summary : undefined),
      levelSides: () => panel.tradeLevelSides?.() ?? [],
      placed(place) {
        shown = place;
        menu.place(place?.geometry.consensusControl);
        plot.style.setProperty('--journal-grades', `${place?.geometry.candleLeft ?? 0}px`);
      },
    }),
  );
}
