import type { MarketState } from '../../feeds/types';
import { argumentCaptionLayer } from '../../journal/reasons/caption-layer';
import { journalReasonModel } from '../../journal/reasons/directional';
import { mergeJournalReasonFocus } from '../../journal/reasons/focus';
import { setupChartTradeReasons } from '../../journal/reasons/panel';
import { loadPastReasons } from '../../journal/reasons/past-reasons';
import { readReasons } from '../../journal/reasons/step';
import type { ConsensusUnitEntry, LogScope, PastProposal, TradeReasons } from '../../journal/reasons/types';
import { consensusUnitReasons } from '../../journal/reasons/unit-reasons';
import { realtimeEntryReferences } from '../../journal/speech/realtime/entry-references';
import { realtimeTechnicalReading } from '../../journal/speech/realtime/technical-reading';
import { journalTradeDurationMs } from '../../journal/trade/durations';
import { $ } from '../../shell/lookup';
import type { Panel } from '../panel';

/** The reasons of proposals in the consensus log, shown over the chart. */
export interface PastReasons {
  /** Shows those of a proposal; `trigger` gets the focus back. */
  open(entry: PastProposal, trigger: HTMLElement): void;
  /** The log shows another proposal, or none. */
  close(): void;
}

declare module '../panel' {
  interface Panel {
    /** What speaks for and against a trade now; nothing after 15 seconds. */
    tradeReasons?(market: MarketState | undefined, now: number): TradeReasons | undefined;
    /** The arguments of one unit of the consensus; after 15 seconds only its name. */
    unitReasons?(key: string, market: MarketState | undefined, now: number): ConsensusUnitEntry;
    pastReasons?: PastReasons;
    /** A market as the logs name it. */
    logScope?(market: MarketState): LogScope;
    /** Older bars were read for the reasons of a proposal: the chart may show its time now. */
    revealPastReasons?(entry: PastProposal): void;
  }
}

/** How old a reading of the journal may be that reasons come from. */
const readingLife = 15_000;

/** Shows the journal's arguments over the chart, and tells real-time speech what has just happened. */
export function wireJournalReasons(panel: Panel): void {
  const { chart, journal, journalChoices: choices, journalReaders: readers, mode, chartFocus: focus } = panel;
  if (!chart || !journal || !choices || !focus) return;
  journal.group('reasons', pass => readReasons(pass, readers));
  panel.entryReferences = realtimeEntryReferences;
  panel.realtimeReading = pass => realtimeTechnicalReading(pass, panel.journalPlayer?.includes);

  panel.tradeReasons = (market, now) => {
    const pass = journal.latest(market, now, readingLife);
    const { horizon, tradeMinutes } = choices.read();
    const asked = pass?.market.choices;
    const isSame = asked?.horizon === horizon && asked.tradeMinutes === tradeMinutes;
    const isOpen = journalTradeDurationMs(tradeMinutes, now) > 0;
    return pass?.reasons && isSame && isOpen ? journalReasonModel(pass.reasons) : undefined;
  };
  panel.unitReasons = (key, market, now) =>
    consensusUnitReasons(key, journal.latest(market, now, readingLife));

  const reasons = setupChartTradeReasons({
    $,
    read() {
      const market = panel.displayMarket();
      return panel.tradeReasons?.(market, market?.replayTime ?? Date.now());
    },
    onChange: panel.scheduleChartRender,
    detachable: !mode.android,
  });
  panel.tradeLevelSides = reasons.levelSides;
  journal.demand('predictions', () => reasons.detached);
  panel.onPageHide('trade reasons', reasons.dispose);

  // Before the journal's stage: there the focus is chosen from what is still ticked.
  chart.hook('lines', ({ market: state, now, endTime }) => {
    const visible = panel.displayToggles?.syncChartJournalPredictionsToggle() ?? false;
    const isRead = endTime === undefined && (visible || reasons.detached);
    const summary = isRead ? panel.journalGrades?.(state, now) : undefined;
    reasons.sync({ summary, state, now, visible, scope: state && panel.logScope?.(state) });
  });
  focus.merge(cue => mergeJournalReasonFocus(cue, reasons.focus()));
  focus.addLayers('past reasons', reasons.historyFocus);
  chart.layer({
    ...argumentCaptionLayer(() => focus.shown),
    after: () => reasons.position(panel.chartGrades?.().shown?.geometry),
  });

  panel.pastReasons = {
    open(entry, trigger) {
      reasons.openHistory(entry, trigger);
      if (entry.reasons?.length) return;
      void loadPastReasons(entry, {
        panel: reasons,
        market: panel.displayMarket,
        scopeOf: market => panel.logScope?.(market),
        relay: () => panel.relayHistory,
        reached: found => panel.revealPastReasons?.(found),
      });
    },
    close: reasons.closeHistory,
  };
}
