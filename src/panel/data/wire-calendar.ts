/*
 * Builds the economic calendar, the chart of a release's reaction, the release statistics and the
 * market agenda, and puts their entry points on the panel. A change of events flows from the
 * calendar to the statistics, the agenda, the reminders and the news. Other features are reached
 * through optional calls at the moment of use, because they may be built later or not at all.
 * Settings then restore the calendar, and two ticks keep it going.
 */
import { earlierDate, newYorkDay } from '../../calendar-macro/calendar/dates';
import {
  type EconomicCalendar,
  setupEconomicCalendar,
} from '../../calendar-macro/calendar/economic-calendar';
import type { EntryDraft } from '../../calendar-macro/calendar/markets/entries';
import {
  type MarketCalendar,
  setupMarketCalendar,
} from '../../calendar-macro/calendar/markets/market-calendar';
import type { HistoryReader } from '../../calendar-macro/calendar/reaction/minute-history';
import {
  type ReactionOptions,
  setupEconomicEventChart,
} from '../../calendar-macro/calendar/reaction/reaction-chart';
import type { ReactionItem } from '../../calendar-macro/calendar/reaction/reaction-item';
import { setupEconomicStats } from '../../calendar-macro/calendar/reaction/release-dialog';
import type { PreferredSource, SupplementSource } from '../../calendar-macro/calendar/types';
import { economicChartPublications, type PublicationCard } from '../../news/chart-economic-alerts';
import { $ } from '../../shell/lookup';
import { makeToolDetachable } from '../../shell/windows/floating-tools';
import type { Panel } from '../panel';

declare module '../panel' {
  interface Panel {
    economicCalendar?: EconomicCalendar;
    marketCalendar?: MarketCalendar;
    /** Shows how the market moved after a release or a news item. */
    openEconomicEventChart?(item: ReactionItem, options?: ReactionOptions): void;
    /** The cards of the publications that the trader is reminded of, at a time. */
    publicationCards?(now: number): PublicationCard[];

    /** The source whose events come first; `economicCalendar.syncPreferredSource` tells the calendar of news. */
    preferredEvents?: PreferredSource;
    /** Events that complete the calendar; `economicCalendar.syncPreferredSource` tells it of news. */
    supplementEvents?: SupplementSource;
    /** Dividends, splits and other corporate events for the agenda. */
    agendaCorporate?: { read(): readonly EntryDraft[]; load(from: string, to: string): unknown };
  }
}

