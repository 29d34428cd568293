import { inNewYork } from '../time/clock';
import { volatilityDateLookup } from './globex-hours';
import { type MinuteVisitor, readVolatilityFile } from './read';

/** Takes one candle of a file, at its time in ms. */
export type ReceiveMinute = (time: number, o: number, h: number, l: number, c: number, v?: number) => void;

/** The time at which an hour of New York starts; a file asks for the same one up to sixty times in a row. */
function hourStarts(): (date: string, hour: number) => number {
  let known = '';
  let knownHour = -1;
  let start = 0;
  return (date, hour) => {
    if (date !== known || hour !== knownHour) {
      start = inNewYork(Date.parse(date), hour * 60);
      known = date;
      knownHour = hour;
    }
    return start;
  };
}

/**
 * Streams the candles of a minute file within [start, end), in the file's order; those of closed hours only when asked.
 * Gives the number of lines that are no candle.
 */
export async function scanTestOhlcv(
  file: File,
  start: number,
  end: number,
  signal: AbortSignal | undefined,
  progress: ((percent: number) => void) | undefined,
  receive: ReceiveMinute,
  zone = 'NY',
  { includeOutsideGlobex = false } = {},
): Promise<number> {
  const hourStart = hourStarts();
  const tradingDate = volatilityDateLookup();
  const visit: MinuteVisitor = (date, hour, elapsed, o, h, l, c, v, utc) => {
    const time = utc ?? hourStart(date, hour) + elapsed;
    if (time < start || time >= end) return;
    if (includeOutsideGlobex || tradingDate(date, hour) !== null) receive(time, o, h, l, c, v);
  };
  const options = { includeUtc: includeOutsideGlobex };
  return (await readVolatilityFile(file, zone, progress, signal, visit, options)).ignored;
}
