import { ndxConstituents } from '../../market-time/nasdaq-roster';
import { calendarDate } from '../../market-time/time/wall-time';

/** A record of an answer; nothing about its members is trusted. */
export type Fields = Record<string, unknown>;

/** A value that is a text. */
export const textOf = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined);

/** A value that names a real day as YYYY-MM-DD. */
export const dayOf = (value: unknown): string | undefined =>
  typeof value === 'string' && calendarDate(value) !== undefined ? value : undefined;

/** A record without its undefined members. */
export const present = <Value extends object>(record: Value): Value =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as Value;

/** Fails for a symbol outside the index. */
export function requireRosterSymbol(symbol: string): void {
  if (!ndxConstituents.some(([known]) => known === symbol))
    throw new Error('Choisis un titre du Nasdaq-100.');
}
