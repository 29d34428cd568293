/*
 * Runs the agenda dialog: it loads the sources for the chosen period, merges them into rows and
 * draws them. Controls change the date, the preferences or the page, then lead to draw, which
 * reads all sources afresh. Loading runs beside this: each load aborts the one before, and only
 * the latest may report its outcome. Conferences and preferences are shared values whose changes
 * also lead back to drawing.
 */
import { nothing, render } from 'lit-html';
import { calendarDate } from '../../../market-time/time/wall-time';
import type { StorageArea } from '../../../shell/host';
import type { Lookup } from '../../../shell/lookup';
import { paintText } from '../../../shell/paint';
import type { Settings } from '../../../shell/settings';
import { createSharedChoice } from '../../../shell/shared-choice';
import { createSharedValue } from '../../../shell/shared-value';
import { bulkArea } from '../../../shell/storage/bulk-area';
import { fieldsOf } from '../../../shell/values/records';
import type { HistoryReport } from '../calendar-data';
import { newYorkDay } from '../dates';
import type { CalendarEvent } from '../types';
import { agendaRow, monthGrid } from './agenda-view';
import { setupConferenceForm } from './conference-form';
import type { ConferenceEntry } from './conferences';
import {
  type AgendaOrder,
  calendarEvents,
  type EarningsEntry,
  type EntryDraft,
  type EntryType,
  sortCalendarEvents,
} from './entries';
import { type CalendarNewsRecord, createNewsArchive } from './news-archive';
import { type AgendaView, agendaViews, calendarPeriod, lastDay, shiftCalendarDate } from './periods';

/** Where the agenda comes from. A loader brings its source up to date for some New York dates. */
export interface MarketCalendarSources {
  economy(): readonly CalendarEvent[];
  earnings(): readonly EarningsEntry[];
  news?(): readonly CalendarNewsRecord[];
  corporate?(): readonly EntryDraft[];
  /** The clock of a running replay. */
  replayTime(): number | undefined;
  /**
   * Both dates are included. The signal aborts when another load starts or the dialog closes.
   */
  loadEconomy(from: string, to: string, signal: AbortSignal): Promise<HistoryReport | undefined>;
  /**
   * Only a failure of this and the following loaders counts; their results are ignored.
   */
  loadEarnings(from: string, to: string): unknown;
  loadNews?(): unknown;
  loadCorporate?(from: string, to: string): unknown;
}

const conferencesKey = 'marketCalendarConferences';
const pageSize = 50;
const orders: readonly AgendaOrder[] = ['importance', 'time', 'latest'];

/** Kinds of entries that are younger than some stored choices. */
const laterTypes: readonly string[] = ['dividend', 'corporate'] satisfies EntryType[];

interface Preferences {
  view: AgendaView;
  sort: AgendaOrder;
  types: readonly string[];
}

function readPreferences(value: unknown, offered: readonly string[]): Preferences {
  const { view, sort, types, corporateTypesVersion } = fieldsOf(value);
  // Without a stored list every type is ticked. A stored ['news'] without a version also ticks
  // dividend and corporate, which it could not have named; with a version it ticks news alone.
  const isChosen = (type: string) =>
    !Array.isArray(types) || types.includes(type) || (!corporateTypesVersion && laterTypes.includes(type));
  return {
    view: agendaViews.find(one => one === view) ?? 'day',
    sort: orders.find(one => one === sort) ?? 'importance',
    types: offered.filter(isChosen),
  };
}

/**
 * A null entry fails the time check first, so its title is never read.
 */
const storedConferences = (stored: unknown): readonly ConferenceEntry[] =>
  Array.isArray(stored)
    ? stored.filter(entry => Number.isFinite(entry?.time) && typeof entry.title === 'string')
    : [];

/** Where the agenda keeps what it knows and what the trader has chosen. */
export interface AgendaStore {
  local: StorageArea;
  settings: Pick<Settings, 'add' | 'save'>;
}

