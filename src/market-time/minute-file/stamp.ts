import { dateText, sessionClock } from '../time/clock';

/** A moment of a file on the New York clock. */
export interface FileStamp {
  /** New York date, written YYYY-MM-DD. */
  date: string;
  hour: number;
  /** Milliseconds since the start of the hour. */
  elapsed: number;
  /** Milliseconds since the epoch; unknown for a stamp that was written in New York time. */
  utc?: number;
}

const form =
  /^(\d{4})[-/]?(\d\d)[-/]?(\d\d)[ T](\d\d):(\d\d)(?::(\d\d)(?:\.(\d*))?)?\s*(Z|([+-])(\d\d):?(\d\d))?$/i;
const hourLength = 3_600_000;
const minuteLength = 60_000;

/** The date value of a calendar day; nothing when the calendar lacks it. */
function dayValue(year: string, month: string, day: string): number | undefined {
  const value = Date.parse(`${year}-${month}-${day}`);
  return Number.isFinite(value) && dateText(value).endsWith(day) ? value : undefined;
}

/** The milliseconds of a plain end of a stamp, ":MM" or ":MM:SS"; nothing for any other. */
function plainElapsed(text: string, colon: number): number | undefined {
  const { length } = text;
  if (colon < 0 || (length !== colon + 3 && (length !== colon + 6 || text[colon + 3] !== ':')))
    return undefined;
  const minutes = twoDigits(text, colon + 1);
  const seconds = length === colon + 6 ? twoDigits(text, colon + 4) : 0;
  return minutes < 60 && seconds < 60 ? minutes * minuteLength + seconds * 1000 : undefined;
}

function twoDigits(text: string, at: number): number {
  const tens = text.charCodeAt(at) - 48;
  const ones = text.charCodeAt(at + 1) - 48;
  return tens >= 0 && tens < 10 && ones >= 0 && ones < 10 ? tens * 10 + ones : Number.NaN;
}

/** The moment so many milliseconds after the start of an hour. */
export const stampWithin = ({ date, hour, utc }: FileStamp, elapsed: number): FileStamp => ({
  date,
  hour,
  elapsed,
  utc: utc === undefined ? undefined : utc + elapsed,
});

/** Reads a stamp of any allowed form. */
function parseStamp(text: string, zone: string): FileStamp | undefined {
  const found = form.exec(text);
  if (!found) return undefined;
  const [, year, month, date, hours, minutes, seconds = '0', fraction = '', named, sign, ahead, more] = found;
  const hour = Number(hours);
  if (hour > 23 || +minutes > 59 || +seconds > 59 || +(ahead ?? 0) > 23 || +(more ?? 0) > 59)
    return undefined;
  const day = dayValue(year, month, date);
  if (day === undefined) return undefined;
  const fractionMs = Number(fraction.slice(0, 3).padEnd(3, '0'));
  const elapsed = +minutes * minuteLength + +seconds * 1000 + fractionMs;
  if (!named && zone === 'NY') return { date: dateText(day), hour, elapsed };

  let utc = day + hour * hourLength + elapsed;
  if (sign) utc -= Number(`${sign}1`) * (+ahead * hourLength + +more * minuteLength);
  else if (!named && zone === 'EST') utc += 5 * hourLength;
  const start = Math.floor(utc / hourLength) * hourLength;
  const clock = sessionClock(start);
  return { date: clock.date, hour: Math.floor(clock.minute / 60), elapsed: utc - start, utc };
}

/** Gives a reader of the time stamps of one file. */
export function createStampReader(zone: string): (text: string) => FileStamp | undefined {
  // A file writes sixty minutes with the same beginning. Only the first one is worth a closer look.
  let beginning: string | undefined;
  let hourStart: FileStamp | undefined;
  return function readTime(text) {
    const colon = text.indexOf(':');
    const elapsed = plainElapsed(text, colon);
    if (elapsed === undefined) return parseStamp(text, zone);
    if (beginning?.length !== colon || !text.startsWith(beginning)) {
      beginning = text.slice(0, colon);
      hourStart = parseStamp(`${beginning}:00`, zone);
    }
    if (!hourStart) return undefined;
    return stampWithin(hourStart, elapsed);
  };
}
