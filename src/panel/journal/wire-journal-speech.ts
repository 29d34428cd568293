import { publicationIdentity } from '../../calendar-macro/calendar/event-names';
import type { TimedEvent } from '../../calendar-macro/calendar/types';
import { economicReleaseValues } from '../../calendar-macro/calendar/values';
import { type ChartFocus, createChartFocus } from '../../journal/chart/focus';
import { journalFocusLayer } from '../../journal/chart/focus-layer';
import { drawFocusTexts } from '../../journal/chart/focus-texts';
import type { ChoiceChange } from '../../journal/panel/choices';
import type { JournalPass } from '../../journal/pass/record';
import { createAudioBar } from '../../journal/speech/audio-bar';
import { createSpeechEngine } from '../../journal/speech/engine';
import { setupJournalAudioSelection } from '../../journal/speech/filter-menu';
import { createJournalPlayer, type JournalPlayer } from '../../journal/speech/player';
import { importantLivePublication, newsLife } from '../../journal/speech/realtime/news';
import { createReport } from '../../journal/speech/report/build';
import { voiceSnapshot } from '../../journal/speech/take-pass';
import type { JournalAnnouncements, LiveReading, PublishedRelease } from '../../journal/speech/types';
import { missing } from '../../shell/formats';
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
const impactStars: Readonly<Partial<Record<TimedEvent['impact'], number>>> = { High: 4, Medium: 3 };

/** Connects the voice of the journal, and shows on the chart what it speaks of. */
export function wireJournalSpeech(panel: Panel): void {
  const { chart, journal, journalChoices: choices, journalLists: lists, journalReaders: readers } = panel;
  if (!chart || !journal || !choices || !lists) {
    for (const id of ['chart-journal-audio-toggle', 'chart-journal-arguments-toggle']) $(id)!.hidden = true;
    return;
  }
  wireFocus(panel);
  readers.announcements ??= realtime => readAnnouncements(panel, realtime);

  const engine = createSpeechEngine();
  const selection = setupJournalAudioSelection({
    $,
    settings: panel.settings,
    changed: () => player.filterChanged(),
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
    step: player.step,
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
    toLive: chart.navigation.toLive,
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

/** What the economic calendar alone can announce: its next events and, live, its fresh results. */
function readAnnouncements(panel: Panel, realtime: boolean): JournalAnnouncements | undefined {
  const { economicCalendar: calendar, replayMarket } = panel;
  if (!calendar || (!replayMarket && !panel.market?.contract)) return undefined;
  const time = replayMarket?.replayTime ?? Date.now();
  const replay = replayMarket !== undefined;
  const events = calendar.upcomingAnnouncements(time, !replay).map(rated);
  if (!realtime || replay) return { time, replay, events };
  const news = calendar
    .getEvents()
    .filter(event => event.time <= time && time - event.time < newsLife)
    .filter(event => importantLivePublication(rated(event)))
    .map(readRelease);
  return { time, replay, events, news };
}

const rated = (event: TimedEvent) => ({ ...event, stars: impactStars[event.impact] ?? 2 });

function readRelease(event: TimedEvent): PublishedRelease {
  const { time, title, currency, source, unit } = event;
  const [forecast, , actual] = economicReleaseValues(event).map(text =>
    text === missing ? undefined : text,
  );
  return {
    ...{ kind: 'macro', time, title, currency, source, actual, forecast },
    identity: publicationIdentity(event),
    unit: unit ?? undefined,
    // Whoever interrupts the reading is important.
    stars: Math.max(4, rated(event).stars),
  };
}
