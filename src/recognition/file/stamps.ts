import { hour, inNewYork, minute, sessionClock } from '../../market-time/time/clock';
import { calendarDate, newYorkWallTime } from '../../market-time/time/wall-time';
import { keepNewest } from '../archive/bounded-map';

/** How a file's times without an offset are read. */
export type RecognitionZone = 'NY' | 'UTC';

const epoch = /^\d{10,13}$/;
const wallTime = /^(\d{4}[-/]?\d\d[-/]?\d\d)[ T](\d\d):(\d\d)(?::(\d\d)(?:[.,]\d+)?)?$/;
const compactTime = /^(\d{8})[ T](\d\d)(\d\d)(\d\d)$/;
const namesOffset = /(?:z|[+-]\d\d:?\d\d)$/i;
const isoTime = /^(\d{4}-\d\d-\d\d)[ T]\d\d:\d\d/i;
/** A smaller epoch time is in seconds. */
const firstMilliseconds = 1e11;

/** The starts of the hours met lately: a file has millions of stamps, and sixty of them share an hour. */
const hourStarts = new Map<string, number>();
const keptHours = 96;

function startOfHour(written: string, hours: number, zone: RecognitionZone): number {
  const text = written.replace(/^(\d{4})\D?(\d\d)\D?/, '$1-$2-');
  const date = calendarDate(text);
  if (date === undefined || hours > 23) throw new Error('Date ou heure invalide.');
  if (zone === 'UTC') return date + hours * hour;
  const start = newYorkWallTime(text, hours * 60);
  if (start !== undefined) return start;
  throw new Error(
    sessionClock(inNewYork(date, hours * 60)).minute === hours * 60
      ? 'Heure New York ambiguë : fournis un décalage UTC explicite.'
      : 'Heure New York inexistante : fournis un décalage UTC explicite.',
  );
}

/** The time in ms of an epoch time, an ISO text or a wall time; NaN for an ISO text that tells none. */
export function recognitionFileTime(value: unknown, zone: RecognitionZone = 'NY'): number {
  const text = typeof value === 'string' ? value.trim() : '';
  if (typeof value === 'number' || epoch.test(text)) {
    const number = Number(value);
    return number < firstMilliseconds ? number * 1000 : number;
  }
  const wall = wallTime.exec(text) ?? compactTime.exec(text);
  if (wall) {
    const [, date, hours, minutes, seconds = '0'] = wall;
    if (Number(minutes) > 59 || Number(seconds) > 59) throw new Error('Date ou heure invalide.');
    const key = `${zone}/${date}/${hours}`;
    let start = hourStarts.get(key);
    if (start === undefined)
      keepNewest(hourStarts, key, (start = startOfHour(date, Number(hours), zone)), keptHours);
    return start + Number(minutes) * minute + Number(seconds) * 1000;
  }
  if (!namesOffset.test(text)) throw new Error('Horodatage requis : ISO avec fuseau ou AAAA-MM-JJ HH:MM:SS.');
  // The browser would read 30 February as a day of March.
  return calendarDate(isoTime.exec(text)?.[1] ?? '') === undefined ? Number.NaN : Date.parse(text);
}