/** Connects the economic calendar, the market's reactions to its releases and the agenda of the markets. */
export function wireCalendar(panel: Panel): void {
  const { mode, local, settings, ticks } = panel;
  // A detached table has neither chart nor dialogs.
  if (mode.detached) return;
  // Without a statistics history this resolves to undefined, which its readers have to accept.
  const history: HistoryReader = async options => panel.statisticsHistory?.statisticsHistory(options);

  const openChart = setupEconomicEventChart({
    market: panel.displayMarket,
    history,
    // Without an archive the window is simply empty, so the chart gets a list in either case.
    readMinuteWindow: async (window, signal) =>
      (await panel.nqArchive?.requestHistoricalMinuteWindow(window, signal)) ?? [],
  });
  panel.openEconomicEventChart = openChart;

  const calendar = setupEconomicCalendar({
    area: local,
    settings,
    supplementSource: { readEvents: () => panel.supplementEvents?.readEvents() ?? [] },
    scheduleChartRender: panel.scheduleChartRender,
    showChart: openChart,
    replayTime: () => panel.replayMarket?.replayTime,
    reminderFor: event => panel.publicationAlerts?.economicControl(event),
    // `drawStats` is a constant declared further down, so the calendar must not report a change
    // while it is still being set up.
    onEventsChanged() {
      drawStats();
      panel.marketCalendar?.refresh();
      panel.publicationAlerts?.refreshChoices();
      panel.newsTerminal?.update();
      // The panel is drawn again only for a live market with a contract; during a replay new
      // events do not ask for a pass.
      if (panel.market?.contract && !panel.replayMarket) panel.scheduleRender();
    },
  });
  panel.economicCalendar = calendar;
  panel.economicPublications = { read: calendar.getEvents, load: calendar.refreshForStats };
  // The reminders are read on each call, so the cards follow what the trader has chosen since.
  // Without the reminder feature the list is empty and no card can come from it.
  panel.publicationCards = now =>
    economicChartPublications(panel.publicationAlerts?.reminders() ?? [], calendar.getAllEvents(), now);
  panel.chart?.layer(calendar.lane);

  const drawStats = setupEconomicStats({
    showChart: openChart,
    market: panel.displayMarket,
    calendar,
    refreshEvents: () => void calendar.refreshForStats(),
    history,
  });
  wireAgenda(panel, calendar);
  // The tools stay fixed on Android. Elsewhere both dialogs must be in the page, as the lookups do
  // not check for null.
  if (!mode.android) {
    makeToolDetachable($<HTMLDialogElement>('economic-stats-dialog')!, ['chart-open-economic-stats']);
    makeToolDetachable($<HTMLDialogElement>('market-calendar-dialog')!, ['chart-open-market-calendar']);
  }

  settings.add({
    name: 'economic calendar',
    keys: ['chartEconomicCalendar'],
    restore({ chartEconomicCalendar }) {
      // All features are there by now, whatever the order in which they were built.
      if (panel.preferredEvents) calendar.setPreferredSource(panel.preferredEvents);
      // This belongs in `restore` and not in `follow`: each call would add a new listener, and one
      // change of earnings would then refresh the agenda several times.
      panel.earnings?.earningsChanges.addEventListener('change', () => {
        panel.marketCalendar?.refresh();
        panel.publicationAlerts?.refreshChoices();
      });
      // Only a stored `false` turns the calendar off; a setting that was never saved counts as on.
      calendar.restore(chartEconomicCalendar !== false);
    },
    follow: ({ chartEconomicCalendar }) => calendar.restore(chartEconomicCalendar !== false),
  });
  ticks.add(1000, 65, 'economic results', calendar.tick);
  ticks.add(60_000, 60, 'economic calendar', () => void calendar.refresh());
}

/**
 * Gives the agenda a reader and a loader for each kind of event. The readers fall back to an empty
 * list, so an absent feature leaves its kind blank without disturbing the others.
 */
function wireAgenda(panel: Panel, calendar: EconomicCalendar): void {
  panel.marketCalendar = setupMarketCalendar($, panel, {
    // Events known only by their date are kept apart by the calendar, and the agenda needs both
    // lists.
    economy: () => [...calendar.getAllEvents(), ...calendar.getDateOnlyEvents()],
    earnings: () => panel.earnings?.getEarnings() ?? [],
    news: () => panel.news?.agendaNews.read() ?? [],
    corporate: () => panel.agendaCorporate?.read() ?? [],
    replayTime: () => panel.replayMarket?.replayTime,
    async loadEconomy(from, to, signal) {
      await calendar.refreshForStats();
      const today = newYorkDay(Date.now());
      // History covers past days only. On 10 March a range from 3 to 14 March loads 3 to 10 March,
      // while a range that starts on the 10th or later loads none and relies on the refresh above.
      return from < today ? calendar.loadHistory(from, earlierDate(to, today), { signal }) : undefined;
    },
    loadEarnings: (from, to) => panel.earnings?.loadCalendarEarnings(from, to),
    loadNews: () => panel.news?.agendaNews.load(),
    loadCorporate: (from, to) => panel.agendaCorporate?.load(from, to),
  });
  const sources = $<HTMLDialogElement>('alpha-vantage-dialog');
  $('calendar-wsh-settings')!.addEventListener('click', () => {
    // `showModal` can throw on a dialog that is already open, hence the check. Where the page
    // lacks the dialog, the button does nothing.
    if (sources && !sources.open) sources.showModal();
  });
}
