/*
 * Defines the trader's conferences and reads them from CSV text. Each record passes through
 * conferenceTime, which the typed form uses too, so both ways share one rule for New York times.
 * Parsing gives either all conferences or an error that names the fault.
 */
import { newYorkWallTime } from '../../../market-time/time/wall-time';
import { csvRows } from '../../../shell/values/csv';
import { webAddress } from '../links';

/** A conference that the trader has added or imported. */
export interface ConferenceEntry {
  /**
   * Built from symbol, time and title on import, random for a typed conference.
   */
  id: string;
  title: string;
  symbol: string;
  time: number;
  date: string;
  importance: number;
  link?: string;
  details: string;
}

const levels: Record<string, number> = { high: 90, medium: 60, low: 30 };

/** The time of a New York date and clock ("2026-03-06", "08:30" or "08:30:15"); undefined when it isn't certain. */
export function conferenceTime(date: string, clock: string): number | undefined {
  // A clock that doesn't match, such as "8:30" or "24:00", leaves hours undefined. Midnight
  // passes, because "00" is a non-empty string.
  const [, hours, minutes, seconds = '0'] = clock.match(/^([01]\d|2[0-3]):([0-5]\d)(?::([0-5]\d))?$/) ?? [];
  // The wall time is asked in minutes since midnight: 08:30 gives 510.
  const time = hours ? newYorkWallTime(date, +hours * 60 + +minutes) : undefined;
  return time === undefined ? undefined : time + Number(seconds) * 1000;
}

function readImportance(text: string, row: number): number {
  // Empty text must be caught before Number, which would turn it into 0; it counts as medium, 60.
  // "75" stays 75, and "abc" becomes NaN, which fails both comparisons below and is refused.
  const importance = levels[text.toLowerCase()] ?? (text ? Number(text) : levels.medium);
  if (importance >= 0 && importance <= 100) return importance;
  throw new Error(`Conférence ligne ${row} : importance entre 0 et 100, ou high / medium / low.`);
}

/** The conferences of a CSV file. The first faulty line refuses the whole file, in French. */
export function parseConferenceCsv(text: string): ConferenceEntry[] {
  const rows = csvRows(text);
  if (!rows) throw new Error('CSV invalide : guillemet non fermé.');
  const [header = [], ...records] = rows;
  // A byte order mark would stick to the first column name and make it unknown.
  const columns = header.map(name => name.replace('\uFEFF', '').trim().toLowerCase());
  if (!['title', 'date', 'time'].every(name => columns.includes(name)))
    throw new Error('Colonnes requises : title,date,time. Heures de New York.');
  return records.map((record, index) => {
    const row = index + 2;
    // An absent column has index -1 and reads as empty, so symbol, importance and url are
    // optional.
    const value = (name: string) => record[columns.indexOf(name)] ?? '';
    const [title, date, symbol] = ['title', 'date', 'symbol'].map(value);
    const time = conferenceTime(date, value('time'));
    if (!title || time === undefined)
      throw new Error(`Conférence ligne ${row} : titre, date ou heure NY invalide ou ambiguë.`);
    return {
      id: `manual:${symbol}:${time}:${title}`,
      title: title.slice(0, 300),
      symbol: symbol.toUpperCase().slice(0, 12),
      time,
      date,
      importance: readImportance(value('importance'), row),
      link: webAddress(value('url')),
      details: 'Conférence confirmée · import CSV',
    };
  });
}
