import { hasAllTrades } from '../../market-time/candles/bars';
import {
  type AveragePair,
  emaPairs,
  emaStep,
  smaDefinitions,
  smaPairs,
} from '../../market-time/indicators/averages';
import type { Bar } from '../../market-time/types';
import { compare } from '../measures';
import type { HistoryAnalysis, JournalSource } from '../types';
import { candleFrameWindow } from '../unit-window';
import { isKnownBy } from './observed-bar';

/** Two averages of the close that have changed sides. */
export interface AverageCrossing {
  family: 'SMA' | 'EMA';
  /** Lengths of the short and of the long average. */
  short: number;
  long: number;
  /** Their values after the crossing. */
  left: number;
  right: number;
  /** 1 when the short one is above now. */
  direction: number;
  bar: Bar;
  /** It hangs on the forming bar. */
  provisional: boolean;
}

/** The value of an average by its length; not a number when the history is too short. */
type ReadAverage = (length: number) => number;

/** Averages closer than this are equal. */
const equalWithin = 1e-8;

/** The pairs whose order changed from one value to the next. */
function averageCrosses(
  pairs: readonly AveragePair[],
  previous: ReadAverage,
  current: ReadAverage,
  bar: Bar,
  provisional: boolean,
): AverageCrossing[] {
  const found: AverageCrossing[] = [];
  for (const { kind, indices } of pairs) {
    const [short] = smaDefinitions[indices[0]];
    const [long] = smaDefinitions[indices[1]];
    const left = current(short);
    const right = current(long);
    const before = compare(previous(short) - previous(long), equalWithin);
    const direction = compare(left - right, equalWithin);
    if (!direction || Number.isNaN(before) || before === direction) continue;
    found.push({ family: kind, short, long, left, right, direction, bar, provisional });
  }
  return found;
}

/** Whether a bar is whole and knows nothing of what came after a time. */
function validAverageCrossBar(bar: Bar | undefined, asOf: number): bar is Bar {
  if (!bar || !Number.isFinite(bar.time + bar.c)) return false;
  return hasAllTrades(bar) && isKnownBy(bar, asOf);
}

const none: readonly AverageCrossing[] = [];

/** The crossings that the last closed bar of a unit made and, when asked, those that its forming bar makes. */
export function averageCrossingsForFrame(
  key: string,
  source: JournalSource,
  { smas, emas, previousEmas }: Pick<HistoryAnalysis, 'smas' | 'emas' | 'previousEmas'>,
  time?: number,
  includeForming = true,
): readonly AverageCrossing[] {
  const { closed, current } = source;
  const { last, endFor } = candleFrameWindow(key, source);
  if (!last) return none;
  const end = endFor(last);
  const asOf = time ?? end;
  const isClosed = (bar: Bar | undefined) =>
    validAverageCrossBar(bar, asOf) && !bar.forming && bar.closed !== false;
  if (!isClosed(last) || !(last.time < end && end <= asOf)) return none;

  const count = closed.length;
  const sma: ReadAverage = length =>
    smas.find(average => average.length === length && average.field === 'c')?.price ?? Number.NaN;
  const ema: ReadAverage = length => emas.get(length) ?? Number.NaN;
  /** The average moved by one bar: `added` comes in, the close so many places from the end drops out. */
  const moved = (length: number, place: number, difference: (dropped: number) => number) =>
    count >= place ? sma(length) + difference(closed[count - place].c) / length : Number.NaN;

  const found: AverageCrossing[] = [];
  const before = closed[count - 2];
  if (isClosed(before) && before.time < last.time && endFor(before) <= end) {
    const previousSma: ReadAverage = length => moved(length, length + 1, dropped => dropped - last.c);
    const previousEma: ReadAverage = length => previousEmas.get(length) ?? Number.NaN;
    found.push(
      ...averageCrosses(smaPairs, previousSma, sma, last, false),
      ...averageCrosses(emaPairs, previousEma, ema, last, false),
    );
  }
  const isForming =
    includeForming &&
    !source.partial &&
    source.inProgress !== false &&
    validAverageCrossBar(current, asOf) &&
    current.closed !== true &&
    current.time > last.time &&
    current.time <= asOf &&
    asOf < endFor(current);
  if (!isForming) return found;
  const formingSma: ReadAverage = length => moved(length, length, dropped => current.c - dropped);
  const formingEma: ReadAverage = length => emaStep(ema(length), current.c, length);
  found.push(
    ...averageCrosses(smaPairs, sma, formingSma, current, true),
    ...averageCrosses(emaPairs, ema, formingEma, current, true),
  );
  return found;
}
