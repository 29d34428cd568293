import { calendarDay } from '../../../market-time/time/clock';
import { calendarDate } from '../../../market-time/time/wall-time';
import { withLock } from '../../../shell/locks';
import type { BulkArea } from '../../../shell/storage/bulk-area';
import { after } from '../../../shell/worker-clock';
import { newYorkDay } from '../dates';
import { webAddress } from '../links';

/** A headline that the agenda keeps. */
export interface CalendarNewsRecord {
  id?: string;
  provider?: string;
  /** Its name, where `provider` is a code. */
  providerName?: string;
  headline: string;
  /** Absent when only the day of publication is known. */
  time?: number;
  timePrecision?: string;
  /** What `time` tells: some sources don't say when they published. */
  timeBasis?: string;
  articleDate?: string;
  /** When it was collected: never its publication. */
  knownAt?: number;
  symbols?: readonly string[];
  link?: string;
  withdrawn?: boolean;
  tone?: string;
  importance?: number;
}

const storageKey = 'marketCalendarNewsArchive';
const mostRecords = 10_000;
const kept = 366 * calendarDay;
const longestHeadline = 2000;

const isDay = ({ timePrecision }: CalendarNewsRecord) => timePrecision === 'day';
const publicationDay = (item: CalendarNewsRecord) =>
  isDay(item) ? item.articleDate! : newYorkDay(item.time!);

/** The headlines of the last year: those that are kept, with the current ones over them. */
export function collectCalendarNews(
  saved: readonly CalendarNewsRecord[],
  current: readonly CalendarNewsRecord[],
  now: number,
): CalendarNewsRecord[] {
  if (!Number.isFinite(now)) return [];
  const [first, today] = [newYorkDay(now - kept), newYorkDay(now)];
  const isRecent = (item: CalendarNewsRecord) => {
    const { time, articleDate = '' } = item;
    if (!isDay(item)) return time! >= now - kept && time! <= now + 60_000;
    return calendarDate(articleDate) !== undefined && articleDate >= first && articleDate <= today;
  };
  const records = new Map<string, CalendarNewsRecord>();
  for (const item of [...saved, ...current]) {
    if (!item?.headline?.trim?.() || !isRecent(item)) continue;
    const { id, provider, headline, time, timePrecision, articleDate } = item;
    const moment = isDay(item) ? `day:${articleDate}` : time;
    const key = `${provider}:${id || item.link || headline}:${moment}`;
    const known = records.get(key);
    records.set(key, {
      id,
      provider,
      providerName: item.providerName ?? known?.providerName,
      headline: headline.slice(0, longestHeadline),
      ...(isDay(item) ? { articleDate } : { time }),
      timePrecision,
      timeBasis: item.timeBasis ?? known?.timeBasis,
      knownAt: item.knownAt ?? known?.knownAt,
      symbols: item.symbols ?? known?.symbols,
      link: webAddress(item.link) ?? known?.link,
      withdrawn: item.withdrawn === true,
      tone: item.tone ?? known?.tone,
      importance: item.importance ?? known?.importance,
    });
  }
  return Array.from(records.values(), item => ({ item, day: publicationDay(item) }))
    .sort(
      (a, b) =>
        (a.day === b.day ? 0 : a.day < b.day ? 1 : -1) ||
        Number(isDay(a.item)) - Number(isDay(b.item)) ||
        (b.item.time ?? 0) - (a.item.time ?? 0) ||
        a.item.headline.localeCompare(b.item.headline, 'fr'),
    )
    .slice(0, mostRecords)
    .map(({ item }) => item);
}

/** Keeps the headlines that the feeds have shown, so that past days of the agenda have theirs. */
export function createNewsArchive(area: BulkArea, readCurrent: () => readonly CalendarNewsRecord[]) {
  let records: CalendarNewsRecord[] = [];
  /** What was collected here and isn't stored yet. */
  let unsaved: CalendarNewsRecord[] = [];
  let saving: (() => void) | undefined;
  let restored: Promise<void> | undefined;

  function merge(current: readonly CalendarNewsRecord[]): void {
    const merged = collectCalendarNews(records, current, Date.now());
    // Record by record: the text of the whole list would weigh megabytes.
    const isKnown = (item: CalendarNewsRecord, at: number) =>
      JSON.stringify(item) === JSON.stringify(records[at]);
    if (merged.length === records.length && merged.every(isKnown)) return;
    records = merged;
    unsaved = collectCalendarNews(unsaved, current, Date.now());
    saving?.();
    saving = after(800, () => void withLock(storageKey, save).catch(() => {}));
  }

  /** Takes over what is stored by now, also by other windows, with the headlines that were collected here. */
  async function read(): Promise<void> {
    const found = (await area.get(storageKey))[storageKey];
    if (Array.isArray(found)) records = collectCalendarNews(found, unsaved, Date.now());
  }

  async function save(): Promise<void> {
    await read();
    const written = unsaved;
    await area.set({ [storageKey]: records });
    if (unsaved === written) unsaved = [];
  }

  return {
    get records(): readonly CalendarNewsRecord[] {
      return records;
    },
    /** Reads what earlier sessions and other windows have kept by now. */
    restore: (): Promise<void> => (restored = read().catch(() => {})),
    /** Adds the current headlines. */
    async collect(): Promise<void> {
      const current = readCurrent();
      if (!current.length) return;
      await (restored ?? this.restore());
      merge(current);
    },
  };
}
