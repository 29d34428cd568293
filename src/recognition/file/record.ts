import { calendarDay, minute } from '../../market-time/time/clock';
import { isSoundCandle } from '../search/shape';
import type { PatternCandle } from '../search/types';
import { type RecognitionZone, recognitionFileTime } from './stamps';

/** A line or an object of a file, by the names of its columns. */
export type FileRecord = Readonly<Record<string, unknown>>;

/** Takes a file's text piece by piece. */
export interface RecordParser {
  feed(text: string): void;
  finish(): void;
}

/** Whether a candle of a file begins with a minute that has come and holds together. */
export const isFileCandle = (candle: PatternCandle): boolean =>
  candle.time >= 0 &&
  candle.time <= Date.now() + calendarDay &&
  candle.time % minute === 0 &&
  isSoundCandle(candle) &&
  candle.l > 0;

/** No candle needs more characters: a longer line or token is a broken file, which must not be gathered in memory. */
export const longestRecord = 65_536;

/** The names that a column may have, the preferred one first. */
export const aliases = {
  time: ['time', 'timestamp', 'datetime', 'date time', 'date'],
  o: ['o', 'open', 'ouverture'],
  h: ['h', 'high', 'haut'],
  l: ['l', 'low', 'bas'],
  c: ['c', 'close', 'last', 'cloture', 'clôture'],
};

const plainName = (key: string) => key.trim().toLowerCase();

function withPlainNames(record: FileRecord): FileRecord {
  if (Object.keys(record).every(key => key === plainName(key))) return record;
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [plainName(key), value]));
}

function firstOf(record: FileRecord, names: readonly string[]): unknown {
  for (const name of names) {
    const value = record[name];
    if (value !== undefined && value !== null && value !== '') return value;
  }
  return undefined;
}

function priceOf(value: unknown): number {
  if (typeof value === 'string') return Number(value.replace(',', '.'));
  return typeof value === 'number' ? value : Number.NaN;
}

function candleOf(record: FileRecord, zone: RecognitionZone): PatternCandle {
  const { date, time: clock } = record;
  const isSplit = date && typeof clock === 'string' && /^\d\d?:/.test(clock);
  const time = recognitionFileTime(isSplit ? `${date} ${clock}` : firstOf(record, aliases.time), zone);
  const price = (names: readonly string[]) => priceOf(firstOf(record, names));
  const candle = { time, o: price(aliases.o), h: price(aliases.h), l: price(aliases.l), c: price(aliases.c) };
  if (!isFileCandle(candle)) throw new Error('horodatage à la minute et prix OHLC valides requis');
  return candle;
}

/** The candle of a file's record, counted from 0. A failure names the candle, in French. */
export function normalizeRecognitionRecord(
  record: FileRecord,
  index: number,
  { zone = 'NY' }: { zone?: RecognitionZone } = {},
): PatternCandle {
  try {
    return candleOf(withPlainNames(record ?? {}), zone);
  } catch (error) {
    throw new Error(`Bougie ${index + 1} : ${(error as Error).message}`);
  }
}
