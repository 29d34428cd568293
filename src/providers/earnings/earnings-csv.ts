/*
 * Turns the text of an earnings calendar into events. The header is matched against known
 * spellings to find where each column stands, then each record is read through those positions. A
 * record with an unusable ticker or date is dropped alone, while a header without these two
 * columns fails the whole file. The time cell decides the rest: an exact time gives an event of
 * one millisecond, anything else one that spans the New York day.
 */
import { calendarDay, inNewYork } from '../../market-time/time/clock';
import { calendarDate, newYorkWallTime } from '../../market-time/time/wall-time';
import { readCsv } from '../../shell/values/csv';
import {
  type EarningsEvent,
  earningNumber,
  earningSlot,
  letters,
  slots,
  unknownSlot,
} from './earnings-event';

/** Reads a file of comma-separated values: records of trimmed fields. */
export function csv(text: string): string[][] {
  return readCsv(text.replace(/^\uFEFF/, '')).rows;
}

/**
 * Spellings must be in the form that `letters` leaves, lower-case a to z only: "Report Date" is
 * found as "reportdate". An entry with a space, capital or digit would never match.
 */
const columns = {
  symbol: ['symbol', 'ticker'],
  date: ['reportdate', 'date'],
  time: ['time', 'heure', 'hour', 'timeoftheday'],
  name: ['name', 'company'],
  status: ['status', 'statut'],
  forecast: ['forecast', 'forecasteps'],
  consensus: ['consensus', 'estimate', 'estimatedeps', 'epsestimate'],
  actual: ['actual', 'reportedeps', 'resultat'],
  currency: ['currency', 'devise'],
};

/** An exact New York time; none on the night when the clocks change and a time is missing or comes twice. */
function exactTime(date: string, text: string): number | undefined {
  // Without a match `hours` is undefined. It is still text here, so "00" is truthy and midnight
  // counts as a time.
  const [, hours, minutes, seconds = '0'] = /^([01]\d|2[0-3]):([0-5]\d)(?::([0-5]\d))?$/.exec(text) ?? [];
  // 16:30 becomes minute 990 of the day.
  const time = hours ? newYorkWallTime(date, +hours * 60 + +minutes) : undefined;
  return time === undefined ? undefined : time + +seconds * 1000;
}

/** Reads an earnings calendar; rows without a sound ticker and date are left out. */
export function parseEarnings(text: string, source = 'CSV'): EarningsEvent[] {
  const [header = [], ...records] = csv(text);
  const names = header.map(letters);
  // A column that is absent gets -1, and `cell` then reads it as empty, like a field beyond the
  // end of a short record.
  const place = Object.fromEntries(
    Object.entries(columns).map(([column, known]) => [column, names.findIndex(name => known.includes(name))]),
  ) as Record<keyof typeof columns, number>;
  if (place.symbol < 0 || place.date < 0)
    throw new Error(
      'Calendrier invalide. Colonnes requises · symbol,date. Colonnes facultatives · time,name,status.',
    );

  return records.flatMap(record => {
    const cell = (column: keyof typeof columns) => record[place[column]] ?? '';
    const symbol = cell('symbol').toUpperCase();
    const date = cell('date');
    const day = calendarDate(date);
    if (!/^[A-Z0-9.-]{1,12}$/.test(symbol) || day === undefined) return [];
    const when = cell('time');
    const exact = exactTime(date, when);
    // An exact time has no letters to name a slot, so its minute decides: "16:30" gives AMC, "bmo"
    // gives BMO without a time.
    const slotCode = earningSlot(when, exact);
    // The end is exclusive. For a whole day it is the next date's midnight in New York, not 24
    // hours after the start, so days of 23 or 25 hours keep their true length.
    return {
      kind: 'earnings',
      symbol,
      name: cell('name') || symbol,
      date,
      source,
      time: exact ?? inNewYork(day, 0),
      end: exact === undefined ? inNewYork(day + calendarDay, 0) : exact + 1,
      dateOnly: exact === undefined,
      slotCode,
      slot: slotCode ? slots[slotCode] : unknownSlot,
      forecast: earningNumber(cell('forecast')),
      consensus: earningNumber(cell('consensus')),
      actual: earningNumber(cell('actual')),
      currency: /^[A-Z]{3}$/.test(cell('currency')) ? cell('currency') : undefined,
      status: cell('status') || (source === 'Alpha Vantage' ? 'Prévu' : 'Importé'),
    };
  });
}
