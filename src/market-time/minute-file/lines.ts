import { validOHLC, volatilityBuckets } from './globex-hours';
import type { MinuteFileOptions, MinuteFileResult, MinuteVisitor } from './read';
import { createStampReader } from './stamp';

interface Columns {
  date: number;
  time: number;
  prices: [open: number, high: number, low: number, close: number];
  volume: number;
}

/** Where a header places the columns; nothing when the line is no header. */
function headerColumns(fields: readonly string[]): Columns | undefined {
  const names = fields.map(field => field.toLowerCase().replace(/[^a-z]/g, ''));
  const find = (...wanted: string[]) => names.findIndex(name => wanted.includes(name));
  const date = find('date', 'datetime', 'timestamp');
  const prices: Columns['prices'] = [find('open'), find('high'), find('low'), find('close')];
  if (date < 0 || prices.includes(-1)) return undefined;
  return { date, time: find('time'), prices, volume: find('volume', 'vol') };
}

const splitColumns: Columns = { date: 0, time: 1, prices: [2, 3, 4, 5], volume: 6 };
const joinedColumns: Columns = { date: 0, time: -1, prices: [1, 2, 3, 4], volume: 5 };

/** Reads the lines of a file; the first one decides about separator and columns. */
export function createLineReader(
  zone: string,
  onMinute: MinuteVisitor | undefined,
  { includeHours, includeUtc }: Required<MinuteFileOptions>,
) {
  const readTime = createStampReader(zone);
  const buckets = includeHours ? volatilityBuckets() : undefined;
  const count = { valid: 0, ignored: 0 };
  let separator = '';
  let columns: Columns | undefined;
  let line = '';
  // Files have millions of lines: the fields stay where they are, and only what is needed is taken out.
  const starts: number[] = [];
  let fields = 0;

  function findFields(): void {
    fields = 0;
    let at = 0;
    do {
      starts[fields++] = at;
      at = line.indexOf(separator, at) + 1;
    } while (at);
    starts[fields] = line.length + 1;
  }

  const textOf = (field: number) =>
    field >= 0 && field < fields ? line.slice(starts[field], starts[field + 1] - 1).trim() : '';

  function numberOf(field: number): number {
    if (field < 0 || field >= fields) return Number.NaN;
    const plain = plainDecimal(line, starts[field], starts[field + 1] - 1);
    if (plain !== undefined) return plain;
    const text = textOf(field);
    return text ? Number(separator === ',' ? text : text.replace(',', '.')) : Number.NaN;
  }

  function readCandle({ date, time, prices, volume }: Columns): boolean {
    const stamp = readTime(time < 0 ? textOf(date) : `${textOf(date)} ${textOf(time)}`);
    if (!stamp) return false;
    const open = numberOf(prices[0]);
    const high = numberOf(prices[1]);
    const low = numberOf(prices[2]);
    const close = numberOf(prices[3]);
    const { date: local, hour, elapsed, utc } = stamp;
    const valid = buckets
      ? buckets.add(local, hour, elapsed, open, high, low, close)
      : validOHLC(open, high, low, close);
    if (!valid || !onMinute) return valid;
    const traded = numberOf(volume);
    const known = traded >= 0 && traded < Infinity ? traded : undefined;
    onMinute(local, hour, elapsed, open, high, low, close, known, includeUtc ? utc : undefined);
    return true;
  }

  return {
    read(raw: string): void {
      line = raw.trim();
      if (line.includes('"')) line = line.replaceAll('"', '');
      if (!line) return;
      separator ||= ['\t', ';'].find(mark => line.includes(mark)) ?? ',';
      findFields();
      if (!columns) {
        columns = headerColumns(line.split(separator));
        if (columns) return;
        columns = /^\d\d:\d\d/.test(textOf(1)) ? splitColumns : joinedColumns;
      }
      if (readCandle(columns)) count.valid++;
      else count.ignored++;
    },
    result(name: string): MinuteFileResult {
      const rows = buckets?.rows();
      if (rows ? !rows.length : !count.valid)
        throw new Error('Aucune bougie OHLC valide dans les heures Globex.');
      return { name, rows, ...count };
    },
  };
}

/** The value of digits with at most one point between them, which nearly all prices are; nothing for any other text. */
function plainDecimal(text: string, from: number, to: number): number | undefined {
  // Beyond fifteen digits the division would no longer round as the language does.
  if (to === from || to - from > 15) return undefined;
  let digits = 0;
  let scale = 0;
  for (let at = from; at < to; at++) {
    const code = text.charCodeAt(at);
    if (code >= 48 && code <= 57) {
      digits = digits * 10 + code - 48;
      scale *= 10;
    } else if (code === 46 && !scale && at > from) scale = 1;
    else return undefined;
  }
  return scale ? digits / scale : digits;
}
