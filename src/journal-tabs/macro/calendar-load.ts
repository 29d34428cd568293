import { newYorkDay } from '../../calendar-macro/calendar/dates';
import { calendarDay, minute } from '../../market-time/time/clock';
import { messageOf } from '../../shell/net/failures';
import type { TabContext } from '../strip/context';

type Failures = readonly { month: string; message: string }[];

/** The economic calendar, as far as the analyses load it. */
export interface CalendarLoader {
  refreshForMacro(force: boolean): Promise<{ failed: boolean; message: string }>;
  loadHistory(
    from: string,
    to: string,
    options: { signal: AbortSignal; retry: boolean; progress(month: string): void },
  ): Promise<{ failures: Failures }>;
}

/** What a tab says of its loads. */
export interface LoadTexts {
  loading: string;
  month(month: string): string;
  partial(failures: Failures): string;
  loaded: string;
  failed(reason: string): string;
}

/** What the loads of one tab need. */
export interface CalendarLoadNeeds {
  calendar: CalendarLoader;
  texts: LoadTexts;
  /** Begins the load of a source that tells of itself: it may take minutes. Never in a replay. */
  beside?(force: boolean): void;
  /** The status or the busy state has changed. */
  told(status: string, busy: boolean): void;
  /** There may be new publications. */
  arrived(): void;
}

/** The publications of a tab's window of days: one load at a time, and a superseded one says nothing. */
export interface CalendarLoad {
  readonly status: string;
  load(context: TabContext, days: number, force?: boolean): Promise<void>;
  /** Looks for new results, at most once a minute and not during a load. */
  refresh(): Promise<void>;
  stop(): void;
}

/** Makes the loads of one tab. */
export function createCalendarLoad({
  calendar,
  texts,
  beside,
  told,
  arrived,
}: CalendarLoadNeeds): CalendarLoad {
  let abort = new AbortController();
  let status = '';
  let warning = '';
  let isBusy = false;
  let refreshedAt = 0;

  function tell(text: string, busy: boolean): void {
    status = text;
    isBusy = busy;
    told(text, busy);
  }

  function stop(): void {
    abort.abort();
    abort = new AbortController();
    warning = '';
    tell('', false);
  }

  /** Gives the reason when the calendar failed. */
  async function refreshLive(force: boolean, signal: AbortSignal): Promise<string> {
    refreshedAt = Date.now();
    beside?.(force);
    const { failed, message } = await calendar.refreshForMacro(force);
    signal.throwIfAborted();
    return failed ? message : '';
  }

  function finish(failure: string, otherwise: string): void {
    tell(`${failure} ${warning}`.trim() || otherwise, false);
    arrived();
  }

  return {
    get status() {
      return status;
    },
    async load({ now, replay }, days, force = false) {
      stop();
      const { signal } = abort;
      tell(texts.loading, true);
      try {
        const failure = replay ? '' : await refreshLive(force, signal);
        const { failures } = await calendar.loadHistory(
          newYorkDay(now - days * calendarDay),
          newYorkDay(now),
          {
            signal,
            retry: force,
            progress: month => signal.aborted || tell(texts.month(month), true),
          },
        );
        signal.throwIfAborted();
        warning = failures.length ? texts.partial(failures) : '';
        finish(failure, texts.loaded);
      } catch (error) {
        if (!signal.aborted) finish('', texts.failed(messageOf(error, 'source indisponible')));
      }
    },
    async refresh() {
      if (isBusy || Date.now() - refreshedAt < minute) return;
      const failure = await refreshLive(false, abort.signal).catch(() => undefined);
      if (failure !== undefined)
        finish(failure, 'Publications actualisées · les données absentes restent signalées.');
    },
    stop,
  };
}
