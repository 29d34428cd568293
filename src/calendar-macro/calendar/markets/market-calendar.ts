import { nothing, render } from 'lit-html';
import { calendarDate } from '../../../market-time/time/wall-time';
import type { StorageArea } from '../../../shell/host';
import type { Lookup } from '../../../shell/lookup';
import { paintText } from '../../../shell/paint';
import { createSharedValue } from '../../../shell/shared-value';
import { bulkArea } from '../../../shell/storage/bulk-area';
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
  loadEconomy(from: string, to: string, signal: AbortSignal): Promise<HistoryReport | undefined>;
  loadEarnings(from: string, to: string): unknown;
  loadNews?(): unknown;
  loadCorporate?(from: string, to: string): unknown;
}

const preferencesKey = 'marketCalendarPreferences';
const conferencesKey = 'marketCalendarConferences';
const pageSize = 50;
const orders: readonly AgendaOrder[] = ['importance', 'time', 'latest'];

interface Preferences {
  view?: AgendaView;
  sort?: AgendaOrder;
  types?: readonly string[];
  corporateTypesVersion?: number;
}

const storedConferences = (stored: unknown): readonly ConferenceEntry[] =>
  Array.isArray(stored)
    ? stored.filter(entry => Number.isFinite(entry?.time) && typeof entry.title === 'string')
    : [];

