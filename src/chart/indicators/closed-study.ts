import { barEnd } from '../../market-time/time/clock';
import type { Bar, BarSeries, Frame } from '../../market-time/types';

/** Reads the last `count` candles of a series that start at or before `endTime`. */
export type BarReader = (source: BarSeries, count: number, endTime?: number) => Bar[];

/** A study of the newest `limit` closed candles of a unit that ended by `cutoff`. */
export type ClosedStudy<Settings extends unknown[], Result> = (
  frame: Frame,
  source: BarSeries | undefined,
  cutoff: number,
  readBars: BarReader,
  limit: number,
  ...settings: Settings
) => Result;

/** The newest `limit` closed candles of a unit that ended by `cutoff`. */
export function chartIndicatorBars(
  frame: Frame,
  source: BarSeries | undefined,
  cutoff: number,
  readBars: BarReader,
  limit: number,
): Bar[] {
  if (!source) return [];
  return readBars(source, limit + 2, cutoff)
    .filter(bar => bar !== source.current && barEnd(frame, bar) <= cutoff)
    .slice(-limit);
}

/** Keeps the result of a study until one more candle has ended or a setting changes: the chart asks at every drawing. */
export function closedStudy<Settings extends unknown[], Result>(
  study: (bars: Bar[], ...settings: Settings) => Result,
): ClosedStudy<Settings, Result> {
  const known = new WeakMap<readonly Bar[], { inputs: unknown[]; result: Result }>();
  return (frame, source, cutoff, readBars, limit, ...settings) => {
    if (!source) return study([], ...settings);
    const { closed, chartArchive, current, revision } = source;
    const newest = closed.at(-1);
    // Once all of them have ended, a later time limit changes nothing.
    const until = newest && barEnd(frame, newest) <= cutoff ? Number.POSITIVE_INFINITY : cutoff;
    const inputs = [newest, closed.length, chartArchive, current?.time, revision, until, limit, ...settings];
    const before = known.get(closed);
    if (before?.inputs.every((input, i) => input === inputs[i])) return before.result;
    const result = study(chartIndicatorBars(frame, source, cutoff, readBars, limit), ...settings);
    known.set(closed, { inputs, result });
    return result;
  };
}
