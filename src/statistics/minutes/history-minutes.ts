import { volatilityDateLookup } from '../../market-time/minute-file/globex-hours';
import {
  type MinuteFileResult,
  type MinuteVisitor,
  readVolatilityFile,
} from '../../market-time/minute-file/read';
import type { StatisticsRecord } from '../history/record';
import { createDescendingMinutes } from './descending-minutes';

/**
 * Reads the minutes of a kept history again. The NQ archive may have been imported newest first: it is still handed
 * over from its oldest minute on, without those of closed hours.
 */
export async function readStatisticsMinutes(
  { file, zone, source }: Pick<StatisticsRecord, 'file' | 'zone' | 'source'>,
  report: ((percent: number) => void) | undefined,
  signal: AbortSignal | undefined,
  visit: MinuteVisitor,
): Promise<MinuteFileResult> {
  if (source !== 'nq') return readVolatilityFile(file, zone, report, signal, visit);

  const tradingDate = volatilityDateLookup();
  const kept = createDescendingMinutes();
  let direction: 'ascending' | 'descending' | undefined;
  let first: { time: number; row: Parameters<MinuteVisitor> } | undefined;
  let shownDate = '';
  let midnight = 0;

  const place: MinuteVisitor = (date, hour, elapsed, open, high, low, close, volume) => {
    if (tradingDate(date, hour) === null) return;
    if (direction === 'ascending') {
      visit(date, hour, elapsed, open, high, low, close, volume);
      return;
    }
    if (date !== shownDate) {
      shownDate = date;
      midnight = Date.parse(date) / 60_000;
    }
    const time = midnight + hour * 60 + Math.floor(elapsed / 60_000);
    if (!first) {
      first = { time, row: [date, hour, elapsed, open, high, low, close, volume] };
      return;
    }
    if (!direction) {
      direction = time > first.time ? 'ascending' : 'descending';
      const [, , , o, h, l, c, v] = first.row;
      if (direction === 'descending') kept.add(first.time, [o, h, l, c], v);
      else {
        visit(...first.row);
        visit(date, hour, elapsed, open, high, low, close, volume);
        return;
      }
    }
    kept.add(time, [open, high, low, close], volume);
  };

  // A file that begins with the newest minute is read to 80 %; the rest is the way back through it.
  const progress = (percent: number) =>
    report?.(direction === 'descending' ? Math.floor(0.8 * percent) : percent);
  const result = await readVolatilityFile(file, zone, progress, signal, place);
  if (!direction && first) visit(...first.row);
  await kept.replay(visit, left => report?.(100 - Math.floor(20 * left)), signal);
  return result;
}