/** Connects the dialog that gathers releases, results, conferences, corporate events and news in one agenda. */
export function setupMarketCalendar(
  get: Lookup,
  { local, settings }: AgendaStore,
  sources: MarketCalendarSources,
) {
  const dialog = get<HTMLDialogElement>('market-calendar-dialog')!;
  // The dialog may stand in a window of its own: what belongs to it is looked up inside it.
  const find = <Kind extends HTMLElement = HTMLElement>(name: string) =>
    dialog.querySelector<Kind>(`#market-calendar-${name}`)!;
  const date = find<HTMLInputElement>('date');
  const sort = find<HTMLSelectElement>('sort');
  const search = find<HTMLInputElement>('search');
  const refreshButton = find<HTMLButtonElement>('refresh');
  const types = [...find('types').querySelectorAll('input')];
  // In the order of agendaViews, since a click finds its view by the tab's index.
  const tabs = agendaViews.map(view => find<HTMLButtonElement>(view));
  const news = createNewsArchive(bulkArea(local), () => sources.news?.() ?? []);

  const conferences = createSharedValue(local, conferencesKey, storedConferences, draw);
  const preferences = createSharedChoice(settings, {
    name: 'agenda',
    key: 'marketCalendarPreferences',
    parse: stored =>
      readPreferences(
        stored,
        types.map(({ value }) => value),
      ),
    // The version marks that the later types were on offer, so unticking them now lasts.
    store: chosen => ({ ...chosen, corporateTypesVersion: 1 }),
    own: ['view'],
    changed: show,
  });

  // The number of rows to draw. It grows by a page at a time and goes back to one page when the
  // date, the search or a preference changes.
  let shown = pageSize;
  let feedMessage = '';
  // Belongs to the latest load. The first one is never used, but lets load abort without a check.
  let loading = new AbortController();

  function draw(): void {
    // Makes draw harmless to call at any moment, and keeps an invalid date from calendarPeriod,
    // which would throw.
    if (!dialog.open || calendarDate(date.value) === undefined) return;
    const { view, sort: order, types: ticked } = preferences.value;
    const period = calendarPeriod(date.value, view);
    const wanted = search.value.trim().toLocaleLowerCase('fr');
    const all = calendarEvents({
      economy: sources.economy(),
      earnings: sources.earnings(),
      corporate: sources.corporate?.(),
      news: news.records,
      conferences: conferences.value,
      replayTime: sources.replayTime(),
    });
    // ISO dates compare correctly as text, and the end is excluded: a week from 2025-06-09 to
    // 2025-06-16 stops at the 15th. An empty search matches everything.
    const entries = sortCalendarEvents(
      all.filter(
        ({ date: day, type, title, symbol, source }) =>
          day >= period.start &&
          day < period.end &&
          ticked.includes(type) &&
          [title, symbol, source].join(' ').toLocaleLowerCase('fr').includes(wanted),
      ),
      order,
    );
    const state = feedMessage || 'Données des flux chargés';
    paintText(
      find('status'),
      `${period.start} → ${lastDay(period.end)} · New York · ${entries.length} événement(s) · ${state}`,
    );
    find('empty').hidden = entries.length > 0;
    // With 50 matches and 50 rows shown the button is hidden; the 51st brings it up.
    find('more').hidden = entries.length <= shown;
    render(
      entries.slice(0, shown).map(entry => agendaRow(entry, removeConference)),
      find('rows'),
    );
    const grid = find('month-grid');
    grid.hidden = view !== 'month';
    const today = newYorkDay(Date.now());
    // The grid gets all matching entries, not just the rows shown. In other views `nothing`
    // empties it.
    render(view === 'month' ? monthGrid(period, entries, today, openDay) : nothing, grid);
  }

  function openDay(day: string): void {
    // The date goes first, because the change of view draws with it.
    date.value = day;
    chooseView('day');
  }

  async function load(): Promise<void> {
    // Aborting and replacing the controller come before the first wait, so an older load can tell
    // that it has been overtaken.
    loading.abort();
    const current = new AbortController();
    loading = current;
    refreshButton.disabled = true;
    feedMessage = 'Actualisation…';
    draw();
    let outcome: string;
    try {
      const { start, end } = calendarPeriod(date.value, preferences.value.view);
      // The period's end is the day after it, while the loaders expect the last day itself.
      const last = lastDay(end);
      // One failing source doesn't stop the others. The async wrapper turns an error thrown at
      // once by one of these loaders into a rejection, so it is counted like the rest.
      const settled = await Promise.allSettled([
        sources.loadEconomy(start, last, current.signal),
        ...[
          () => sources.loadEarnings(start, last),
          () => sources.loadNews?.(),
          () => sources.loadCorporate?.(start, last),
        ].map(async run => run()),
      ]);
      const [economy] = settled as [PromiseSettledResult<HistoryReport | undefined>];
      // The economic loader can succeed as a whole and still list periods that failed, which also
      // makes the data partial.
      const isPartial =
        settled.some(({ status }) => status === 'rejected') ||
        (economy.status === 'fulfilled' && Boolean(economy.value?.failures.length));
      outcome = isPartial
        ? 'Certaines sources ou périodes sont indisponibles · données reçues affichées'
        : 'Sources actualisées · horaires futurs selon disponibilité';
    } catch (error) {
      outcome = (error as Error).message;
    }
    // A later load or the closing of the dialog has taken over the message and the button, so this
    // one must touch neither.
    if (current.signal.aborted) return;
    feedMessage = outcome;
    refreshButton.disabled = false;
    draw();
  }

  /** Draws the agenda anew from its first row. */
  function show({ view, sort: order, types: ticked }: Preferences): void {
    shown = pageSize;
    for (const tab of tabs) {
      const isChosen = tab.dataset.calendarView === view;
      tab.setAttribute('aria-selected', String(isChosen));
      // Only the chosen tab is reached with the Tab key; the arrow keys lead to the others.
      tab.tabIndex = isChosen ? 0 : -1;
    }
    find('content').setAttribute('aria-labelledby', `market-calendar-${view}`);
    sort.value = order;
    for (const box of types) box.checked = ticked.includes(box.value);
    draw();
  }
  const chooseView = (view: AgendaView) => preferences.change({ ...preferences.value, view });

  // Filters the list as it stands, so a conference that another window has added is kept.
  const removeConference = (id: string) => conferences.change(list => list.filter(entry => entry.id !== id));

  /** Goes to another date or view; the rows start again and their sources are asked. */
  function go(): void {
    shown = pageSize;
    void load();
  }

  function connectTabs(): void {
    tabs.forEach((tab, index) => {
      tab.addEventListener('click', () => {
        chooseView(agendaViews[index]);
        void load();
      });
      tab.addEventListener('keydown', event => {
        const steps: Record<string, number> = {
          ArrowRight: index + 1,
          ArrowLeft: index - 1,
          Home: 0,
          End: tabs.length - 1,
        };
        // Other keys keep their usual effect.
        if (!(event.key in steps)) return;
        event.preventDefault();
        // Wraps at both ends: right of the last tab the remainder is 0, and left of the first it
        // is -1, which `at` reads as the last.
        const next = tabs.at(steps[event.key] % tabs.length)!;
        next.click();
        next.focus();
      });
    });
  }

  function connectFields(): void {
    const shift = (direction: 1 | -1) => () => {
      if (calendarDate(date.value) !== undefined)
        date.value = shiftCalendarDate(date.value, preferences.value.view, direction);
      go();
    };
    find('previous').addEventListener('click', shift(-1));
    find('next').addEventListener('click', shift(1));
    find('today').addEventListener('click', () => {
      date.value = newYorkDay(Date.now());
      go();
    });
    date.addEventListener('change', () => {
      // A half-typed or emptied date leaves the agenda as it is.
      if (calendarDate(date.value) !== undefined) go();
    });
    for (const control of [sort, ...types])
      control.addEventListener('change', () => {
        // Sorting and ticking work on data already loaded, so no load follows.
        preferences.change({
          ...preferences.value,
          sort: sort.value as AgendaOrder,
          types: types.filter(({ checked }) => checked).map(({ value }) => value),
        });
      });
    search.addEventListener('input', () => {
      shown = pageSize;
      draw();
    });
    find('more').addEventListener('click', () => {
      shown += pageSize;
      draw();
    });
    refreshButton.addEventListener('click', () => void load());
  }

  date.value = newYorkDay(Date.now());
  connectTabs();
  connectFields();
  // A typed conference moves the agenda to its day. An import passes no day, so the date stays.
  setupConferenceForm(find, conferences, day => {
    if (day) date.value = day;
    draw();
  });
  get('chart-open-market-calendar')!.addEventListener('click', () => {
    if (!dialog.open) dialog.showModal();
    // Stored headlines are drawn as soon as they are read, without waiting for the load.
    void news.restore().then(draw);
    void load();
  });
  dialog.addEventListener('close', () => {
    loading.abort();
    // The aborted load returns before it would enable the button, so this is done here.
    refreshButton.disabled = false;
  });
  void conferences.load().catch(() => {});

  return {
    /** Collects new headlines, and draws the agenda again while it is open. */
    refresh(): void {
      // Headlines are collected even while the dialog is closed; draw then returns at once.
      void news.collect().then(draw);
    },
    /** The agenda is open: the news feeds go on for it. */
    get active() {
      return dialog.open;
    },
  };
}

/** The agenda of a window. */
export type MarketCalendar = ReturnType<typeof setupMarketCalendar>;
