import { guard } from '../../shell/guard';
import type { StorageArea } from '../../shell/host';
import { calendarViewDates, historicalMonths } from './dates';
import { eventsWithin } from './event-lists';
import { mergePreferredCalendarEvents } from './preferred-events';
import { mergeCalendarSources } from './rows';
import { createMonthHistory } from './sources/months';
import { createPreferredRefresh, type PreferredResult, type RefreshOptions } from './sources/preferred';
import { failureText } from './sources/source-error';
import { createWeeklyCalendar } from './sources/weekly';
import type { CalendarEvent, PreferredSource, SupplementSource, TimedEvent } from './types';
import { isPublicationValue, publishesResult } from './values';

/** What the data need of the page that shows them. */
export interface CalendarDataCallbacks {
  area: StorageArea;
  /** A source below the preferred one and above all others. */
  supplementSource?: SupplementSource;
  /** The chart shows the publications. */
  isOnChart(): boolean;
  /** The dialog is open; with a period, or with chosen events only. */
  isDialogOpen(): boolean;
  isPeriodShown(): boolean;
  /** There are new events; `announce` is false when their reader draws them himself. */
  changed(announce: boolean): void;
  /** The state of the sources has changed. */
  drawn(): void;
}

/** How months of history are loaded. */
export interface HistoryOptions {
  signal?: AbortSignal;
  /** Hears of each month before it is loaded. */
  progress?(month: string): void;
  /** Try again what has failed a moment ago. */
  retry?: boolean;
}

/** What became of the months that were asked for. */
export interface HistoryReport {
  count: number;
  failures: { month: string; message: string }[];
  /** Months of which only the official US releases are known. */
  blsMonths: string[];
  preferred: PreferredResult;
}

const second = 1000;
/** How long a publication is expected to get its result. */
const resultWait = 30 * 60 * second;

const isPaid = ({ provider }: CalendarEvent) => provider === 'FXMacroData';
const awaitsResult = (event: CalendarEvent) =>
  !event.allDay && publishesResult(event) && !isPublicationValue(event.actual);

