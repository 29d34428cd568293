import { safeNewsLink } from '../../calendar-macro/calendar/links';
import { statusText, summaryText } from '../../journal/panel/bias-lines';
import { createChartSummary } from '../../journal/panel/chart-summary';
import { connectChoiceControls } from '../../journal/panel/choice-controls';
import { type ChoiceLists, createChoiceLists } from '../../journal/panel/choice-lists';
import type { ChoiceChange } from '../../journal/panel/choices';
import type { OpenUnit } from '../../journal/panel/consensus-units';
import { createEventLog } from '../../journal/panel/event-log';
import { createLevelsView } from '../../journal/panel/levels-view';
import { createNewsDetails } from '../../journal/panel/news-details';
import { createOutlookView } from '../../journal/panel/outlook-view';
import { createJournalOverChart } from '../../journal/panel/over-chart';
import { createSqueezeLine } from '../../journal/panel/squeeze-line';
import { createUnitCards } from '../../journal/panel/unit-cards';
import type { Journal } from '../../journal/pass/journal';
import type { JournalPass } from '../../journal/pass/record';
import { riskHorizonForUnit } from '../../journal/sizing/reward-risk';
import type { ShowOnChart } from '../../journal/types';
import { setupBiasSettings } from '../../journal/weights/dialog';
import { guard } from '../../shell/guard';
import { $ } from '../../shell/lookup';
import { paintAttribute, paintHidden, paintText } from '../../shell/paint';
import { createSight } from '../../shell/sight';
import { makeInlineToolDetachable } from '../../shell/windows/floating-tools';
import type { Panel } from '../panel';

declare module '../panel' {
  interface Panel {
    /** The arguments that the journal lists; what is spoken wins over the one that is pressed. */
    journalLists?: ChoiceLists;
    /** The trader sees the journal, or has pressed an argument of it: its parts are worth drawing. */
    journalOpen?(): boolean;
    /** Shows on the chart what an argument of the journal speaks of. */
    showOnChart?: ShowOnChart;
    /** Opens the arguments of a unit of the consensus from the element that names it. */
    openConsensusUnit?: OpenUnit;
    /** Closes the journal over the chart when the chart no longer fills the screen. */
    closeChartJournal?(): void;
  }
}

/** Changes after which the pressed argument no longer means what it did. */
const releasing: readonly ChoiceChange[] = ['horizon', 'units', 'waves'];

/** Connects the page of the market journal: what the trader chooses there and what every pass writes there. */
export function wireJournalPanel(panel: Panel): void {
  const { journal, journalChoices: choices, mode } = panel;
  if (!journal || !choices) return;
  const lists = createChoiceLists(() => panel.showOnChart);
  const openUnit = () => panel.openConsensusUnit;
  panel.journalLists = lists;
  panel.syncRiskUnit = connectChoiceControls($, choices).syncRiskUnit;
  setupBiasSettings($, choices);
  choices.onChange(change => {
    if (releasing.includes(change)) lists.clear();
  });

  journal.view('levels', createLevelsView($, lists));
  journal.view('chart summary', createChartSummary({ $, openUnit }));
  const section = $<HTMLDetailsElement>('market-commentary')!;
  drawSection(panel, journal, lists, section);
  const log = createEventLog($('market-commentary-log')!);
  journal.view('events', log.follow);
  journal.view('pressed argument', lists.refresh);
  journal.onReset(() => {
    log.forget();
    lists.clear();
  });

  const openWindow = mode.android
    ? undefined
    : makeInlineToolDetachable(section, {
        title: $('market-commentary-title')!.textContent!.trim(),
        button: $<HTMLButtonElement>('market-commentary-detach')!,
        feedback: $('market-commentary-window-status')!,
      });
  const overChart = createJournalOverChart({ $, openWindow });
  // In a window that the chart fills anyway nothing is left behind.
  if (!mode.fullWindow) panel.closeChartJournal = overChart.followViewport;
}

/** Draws the journal itself: only what can be seen, or what a pressed argument shows on the chart meanwhile. */
function drawSection(panel: Panel, journal: Journal, lists: ChoiceLists, section: HTMLDetailsElement): void {
  const details = $<HTMLDetailsElement>('market-commentary-details')!;
  // Drawn once in any case: the page must not grow when the trader gets there.
  let isDrawn = false;
  const pane = $('market-technical-panel')!;
  const isSeen = () => section.open && (!isDrawn || sight.sees(section));
  const isShown = () => lists.isPressed || (isSeen() && !pane.hidden);
  panel.journalOpen = isShown;
  /** What comes into sight shows the last pass at once; parts of other features follow with the next one. */
  function drawLast(): void {
    panel.scheduleRender();
    const pass = isShown() ? journal.latest(panel.displayMarket(), Date.now()) : undefined;
    if (pass)
      for (const [name, draw] of Object.entries(parts)) guard(`journal view, ${name}`, () => draw(pass));
  }
  const sight = createSight(drawLast);
  sight.follow(section);
  sight.follow(pane);
  for (const element of [section, details]) element.addEventListener('toggle', drawLast);

  const drawNews = createNewsDetails({
    button: $('market-outlook-news-bias')!,
    list: $('market-outlook-news-items')!,
    safeLink: safeNewsLink,
  });
  const drawCards = createUnitCards($('market-commentary-frames')!, lists, sight);
  const parts: Record<string, (pass: JournalPass) => void> = {
    state(pass) {
      section.toggleAttribute('data-stale', !pass.market.live);
      paintText($('market-commentary-status')!, statusText(pass));
      const session = $('market-current-session')!;
      paintText(session, pass.session.line || 'Session horaire indisponible.');
      paintHidden(session, !pass.session.line);
      // Beside the tabs there is no room for all of it.
      paintAttribute(session, 'title', pass.session.line);
    },
    outlook: createOutlookView({
      $,
      lists,
      readers: panel.journalReaders,
      openUnit: () => panel.openConsensusUnit,
      squeezeLine: createSqueezeLine(() =>
        riskHorizonForUnit($<HTMLSelectElement>('chart-level-frame')!.value),
      ),
    }),
    news: ({ context }) => drawNews(context.news),
    units(pass) {
      if (!details.open && !lists.isPressed) return;
      paintText($('market-commentary-summary')!, summaryText(pass));
      drawCards(pass);
      isDrawn = true;
    },
  };
  // The state stands over all tabs.
  for (const [name, draw] of Object.entries(parts))
    journal.view(name, draw, name === 'state' ? isSeen : isShown);
}
