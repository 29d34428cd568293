import { rangePosition } from '../../market-time/indicators/candle-metrics';
import { compare } from '../measures';
import { candleAgainstTrend } from '../readings/candle-trend';
import { swingBreaksForFrame } from '../readings/unit-readers';
import type { JournalRow, JournalSource } from '../types';
import { frameName } from '../units';

/** Per cents around the middle of the range in which a close takes no side. */
const neutralReach = 10;

/** The row of a long sliding unit, which is read as one candle: it has a side when its body and its close agree. */
export function supplementalCandle(
  key: string,
  source: JournalSource | undefined,
  now: number,
  tickSize?: number,
  includeProvisional = true,
): JournalRow {
  const row: JournalRow = { key, label: frameName(key), levels: [] };
  const bar = source?.current ?? source?.closed.at(-1);
  if (!source || !bar || source.incomplete) return row;
  const candle = candleAgainstTrend([], bar, bar.c, undefined, source.current !== undefined);
  const position = rangePosition(bar) ?? undefined;
  const closeSide = position === undefined ? 0 : compare(position - 50, neutralReach);
  const { signals, reentries } = swingBreaksForFrame(key, source, now, tickSize, includeProvisional);
  return {
    ...row,
    bar,
    candle,
    direction: source.partial ? undefined : candle?.side === closeSide ? closeSide : 0,
    position,
    partial: source.partial ? true : undefined,
    swingBreaks: signals,
    rangeReentries: reentries,
    rangeBounds: { high: bar.h, low: bar.l },
    reference: bar.c,
  };
}
