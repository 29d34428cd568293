import { validOHLC, volatilityBuckets } from './globex-hours';
import { isBreak } from './pieces';
import type { MinuteFileOptions, MinuteFileResult, MinuteVisitor } from './read';
import { createStampReader, type FileStamp, stampWithin } from './stamp';
import { type CandleColumns, createUsualRowReader, type UsualRowReader } from './usual-row';

const splitColumns: CandleColumns = { date: 0, time: 1, prices: [2, 3, 4, 5], volume: 6 };
const joinedColumns: CandleColumns = { date: 0, time: -1, prices: [1, 2, 3, 4], volume: 5 };

/** Where the first line of a file places the columns, and whether it is a header, which holds no candle. */
function columnsOf(fields: readonly string[]): { columns: CandleColumns; isHeader: boolean } {
  const names = fields.map(field => field.toLowerCase().replace(/[^a-z]/g, ''));
  const find = (...wanted: string[]) => names.findIndex(name => wanted.includes(name));
  const date = find('date', 'datetime', 'timestamp');
  const prices: CandleColumns['prices'] = [find('open'), find('high'), find('low'), find('close')];
  const volume = find('volume', 'vol');
  const missing = prices.indexOf(-1);
  if (missing < 0 && date >= 0)
    return { columns: { date, time: find('time'), prices, volume }, isHeader: true };
  // Free sources give the column of date and time such a name, and may put indicators before the volume.
  if (missing < 0 && ['time', 'price'].includes(names[0])) {
    const counted = names[joinedColumns.volume]?.includes('volume') ? joinedColumns.volume : -1;
    return { columns: { ...joinedColumns, prices, volume: volume < 0 ? counted : volume }, isHeader: true };
  }
  // The close has many other names, but always its usual place.
  if (missing === 3 && volume >= 0) return { columns: { ...joinedColumns, volume }, isHeader: false };
  return { columns: /^\d\d:\d\d/.test(fields[1] ?? '') ? splitColumns : joinedColumns, isHeader: false };
}

/** Reads the lines of a file; the first one decides about separator and columns. */
export function createLineReader(
  zone: string,
  onMinute: MinuteVisitor | undefined,
  { includeHours, includeUtc }: Required<MinuteFileOptions>,
) {
  const readTime = createStampReader(zone);
  const buckets = includeHours ? volatilityBuckets() : undefined;
  const count = { valid: 0, ignored: 0 };
  const decoder = new TextDecoder();
  let separator = '';
  let columns: CandleColumns | undefined;
  let usual: UsualRowReader<FileStamp> | undefined;

  function takeCandle({ date, hour, elapsed, utc }: FileStamp, values: ArrayLike<number>): void {
    // Runs for every line of the file: taking an array apart would cost more than all the rest.
    const open = values[0];
    const high = values[1];
    const low = values[2];
    const close = values[3];
    const traded = values[4];
    const valid = buckets
      ? buckets.add(date, hour, elapsed, open, high, low, close)
      : validOHLC(open, high, low, close);
    if (valid) count.valid++;
    else count.ignored++;
    if (!valid || !onMinute) return;
    const known = traded >= 0 && traded < Infinity ? traded : undefined;
    onMinute(date, hour, elapsed, open, high, low, close, known, includeUtc ? utc : undefined);
  }

  function readText(text: string): void {
    const line = text.trim().replaceAll('"', '');
    if (!line) return;
    separator ||= ['\t', ';'].find(mark => line.includes(mark)) ?? ',';
    const fields = line.split(separator).map(field => field.trim());
    if (!columns) {
      const first = columnsOf(fields);
      columns = first.columns;
      usual = createUsualRowReader(separator, columns, beginning => readTime(`${beginning}:00`));
      if (first.isHeader) return;
    }
    const { date, time, prices, volume } = columns;
    const textOf = (field: number) => fields[field] ?? '';
    const stamp = readTime(time < 0 ? textOf(date) : `${textOf(date)} ${textOf(time)}`);
    const numberOf = (field: number) => {
      const number = separator === ',' ? textOf(field) : textOf(field).replace(',', '.');
      return number ? Number(number) : Number.NaN;
    };
    if (stamp) takeCandle(stamp, [...prices, volume].map(numberOf));
    else count.ignored++;
  }

  return {
    /** Reads the line that starts at a byte, and gives the place of its line break: the bytes must have one. */
    read(bytes: Uint8Array, at: number): number {
      if (isBreak(bytes[at])) return at;
      let end = usual ? usual.read(bytes, at) : -1;
      if (end >= 0) {
        takeCandle(stampWithin(usual!.hour, usual!.elapsed), usual!.values);
        return end;
      }
      for (end = at; !isBreak(bytes[end]); ) end++;
      readText(decoder.decode(bytes.subarray(at, end)));
      return end;
    },
    result(name: string): MinuteFileResult {
      const rows = buckets?.rows();
      if (rows ? !rows.length : !count.valid)
        throw new Error('Aucune bougie OHLC valide dans les heures Globex.');
      return { name, rows, ...count };
    },
  };
}
