import { minuteLabel } from '../minutes/session-minutes';
import type { CalendarParts } from './calendar';
import { type Category, type Grouping, groups } from './choices';

/** The ticked values of each category; one without any keeps all its values. */
export type Filters = Partial<Record<Category | 'minute', ReadonlySet<number>>>;

/** What the trader chose in a dashboard's form. Dates are trading dates, or empty. */
export interface Selection {
  start: string;
  end: string;
  duration: string;
  /** Minutes of a candle; absent for a trailing window and without a duration. */
  width?: number;
  group: Grouping;
  filters: Filters;
}

/** The value of its grouping under which a period is counted; none for everything together. */
export type Bucket = number | undefined;

/** Where a period closed against its open. */
export type PeriodSide = 'bull' | 'bear' | 'neutral';

/** Tallies of each side by bucket. */
export type BySide<Tally> = Record<PeriodSide, Map<Bucket, Tally>>;

/** No tally yet on any side. */
export const emptySides = <Tally>(): BySide<Tally> => ({
  bull: new Map(),
  bear: new Map(),
  neutral: new Map(),
});

/** The side of a period. */
export const sideOf = (open: number, close: number): PeriodSide =>
  close > open ? 'bull' : close < open ? 'bear' : 'neutral';

/** Whether a filter lets a value through. */
export const passes = (filter: ReadonlySet<number> | undefined, value: number): boolean =>
  !filter?.size || filter.has(value);

const dateCategories = ['weekday', 'day', 'monthWeek', 'yearWeek', 'month'] as const;

/** Whether a date passes the filters of the calendar. */
export const dateMatches = (parts: CalendarParts, filters: Filters): boolean =>
  dateCategories.every(key => passes(filters[key], parts[key]));

/** The New York hour of a minute since the Globex open. */
export const hourOfSlot = (slot: number): number => (18 + Math.floor(slot / 60)) % 24;

/** Whether a candle starts in a ticked hour and at a ticked minute. */
export const slotMatches = (slot: number, { hour, minute }: Filters): boolean =>
  passes(hour, hourOfSlot(slot)) && passes(minute, Math.floor(slot % 60));

/** The bucket of a period of a date that starts at `slot`. */
export function bucketOf(group: Grouping, parts: CalendarParts, slot = 0): Bucket {
  if (group === 'slot') return slot;
  if (group === 'hour') return hourOfSlot(slot);
  return group === 'all' ? undefined : parts[group];
}

/** What the dates of one period share: their month, their week, or else each is its own period. */
export function periodKey(group: Grouping, date: string, parts: CalendarParts): string {
  if (group === 'month') return date.slice(0, 7);
  if (group === 'monthWeek') return `${date.slice(0, 7)} ${parts.monthWeek}`;
  return group === 'yearWeek' ? `${parts.isoYear} ${parts.yearWeek}` : date;
}

/** The name of a run of sessions. */
export const spanLabel = (first: string, last: string): string =>
  first === last ? first : `${first} → ${last}`;

/** The name of a candle. */
export const candleLabel = (date: string, slot: number, width: number): string =>
  `${date} · ${minuteLabel(slot, width < 1)} NY`;

/** The slots in which any side has a candle, rising. */
export function observedSlots(bySide: BySide<unknown>): number[] {
  const slots = Object.values(bySide).flatMap(tallies => [...tallies.keys()] as number[]);
  return [...new Set(slots)].sort((a, b) => a - b);
}

/** The rows of a table in their order; `whole` names the only one of everything together. */
export function bucketRows(
  { group, width = 1 }: Selection,
  bySide: BySide<unknown>,
  whole: string,
): [bucket: Bucket, label: string][] {
  if (group === 'all') return [[undefined, whole]];
  if (group === 'slot') return observedSlots(bySide).map(slot => [slot, minuteLabel(slot, width < 1)]);
  return groups[group].values.map(value => [value, groups[group].display(value)]);
}
