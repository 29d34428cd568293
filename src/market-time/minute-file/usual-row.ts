/** Where a table of candles has its columns; -1 for one that it lacks. */
export interface CandleColumns {
  date: number;
  /** Of the time, where it stands apart from the date. */
  time: number;
  prices: [open: number, high: number, low: number, close: number];
  volume: number;
}

/** Reads the rows that files of candles mostly hold, such as "2024-03-01 09:30:00,10,11,9,10.5,7", without making a text. */
export interface UsualRowReader<Hour> {
  /** The hour of the row that was read last. */
  readonly hour: Hour;
  /** Milliseconds since its start. */
  readonly elapsed: number;
  /** Open, high, low, close and volume; NaN for a volume that the row lacks. */
  readonly values: Float64Array;
  /** Gives the place of the line break after the row that starts at `at`, or -1 for a row of another form. */
  read(bytes: Uint8Array, at: number): number;
}

const [lineFeed, carriageReturn, quote, comma, point, zero, colon] = [10, 13, 34, 44, 46, 48, 58];
const powers = Float64Array.from({ length: 16 }, (_, power) => 10 ** power);
/** With more digits the division would no longer round as the language does. */
const mostDigits = powers.length - 1;
/** A date and an hour are shorter. */
const longestBeginning = 20;

/**
 * A reader for one file. `learnHour` gets a date and an hour as the file writes them, with a space between them, and
 * gives nothing for those that it can't read.
 */
export function createUsualRowReader<Hour>(
  separator: string,
  { date, time, prices, volume }: CandleColumns,
  learnHour: (beginning: string) => Hour | undefined,
): UsualRowReader<Hour> {
  const mark = separator.charCodeAt(0);
  const isSplit = time >= 0;
  const isOrderly = !isSplit || time === date + 1;
  const lastNeeded = Math.max(date, time, ...prices);
  /** The place in `values` of each column. */
  const places = new Int8Array(Math.max(lastNeeded, volume) + 1).fill(-1);
  for (const [place, column] of [...prices, volume].entries()) if (column >= 0) places[column] = place;
  const names = new TextDecoder();
  // Sixty rows in a row begin with the same date and hour.
  const known = new Uint8Array(longestBeginning);
  let knownLength = 0;
  let next = 0;
  const values = new Float64Array(5);
  const reader = { hour: undefined as Hour, elapsed: 0, values, read };

  function isKnownHour(bytes: Uint8Array, at: number): boolean {
    for (let index = 0; index < knownLength; index++) if (bytes[at + index] !== known[index]) return false;
    return knownLength > 0 && bytes[at + knownLength] === colon;
  }

  function findHour(bytes: Uint8Array, at: number): boolean {
    knownLength = 0;
    const length = bytes.subarray(at, at + longestBeginning).indexOf(colon);
    if (length <= 0) return false;
    const beginning = bytes.subarray(at, at + length);
    const fields = names.decode(beginning).split(separator);
    const hour = fields.length === (isSplit ? 2 : 1) ? learnHour(fields.join(' ')) : undefined;
    if (hour === undefined) return false;
    reader.hour = hour;
    known.set(beginning);
    knownLength = length;
    return true;
  }

  /** Reads two digits below 60 after a colon, and leaves `next` behind them. */
  function readSixtieth(bytes: Uint8Array): number {
    const [tens, ones] = [bytes[next + 1] - 48, bytes[next + 2] - 48];
    next += 3;
    return tens >= 0 && tens < 6 && ones >= 0 && ones < 10 ? tens * 10 + ones : Number.NaN;
  }

  function readStamp(bytes: Uint8Array): boolean {
    if (!isKnownHour(bytes, next) && !findHour(bytes, next)) return false;
    next += knownLength;
    const minutes = readSixtieth(bytes);
    let seconds = 0;
    if (bytes[next] === colon) {
      seconds = readSixtieth(bytes);
      if (bytes[next] === point && bytes[next + 1] === zero) while (bytes[++next] === zero);
    }
    reader.elapsed = minutes * 60_000 + seconds * 1000;
    return !Number.isNaN(reader.elapsed);
  }

  /** Reads a number and leaves `next` behind it. It is the one that its text names, to the last digit. */
  function readNumber(bytes: Uint8Array): number {
    let value = 0;
    let digits = 0;
    let decimals = -1;
    for (; ; next++) {
      const code = bytes[next];
      if (code >= 48 && code <= 57) {
        value = value * 10 + code - 48;
        digits++;
        if (decimals >= 0) decimals++;
      } else if (decimals < 0 && digits && (code === point || (code === comma && mark !== comma)))
        decimals = 0;
      else break;
    }
    if (!digits || !decimals || digits > mostDigits) return Number.NaN;
    return decimals > 0 ? value / powers[decimals] : value;
  }

  function skipField(bytes: Uint8Array): void {
    for (let code = bytes[next]; code !== mark && code !== lineFeed && code !== carriageReturn; ) {
      if (code === quote || code === undefined) return;
      code = bytes[++next];
    }
  }

  function read(bytes: Uint8Array, at: number): number {
    // White space before the first column may or may not count as one.
    if (!isOrderly || !(bytes[at] > 32 && bytes[at] < 128)) return -1;
    next = at;
    values[4] = Number.NaN;
    for (let field = 0; ; field++, next++) {
      if (field === date) {
        if (!readStamp(bytes)) return -1;
        if (isSplit) field++;
      } else if (field < places.length && places[field] >= 0) {
        const value = readNumber(bytes);
        if (Number.isNaN(value)) return -1;
        values[places[field]] = value;
      } else skipField(bytes);
      if (bytes[next] === mark) continue;
      const isWhole = (bytes[next] === lineFeed || bytes[next] === carriageReturn) && field >= lastNeeded;
      return isWhole ? next : -1;
    }
  }

  return reader;
}
