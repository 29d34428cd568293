import { calendarDay, dateText, minute } from '../../market-time/time/clock';
import type { BulkArea } from '../../shell/storage/bulk-area';
import { isSameList } from '../model/same-list';
import type { NewsArticle } from '../types';
import { openSeenNews } from './archive';
import { replayNewsAt } from './known-news';
import { createPastDays, type NewsDayLoader } from './past-days';

/** The news known at a time of a replay, and what the archive has to say about them. */
export interface ReplayNewsView {
  rows: readonly NewsArticle[];
  message: string;
}

/** The news of a replay: what was seen live, and the past days of a provider. */
export interface ReplayNews {
  capture(rows: readonly NewsArticle[]): void;
  /** `live` are the caller's own candidates; `fetchHistory` lets missing days be loaded. */
  read(
    time: number,
    live: readonly NewsArticle[],
    fetchHistory: boolean,
    minutes?: number,
    scope?: 'chart' | 'player',
  ): ReplayNewsView;
  /** Lets the days that failed or gave nothing be asked again. */
  retry(): void;
  dispose(): void;
}

/** What the archive needs. */
export interface ReplayNewsParts {
  storage: BulkArea;
  loadDay?: NewsDayLoader;
  redraw(): void;
  clock?(): number;
}

const mostDays = { chart: 7, player: 31 };
/** So many lists that were handed out are remembered: one for each view. */
const readers = 6;

const utcDay = (time: number) => Math.floor(time / calendarDay) * calendarDay;

/** Opens the news archive of a window. */
export function setupReplayNews({ storage, loadDay, redraw, clock = Date.now }: ReplayNewsParts): ReplayNews {
  const seen = openSeenNews(storage, clock, redraw);
  const past = createPastDays(loadDay, clock, redraw);
  let handedOut: (readonly NewsArticle[])[] = [];

  /** The views tell by a list's identity that they have nothing to do. */
  function steady(found: readonly NewsArticle[]): readonly NewsArticle[] {
    const rows = handedOut.find(list => isSameList(list, found)) ?? found;
    handedOut = [rows, ...handedOut.filter(list => list !== rows)].slice(0, readers);
    return rows;
  }

  function messageOf(wanted: readonly string[], isEmpty: boolean): string {
    if (wanted.includes(past.loading() ?? '')) return 'Chargement des nouvelles horodatées pour le Replay…';
    const told = wanted.map(date => past.days.get(date)?.message).find(Boolean);
    return told ?? (isEmpty ? 'Aucune nouvelle horodatée disponible pour la période choisie.' : '');
  }

  return {
    capture: seen.capture,
    retry: past.retry,
    dispose: past.dispose,
    read(time, live, fetchHistory, minutes = 1440, scope = 'player') {
      const from = time - Math.max(1, Number.isFinite(minutes) ? minutes : 1440) * minute;
      const count = Math.min(mostDays[scope], (utcDay(time) - utcDay(from)) / calendarDay + 1);
      const wanted = Array.from({ length: count }, (_, back) => dateText(utcDay(time) - back * calendarDay));
      if (fetchHistory) past.want(wanted, scope);
      const firstDate = dateText(utcDay(from));
      const loaded = [...past.days]
        .filter(([date]) => date >= firstDate && date <= wanted[0])
        .map(([, day]) => day.rows);
      const rows = steady(replayNewsAt(seen.records().concat(...loaded, live), time, from));
      return { rows, message: messageOf(wanted, !rows.length) };
    },
  };
}