/** Connects the dialog that gathers releases, results, conferences, corporate events and news in one agenda. */
export function setupMarketCalendar(get: Lookup, area: StorageArea, sources: MarketCalendarSources) {
  const dialog = get<HTMLDialogElement>('market-calendar-dialog')!;
  // The dialog may stand in a window of its own: what belongs to it is looked up inside it.
  const find = <Kind extends HTMLElement = HTMLElement>(name: string) =>
    dialog.querySelector<Kind>(`#market-calendar-${name}`)!;
  const date = find<HTMLInputElement>('date');
  const sort = find<HTMLSelectElement>('sort');
  const search = find<HTMLInputElement>('search');
  const refreshButton = find<HTMLButtonElement>('refresh');
  const types = [...find('types').querySelectorAll('input')];
  const tabs = agendaViews.map(view => find<HTMLButtonElement>(view));
  const news = createNewsArchive(bulkArea(area), () => sources.news?.() ?? []);

  const conferences = createSharedValue(area, conferencesKey, storedConferences, draw);

  let view: AgendaView = 'day';
  let shown = pageSize;
  let isEdited = false;
  let feedMessage = '';
  let loading = new AbortController();

  function draw(): void {
    if (!dialog.open || calendarDate(date.value) === undefined) return;
    const period = calendarPeriod(date.value, view);
    const wanted = search.value.trim().toLocaleLowerCase('fr');
    const ticked = new Set(types.filter(({ checked }) => checked).map(({ value }) => value));
    const all = calendarEvents({
      economy: sources.economy(),
      earnings: sources.earnings(),
      corporate: sources.corporate?.(),
      news: news.records,
      conferences: conferences.value,
      replayTime: sources.replayTime(),
    });
    const entries = sortCalendarEvents(
      all.filter(
        ({ date: day, type, title, symbol, source }) =>
          day >= period.start &&
          day < period.end &&
          ticked.has(type) &&
          [title, symbol, source].join(' ').toLocaleLowerCase('fr').includes(wanted),
      ),
      sort.value as AgendaOrder,
    );
    const state = feedMessage || 'Données des flux chargés';
    paintText(
      find('status'),
      `${period.start} → ${lastDay(period.end)} · New York · ${entries.length} événement(s) · ${state}`,
    );
    find('empty').hidden = entries.length > 0;
    find('more').hidden = entries.length <= shown;
    render(
      entries.slice(0, shown).map(entry => agendaRow(entry, removeConference)),
      find('rows'),
    );
    const grid = find('month-grid');
    grid.hidden = view !== 'month';
    const today = newYorkDay(Date.now());
    render(view === 'month' ? monthGrid(period, entries, today, openDay) : nothing, grid);
  }

  function openDay(day: string): void {
    date.value = day;
    chooseView('day');
    savePreferences();
    draw();
  }

  async function load(): Promise<void> {
    loading.abort();
    const current = new AbortController();
    loading = current;
    refreshButton.disabled = true;
    feedMessage = 'Actualisation…';
    draw();
    let outcome: string;
    try {
      const { start, end } = calendarPeriod(date.value, view);
      const last = lastDay(end);
      const settled = await Promise.allSettled([
        sources.loadEconomy(start, last, current.signal),
        ...[
          () => sources.loadEarnings(start, last),
          () => sources.loadNews?.(),
          () => sources.loadCorporate?.(start, last),
        ].map(async run => run()),
      ]);
      const [economy] = settled as [PromiseSettledResult<HistoryReport | undefined>];
      const isPartial =
        settled.some(({ status }) => status === 'rejected') ||
        (economy.status === 'fulfilled' && Boolean(economy.value?.failures.length));
      outcome = isPartial
        ? 'Certaines sources ou périodes sont indisponibles · données reçues affichées'
        : 'Sources actualisées · horaires futurs selon disponibilité';
    } catch (error) {
      outcome = (error as Error).message;
    }
    if (current.signal.aborted) return;
    feedMessage = outcome;
    refreshButton.disabled = false;
    draw();
  }

  function chooseView(chosen: AgendaView): void {
    view = chosen;
    shown = pageSize;
    for (const tab of tabs) {
      const isChosen = tab.dataset.calendarView === chosen;
      tab.setAttribute('aria-selected', String(isChosen));
      tab.tabIndex = isChosen ? 0 : -1;
    }
    find('content').setAttribute('aria-labelledby', `market-calendar-${chosen}`);
  }

  function savePreferences(): void {
    isEdited = true;
    const preferences: Preferences = {
      view,
      sort: sort.value as AgendaOrder,
      types: types.filter(({ checked }) => checked).map(({ value }) => value),
      corporateTypesVersion: 1,
    };
    void area.set({ [preferencesKey]: preferences }).catch(() => {});
  }

  function applyPreferences({
    view: chosen,
    sort: order,
    types: ticked,
    corporateTypesVersion,
  }: Preferences): void {
    if (orders.includes(order!)) sort.value = order!;
    const later: EntryType[] = ['dividend', 'corporate'];
    if (Array.isArray(ticked))
      for (const box of types)
        box.checked =
          ticked.includes(box.value) || (!corporateTypesVersion && later.includes(box.value as EntryType));
    if (agendaViews.includes(chosen!)) chooseView(chosen!);
  }

  async function restore(): Promise<void> {
    const stored = await area
      .get([preferencesKey, conferencesKey])
      .catch((): Record<string, unknown> => ({}));
    if (conferencesKey in stored) conferences.adopt(stored[conferencesKey]);
    if (!isEdited) applyPreferences((stored[preferencesKey] ?? {}) as Preferences);
    draw();
  }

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
        savePreferences();
        void load();
      });
      tab.addEventListener('keydown', event => {
        const steps: Record<string, number> = {
          ArrowRight: index + 1,
          ArrowLeft: index - 1,
          Home: 0,
          End: tabs.length - 1,
        };
        if (!(event.key in steps)) return;
        event.preventDefault();
        const next = tabs.at(steps[event.key] % tabs.length)!;
        next.click();
        next.focus();
      });
    });
  }

  function connectFields(): void {
    const shift = (direction: 1 | -1) => () => {
      if (calendarDate(date.value) !== undefined) date.value = shiftCalendarDate(date.value, view, direction);
      go();
    };
    find('previous').addEventListener('click', shift(-1));
    find('next').addEventListener('click', shift(1));
    find('today').addEventListener('click', () => {
      date.value = newYorkDay(Date.now());
      go();
    });
    date.addEventListener('change', () => {
      if (calendarDate(date.value) !== undefined) go();
    });
    for (const control of [sort, ...types])
      control.addEventListener('change', () => {
        shown = pageSize;
        savePreferences();
        draw();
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
  setupConferenceForm(find, conferences, day => {
    if (day) date.value = day;
    draw();
  });
  get('chart-open-market-calendar')!.addEventListener('click', () => {
    if (!dialog.open) dialog.showModal();
    void news.restore().then(draw);
    void load();
  });
  dialog.addEventListener('close', () => {
    loading.abort();
    refreshButton.disabled = false;
  });
  void restore();

  return {
    /** Collects new headlines, and draws the agenda again while it is open. */
    refresh(): void {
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
