import { minute } from '../../market-time/time/clock';
import type { NewsArticle } from '../types';

/** The headlines of one UTC day. */
export interface NewsDay {
  rows: readonly NewsArticle[];
  /** For the trader; empty when there is nothing to say. */
  message: string;
  /** When to ask again; a day without it is final. */
  retryAt?: number;
}

/** Brings the headlines of a UTC day YYYY-MM-DD. */
export type NewsDayLoader = (date: string, signal: AbortSignal) => Promise<NewsDay | undefined>;

const mostDays = 35;

/** The past days that were asked of a provider, one at a time. */
export function createPastDays(loadDay: NewsDayLoader | undefined, clock: () => number, loaded: () => void) {
  const days = new Map<string, NewsDay>();
  let running: { date: string; scope: string; stop: AbortController } | undefined;
  let isDisposed = false;

  async function load(date: string, scope: string): Promise<void> {
    const stop = new AbortController();
    running = { date, scope, stop };
    const later = (message: string) => ({ rows: [], message, retryAt: clock() + minute });
    const day = await loadDay!(date, stop.signal).then(
      answer => answer ?? later(''),
      () => later('Historique EODHD indisponible pour cette date.'),
    );
    if (stop.signal.aborted) return;
    days.set(date, day);
    if (days.size > mostDays) days.delete(days.keys().next().value!);
    running = undefined;
    loaded();
  }

  return {
    days: days as ReadonlyMap<string, NewsDay>,
    /** The day that is being loaded. */
    loading: () => running?.date,
    /** Starts on the first of these days that is missing; a reader calls back only a load of its own. */
    want(dates: readonly string[], scope: string): void {
      if (isDisposed || !loadDay) return;
      if (running && (running.scope !== scope || dates.includes(running.date))) return;
      running?.stop.abort();
      running = undefined;
      const due = dates.find(date => !days.has(date) || days.get(date)!.retryAt! <= clock());
      if (due) void load(due, scope);
    },
    retry(): void {
      for (const [date, { retryAt }] of days) if (Number.isFinite(retryAt)) days.delete(date);
    },
    dispose(): void {
      isDisposed = true;
      running?.stop.abort();
      running = undefined;
    },
  };
}
