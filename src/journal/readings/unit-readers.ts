import { firstBarFrom } from '../../market-time/candles/bars';
import { candleBounds } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { usualTick } from '../measures';
import type { HistoryAnalysis, JournalSource } from '../types';
import { candleFrameWindow, unitFrame, unitInterval } from '../unit-window';
import { assessCandleSequence, type CandleSequence } from './candle-sequence';
import { directionalVotes } from './directional-votes';
import { analyzeFibonacciRetracement, type FibonacciContext } from './fibonacci-retracement';
import { assessSwingBreaks, type SwingBreakAssessment } from './swing-breaks';

/** The time of a reading; the end of the last closed bar when none is given. */
function readingTime(time: number | undefined, last: Bar | undefined, endFor: (bar: Bar) => number): number {
  if (Number.isFinite(time)) return time!;
  return last ? endFor(last) : Number.NaN;
}

/** The number of closed bars that had ended by a time. */
function endedCount(closed: readonly Bar[], time: number, endFor: (bar: Bar) => number): number {
  let count = firstBarFrom(closed, time);
  while (count > 0 && endFor(closed[count - 1]) > time) count--;
  return count;
}

/**
 * Keeps the reading of a list of closed bars until another one has ended or something else changed: the journal asks
 * several times a second.
 */
function keepReading<Reading>() {
  const known = new WeakMap<readonly Bar[], { inputs: readonly unknown[]; reading: Reading }>();
  return (closed: readonly Bar[], inputs: readonly unknown[], read: () => Reading): Reading => {
    const before = known.get(closed);
    if (before?.inputs.every((input, index) => input === inputs[index])) return before.reading;
    const reading = read();
    known.set(closed, { inputs, reading });
    return reading;
  };
}

const keepSequence = keepReading<CandleSequence>();
const keepFibonacci = keepReading<FibonacciContext>();

/** The candle sequence of a unit. */
export function candleSequenceForFrame(
  key: string,
  source: JournalSource,
  time?: number,
  tickSize?: number,
): CandleSequence {
  const { closed } = source;
  const { intervalMs, endFor, last } = candleFrameWindow(key, source);
  const now = readingTime(time, last, endFor);
  const options = { now, intervalMs, endFor, tickSize: tickSize! > 0 ? tickSize : usualTick };
  const read = () => assessCandleSequence(source, options);
  if (source.partial || source.incomplete) return read();
  const count = endedCount(closed, now, endFor);
  const sequence = keepSequence(closed, [count, closed[count - 1], key, tickSize], read);
  // Two intervals after its end a sequence is old news.
  return now - sequence.asOf! <= 2 * intervalMs ? sequence : read();
}

/** The breaks of swings of a unit. */
export function swingBreaksForFrame(
  key: string,
  source: JournalSource,
  time?: number,
  tickSize?: number,
  includeProvisional = true,
): SwingBreakAssessment {
  const window = candleFrameWindow(key, source);
  const now = readingTime(time, window.last, window.endFor);
  return assessSwingBreaks(source, { ...window, now, tickSize, includeProvisional });
}

const notReady: FibonacciContext = { available: false };

/** The Fibonacci retracement of a unit; the regression of its analysis chooses the swing where it can. */
export function fibonacciForFrame(
  key: string,
  source: JournalSource,
  now?: number,
  tickSize?: number,
  analysis?: Pick<HistoryAnalysis, 'regression' | 'structure' | 'range'>,
): FibonacciContext {
  if (source.partial || source.incomplete) return notReady;
  const { closed } = source;
  const frame = unitFrame(key);
  const intervalMs = unitInterval(key);
  const endFor = (bar: Bar) =>
    bar.endTime ?? (frame ? candleBounds(frame, bar).end : bar.time + (intervalMs ?? Number.NaN));
  const asOf = readingTime(now, closed[closed.length - 1], endFor);
  const vote =
    analysis && directionalVotes(analysis.regression, analysis.structure, analysis.range, 0).regression;
  const direction = vote || undefined;
  const count = endedCount(closed, asOf, endFor);
  return keepFibonacci(closed, [count, closed[count - 1], direction, key, tickSize], () =>
    analyzeFibonacciRetracement(closed, { direction, asOf, intervalMs, endFor, key, tickSize }),
  );
}
