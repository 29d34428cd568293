import { type ChartFocus, createChartFocus } from '../../journal/chart/focus';
import { journalFocusLayer } from '../../journal/chart/focus-layer';
import { drawFocusTexts } from '../../journal/chart/focus-texts';
import type { ChoiceChange } from '../../journal/panel/choices';
import type { JournalPass } from '../../journal/pass/record';
import { createAudioBar } from '../../journal/speech/audio-bar';
import { createSpeechEngine } from '../../journal/speech/engine';
import { setupJournalAudioSelection } from '../../journal/speech/filter-menu';
import { createJournalPlayer, type JournalPlayer } from '../../journal/speech/player';
import { createReport } from '../../journal/speech/report/build';
import { voiceSnapshot } from '../../journal/speech/take-pass';
import type { LiveReading } from '../../journal/speech/types';
import { $ } from '../../shell/lookup';
import type { Panel } from '../panel';

declare module '../panel' {
  interface Panel {
    /** What the chart leads the trader's eye to: whoever has something to show there offers it. */
    chartFocus?: ChartFocus;
    journalPlayer?: JournalPlayer;
    /** What the live market is worth saying; asked only while the journal is read in real time. */
    realtimeReading?(pass: JournalPass): LiveReading | undefined;
    /** Another speaker takes the voice of the journal, or gives it back. */
    suspendJournalAudio?(on: boolean): void;
  }
}

/** Changes after which what was said no longer holds. */
const restarting: readonly ChoiceChange[] = ['rewardRisk', 'duration', 'waves', 'squeeze', 'targets'];

/** Connects the voice of the journal, and shows on the chart what it speaks of. */
export function wireJournalSpeech(panel: Panel): void {
  const { chart, journal, journalChoices: choices, journalLists: lists, journalReaders: readers } = panel;
  if (!chart || !journal || !choices || !lists) {
    for (const id of ['chart-journal-audio-toggle', 'chart-journal-arguments-toggle']) $(id)!.hidden = true;
    return;
  }
  wireFocus(panel);

  const engine = createSpeechEngine();
  const selection = setupJournalAudioSelection({
    $,
    settings: panel.settings,
    changed() {
      player.filterChanged();
      // The live reading holds only the sections that were ticked at its pass.
      if (player.mode === 'realtime') panel.scheduleRender();
    },
  });
  const player = createJournalPlayer({
    engine,
    report: createReport(readers),
    show: lists.speaking,
    included: selection.includes,
    changed(state) {
      selection.setMode(state.mode);
      draw(state);
    },
    takeAudioFocus: () => readers.takeAudioFocus?.(),
    translator: () => readers.newsTranslator,
  });
  function announce(): void {
    const news = player.mode && readers.announcements?.(player.mode === 'realtime');
    if (news) player.announce(news);
  }
  const draw = createAudioBar($, {
    toggle(mode) {
      player.toggle(mode);
      if (mode !== 'arguments') {
        lists.clear();
        announce();
      }
      panel.scheduleRender();
    },
    togglePause: player.togglePause,
    step(delta) {
      // A pressed argument would keep the chart from showing the next part.
      lists.clear();
      player.step(delta);
    },
  });
  draw(player.state);
  // On the phone the tools of the chart are folded away: what is being read stays under the candles.
  if (panel.mode.android)
    $('live-chart')!.parentElement!.after($('market-chart-audio-navigation')!, $('chart-focus-texts')!);
  panel.journalPlayer = player;
  panel.suspendJournalAudio = player.suspend;
  panel.journalPredictionsVisible = () => choices.read().projection || player.mode !== undefined;

  journal.demand('speech', () => player.mode !== undefined);
  journal.demand('realtime', () => player.mode === 'realtime');
  let contract: string | undefined;
  // What was said of one replay isn't judged by the prices of another.
  journal.onReset(() => panel.replayMarket && player.reset({ pause: true }));
  journal.view('speech', pass => {
    const { market } = pass;
    const { now, replay } = market;
    const name = market.contract?.name ?? contract;
    if (contract !== undefined && name !== contract) player.reset({ pause: true });
    contract = name;
    const live = player.mode === 'realtime' ? panel.realtimeReading?.(pass) : undefined;
    player.take(voiceSnapshot(pass, live), { now, replay });
    if (replay) announce();
  });
  choices.onChange(change => {
    if (restarting.includes(change)) player.reset();
  });
  panel.ticks.add(1000, 70, 'speech', () => {
    engine.watch();
    announce();
  });
  panel.onPageHide('speech', () => player.reset());
}

function wireFocus(panel: Panel): void {
  const chart = panel.chart!;
  const focus = createChartFocus({
    forecastsVisible: () => panel.displayToggles?.chartForecastVisible ?? true,
    // A trade is about to be placed at the price; the journal only points at something.
    toLive: tool => (tool === 'journal' ? chart.navigation.toLive() : chart.recenterChart()),
    requestChart: panel.scheduleChartRender,
  });
  panel.chartFocus = focus;
  panel.showOnChart = focus.show;
  chart.hook('journal', ({ now, endTime }) => void focus.choose(now, endTime === undefined));
  chart.layer({
    ...journalFocusLayer(() => focus.shown),
    // Without a drawing, as on a day to come, there is nothing to explain.
    after: layout => drawFocusTexts($, layout && focus.shown.cue),
  });
}
