import type { Contract, MarketState } from '../../feeds/types';
import { currentJournalEntryPolicy } from '../../journal/trade/current-policy';
import { createChartEntry } from '../../journal/trade/entry/chart-entry';
import { entryMarkerLayer } from '../../journal/trade/entry-marker-layer';
import type { ReadEntryReferences } from '../../journal/trade/realtime-trade';
import { createSignalMarks, type SignalMarks, signalLayer } from '../../journal/trade/signal-layer';
import type { JournalSignal } from '../../journal/trade/signal-marks';
import { entrySnapshot } from '../../journal/trade/snapshot';
import { createTradeStep } from '../../journal/trade/step';
import type { EntryOrderDecision, JournalTargets, TradeIdea } from '../../journal/trade/types';
import type { Panel } from '../panel';

declare module '../panel' {
  interface Panel {
    /** Buys and sells of strategies and automations on the chart: each adds its own. */
    chartMarks?: SignalMarks;
    /** The journal's own buy or sell on the chart. */
    chartSignal?(market: MarketState | undefined, now: number): JournalSignal | undefined;
    /** Whether a trade may be entered now and how, asked again just before its order is prepared. */
    entryPolicyFor?(
      idea: TradeIdea,
      market?: MarketState,
      decide?: (price: number, asOf: number) => EntryOrderDecision,
    ): EntryOrderDecision;
    /** The prices that an entry of real-time speech may wait for. */
    entryReferences?: ReadEntryReferences;
  }
}

/** How old a reading of the journal may be that a signal comes from. */
const readingLife = 15_000;

/** Lets the journal make its trade call, and marks its signals and its entry on the chart. */
export function wireJournalTrade(panel: Panel): void {
  const { chart, journal, journalChoices: choices, journalReaders: readers } = panel;
  if (!chart || !journal || !choices) return;
  const targets = (contract: Contract | undefined): JournalTargets =>
    panel.journalTargets?.settingsFor(contract) ?? {};
  const step = createTradeStep({
    readers,
    targets,
    references: (...question) => panel.entryReferences?.(...question),
    refresh: panel.scheduleRender,
  });
  journal.group('trade', step.read);
  journal.onReset(step.forget);

  const entry = createChartEntry(targets);
  journal.view('chart entry', entry.follow);
  journal.onReset(entry.forget);
  panel.entryPolicyFor = (idea, market = panel.displayMarket(), decide) => {
    const now = market?.replayTime ?? Date.now();
    const pass = journal.latest(market, now);
    return currentJournalEntryPolicy(pass && entrySnapshot(pass), idea, market, now, decide);
  };

  panel.chartSignal = (market, now) => {
    const { trade, grades } = journal.latest(market, now, readingLife) ?? {};
    if (!trade || !choices.read().chartSignals) return undefined;
    const player = panel.journalPlayer;
    if (player?.decision && grades?.decision) return { ...player.decision, audio: true };
    return trade.namedSignal ?? (player?.mode ? undefined : trade.signal);
  };
  panel.chartMarks = createSignalMarks();
  let signal: JournalSignal | undefined;
  let isEntryShown = false;
  chart.hook('journal', ({ market, now }) => {
    signal = panel.chartSignal?.(market, now);
    isEntryShown = panel.displayToggles?.syncChartJournalPredictionsToggle() ?? false;
  });
  chart.layer(
    signalLayer({
      focus: () => panel.chartFocus?.shown.cue,
      signal: () => signal,
      marks: panel.chartMarks,
    }),
  );
  chart.layer(
    entryMarkerLayer(({ market, now }) =>
      isEntryShown ? entry.marker(market, now, choices.read()) : undefined,
    ),
  );
}
