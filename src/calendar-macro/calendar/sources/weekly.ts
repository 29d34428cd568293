import { hour, minute } from '../../../market-time/time/clock';
import type { StorageArea } from '../../../shell/host';
import { calendarWeek } from '../dates';
import { mergeWeeklyPublications, normalizeCalendar, readCalendarRows, retainCalendarData } from '../rows';
import type { CalendarRow, TimedEvent } from '../types';
import { canReadForexFactoryPages, loadForexFactoryFeed, loadForexFactoryWeek } from './forex-factory';
import { CalendarSourceError } from './source-error';

const storageKey = 'economicCalendarForexFactory';

interface StoredWeeks {
  checkedAt: number;
  data: CalendarRow[];
  weekly?: CalendarRow[];
}

function readStored(value: unknown): StoredWeeks | undefined {
  const { checkedAt, data, weekly } = (value ?? {}) as Partial<StoredWeeks>;
  if (!Number.isFinite(checkedAt) || !Array.isArray(data)) return undefined;
  return {
    checkedAt: checkedAt!,
    data: readCalendarRows(data),
    weekly: Array.isArray(weekly) ? readCalendarRows(weekly) : undefined,
  };
}

const isOfWeek = (week: number) => (event: TimedEvent) => calendarWeek(event.time) === week;

/** The weekly list from the feed and the site's own page: either stands in for the other. */
async function readWeek(now: number): Promise<CalendarRow[]> {
  const week = calendarWeek(now);
  const page = canReadForexFactoryPages
    ? loadForexFactoryWeek(week).catch((): CalendarRow[] => [])
    : Promise.resolve([]);
  let feed: CalendarRow[];
  try {
    feed = await loadForexFactoryFeed();
    if (!normalizeCalendar(feed).some(isOfWeek(week)))
      throw new CalendarSourceError('Le flux Forex Factory ne couvre pas la semaine actuelle.');
  } catch (error) {
    const rows = await page;
    if (!rows.length) throw error;
    return rows;
  }
  const rows = mergeWeeklyPublications(feed, await page);
  if (!normalizeCalendar(rows).length) throw new CalendarSourceError('Flux hebdomadaire vide.');
  return rows;
}

/**
 * Keeps the publications of this week and of those before it. `changed` hears of new publications, `drawn` of
 * everything that a status line shows.
 */
export function createWeeklyCalendar(area: StorageArea, changed: () => void, drawn: () => void) {
  let rows: CalendarRow[] = [];
  let label = 'copie intégrée';
  let nextCheck = 0;
  let loading = false;
  let failed = false;

  /** Takes over what an earlier session has stored; tells until when that is fresh enough. */
  async function restore(now: number): Promise<number> {
    const found = await area.get(storageKey).catch((): Record<string, unknown> => ({}));
    const stored = readStored(found[storageKey]);
    if (!stored) return 0;
    rows = stored.data;
    const events = normalizeCalendar(stored.weekly ?? stored.data);
    const last = events.at(-1);
    const week = stored.weekly || !last ? events : events.filter(isOfWeek(calendarWeek(last.time)));
    if (week.length) label = 'dernière liste enregistrée';
    changed();
    const thisWeek = calendarWeek(now);
    const isCurrent =
      week.some(isOfWeek(thisWeek)) && stored.checkedAt <= now && calendarWeek(stored.checkedAt) === thisWeek;
    return isCurrent ? stored.checkedAt + hour : 0;
  }

  return {
    /** All publications kept, by the row. */
    get rows(): readonly CalendarRow[] {
      return rows;
    },
    /** Where the list of this week comes from. */
    get label() {
      return label;
    },
    get loading() {
      return loading;
    },
    get failed() {
      return failed;
    },
    /** Reads the week again when it is due, or at once when forced. */
    async refresh(force: boolean): Promise<void> {
      const now = Date.now();
      if (loading || (!force && now < nextCheck)) return;
      loading = true;
      try {
        if (!nextCheck) {
          const freshUntil = await restore(now);
          if (!force && freshUntil > now) {
            nextCheck = freshUntil;
            return;
          }
        }
        drawn();
        const read = await readWeek(now);
        rows = retainCalendarData(rows, read, now);
        label = 'Forex Factory';
        failed = false;
        nextCheck = Date.now() + hour;
        void area.set({ [storageKey]: { checkedAt: Date.now(), data: rows, weekly: read } }).catch(() => {});
        changed();
      } catch {
        failed = true;
        nextCheck = Date.now() + 10 * minute;
      } finally {
        loading = false;
        drawn();
      }
    },
  };
}