/** The publications of all sources in one list, kept fresh as long as somebody looks at them. */
export function createCalendarData(callbacks: CalendarDataCallbacks) {
  const { area, supplementSource, isOnChart, isDialogOpen, drawn } = callbacks;
  let all: TimedEvent[] = [];
  let active: TimedEvent[] = [];
  let dateOnly: CalendarEvent[] = [];
  let nextResults = 0;
  const months = createMonthHistory(area);
  const weekly = createWeeklyCalendar(area, () => merge(), drawn);
  const preferred = createPreferredRefresh(() => {
    merge();
    drawn();
  });
  const supplement = () => guard('calendar supplement', () => supplementSource?.readEvents()) ?? [];

  function merge(announce = true): void {
    const now = Date.now();
    const free = mergeCalendarSources(weekly.rows, months.archive, now);
    const completed = mergePreferredCalendarEvents(free, supplement(), now);
    const merged = mergePreferredCalendarEvents(completed.events, preferred.readEvents(), now);
    all = merged.events;
    active = all.filter(({ cancelled }) => !cancelled);
    dateOnly = [...completed.dateOnly, ...merged.dateOnly];
    callbacks.changed(announce);
  }

  /** Brings this week up to date when it is due or forced; a reader wants it even while nothing shows it. */
  async function refresh(force: boolean, reader: boolean): Promise<void> {
    if (!reader && !isOnChart() && !callbacks.isPeriodShown()) return;
    // A slow answer of one source holds up no result of the other.
    await Promise.all([refreshPreferredWeek(force), weekly.refresh(force)]);
  }

  function refreshPreferredWeek(force: boolean): Promise<PreferredResult> {
    const { from, to } = calendarViewDates('this-week', Date.now());
    return preferred.refresh(from, to, { force });
  }

  /** Looks for results of publications that are just out; called every second, it reads the sources twice a minute. */
  async function refreshResults(now: number, reader = false): Promise<void> {
    if (now < nextResults || weekly.loading || !(reader || isDialogOpen() || isOnChart())) return;
    const due = eventsWithin(active, now - resultWait + 1, now + 1);
    // Another source may have been first.
    const isPaidPending = due.some(event =>
      [event, ...(event.alternateSources ?? [])].some(copy => isPaid(copy) && awaitsResult(copy)),
    );
    // The free list can't tell what it doesn't hold.
    const isFreePending = due.some(
      event => awaitsResult(event) && (!isPaid(event) || event.alternateSources?.some(copy => !isPaid(copy))),
    );
    nextResults = now + (isPaidPending || isFreePending ? 30 : 60) * second;
    await Promise.all([refreshPreferredWeek(isPaidPending), weekly.refresh(isFreePending && !weekly.failed)]);
  }

  async function loadMonths(
    asked: readonly string[],
    { signal, progress, retry }: HistoryOptions,
  ): Promise<HistoryReport['failures']> {
    const failures: HistoryReport['failures'] = [];
    let changed = false;
    try {
      for (const month of asked) {
        signal?.throwIfAborted();
        progress?.(month);
        try {
          changed = (await months.load(month, { signal, retry })) || changed;
        } catch (error) {
          signal?.throwIfAborted();
          failures.push({ month, message: failureText(error, 'Connexion Forex Factory impossible.') });
          // An old copy may have come from the device all the same.
          changed = true;
        }
      }
      return failures;
    } finally {
      if (changed) merge();
    }
  }

  /** How the sources are, in words; nothing when there is nothing to say. */
  function sourceMessage(): string {
    const count = supplement().length;
    return [
      preferred.source && preferred.message,
      count && `EODHD · ${count} publication(s) en complément`,
      weekly.failed && 'Connexion Forex Factory indisponible ; annonces mémorisées conservées.',
    ]
      .filter(Boolean)
      .join(' · ');
  }

  return {
    /** The events that take place, by time. */
    getEvents: (): readonly TimedEvent[] => active,
    /** The same with the cancelled ones. */
    getAllEvents: (): readonly TimedEvent[] => all,
    /** Events of which only the date is known. */
    getDateOnlyEvents: (): readonly CalendarEvent[] => dateOnly,
    weekly,
    merge,
    refresh,
    refreshResults,

    sourceMessage,

    setPreferredSource(source: PreferredSource | undefined): void {
      const isOther = source !== preferred.source;
      if (isOther) preferred.replace(source);
      merge();
      drawn();
      // Its failures should be told now, not with the next look at the calendar.
      if (isOther && source) void guard('preferred calendar', () => refresh(true, false));
    },

    /** Loads the publications of the months that two New York dates (YYYY-MM-DD) lie in. Fails only when given up. */
    async loadHistory(from: string, to: string, options: HistoryOptions = {}): Promise<HistoryReport> {
      const refreshing: RefreshOptions = { signal: options.signal, force: options.retry };
      const asked = historicalMonths(from, to);
      // A year of the preferred source may take minutes.
      const [preferredResult, failures] = await Promise.all([
        preferred.refresh(from, to, refreshing),
        loadMonths(asked, options),
      ]);
      const blsMonths = asked.filter(months.isOfficialOnly);
      return { count: asked.length, failures, blsMonths, preferred: preferredResult };
    },

    /** Keeps the publications of a month page that the trader has saved; fails with a French message. */
    importHistory(month: string, html: string): void {
      months.importPage(month, html);
      merge(false);
    },

    /** Brings the week up to date for the macro figures and tells how the sources are. */
    async refreshForMacro(force: boolean) {
      await refresh(force, true);
      if (!force) await refreshResults(Date.now(), true);
      const hasPreferred = dateOnly.length > 0 || all.some(({ provider }) => provider === 'FXMacroData');
      return {
        failed: weekly.failed && (!preferred.source || preferred.failed || !hasPreferred),
        message: sourceMessage(),
        preferred: {
          enabled: Boolean(preferred.source),
          failed: preferred.failed,
          message: preferred.source ? preferred.message : '',
        },
        fallback: { source: 'Forex Factory/BLS', failed: weekly.failed },
      };
    },
  };
}

/** The data behind the economic calendar. */
export type CalendarData = ReturnType<typeof createCalendarData>;
