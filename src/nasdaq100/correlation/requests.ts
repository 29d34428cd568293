import { firstBarFrom } from '../../market-time/candles/bars';
import { barEnd, globexBounds, minute } from '../../market-time/time/clock';
import { frames } from '../../market-time/time/frames';
import type { Bar, Frame } from '../../market-time/types';
import type { ComparisonPeer } from './comparison-contracts';
import { isFreshBar, lastComparisonBar } from './returns';

const studyUnit = '5m';
const studyBars = 450;
const spareBars = 30;

/** What the chart shows when the compared contracts are asked for. */
export interface ShownWindow {
  now: number;
  unitKey: string;
  /** Candles on screen. */
  count: number;
  /** End of the last candle on screen while the trader looks back. */
  endTime?: number;
  replay: boolean;
}

/** The stretch of time over which bars are wanted. */
export interface ComparisonSpan {
  frame: Frame;
  /** It ends in the past, where nothing is added any more. */
  past: boolean;
  end: number;
  /** `end`, held still until the next bar can be there. */
  cutoff: number;
  maxBars: number;
}

/** The bars of one compared contract that the chart or the study wants. */
export interface ComparisonRequest extends ComparisonPeer {
  span: ComparisonSpan;
  color: string;
  /** Asked when the first contract has no bars. */
  alternate?: Pick<ComparisonPeer, 'id' | 'contractName'>;
}

/** A request with the bars that are known for it. */
export interface ComparisonSource extends ComparisonRequest {
  bars: readonly Bar[];
  /** They were loaded at least once, or tried to be. */
  loaded: boolean;
  /** The time up to which VevozudU's bars are complete. */
  readAt?: number;
  error?: boolean;
}

const frameOf = (key: string): Frame | undefined => frames.find(frame => frame.key === key);

/** The end of the last bar of a unit that is over by a time. */
function lastEnd(frame: Frame, time: number): number {
  if (frame.key === '1d') {
    const { start, end } = globexBounds(time);
    return time < end ? start : end;
  }
  const length = frame.minutes! * minute;
  return Math.floor(time / length) * length;
}

/** The span of the chart's lines, and that of the study, which there is no such thing as in a replay. */
export function comparisonSpans({ now, unitKey, count, endTime, replay }: ShownWindow): {
  plot: ComparisonSpan;
  study?: ComparisonSpan;
} {
  const shown = frameOf(unitKey);
  const frame = shown && shown.minutes! >= 1 ? shown : frameOf('1m')!;
  const past = replay || endTime !== undefined;
  const end = Math.min(endTime ?? now, now);
  const thisMinute = Math.floor(now / minute) * minute;
  return {
    plot: {
      frame,
      past,
      end,
      cutoff: past ? lastEnd(frame, end) : thisMinute,
      maxBars: Math.max(studyBars, count + spareBars),
    },
    study: replay
      ? undefined
      : { frame: frameOf(studyUnit)!, past: false, end: now, cutoff: thisMinute, maxBars: studyBars },
  };
}

/** Whether the bars of a source serve: the study's only as long as they speak for now. */
export function isUsable({ span, bars, readAt = span.end }: ComparisonSource): boolean {
  if (span.past || span.frame.key !== studyUnit) return bars.length > 0;
  const last = lastComparisonBar(bars, readAt);
  return last !== undefined && isFreshBar(last, span.end);
}

/** The bars that had closed when they were read: a later one may still have changed. */
export function closedBars({ bars, readAt, span }: ComparisonSource): readonly Bar[] {
  if (readAt === undefined) return bars;
  return bars.slice(0, firstBarFrom(bars, readAt - span.frame.minutes! * minute + 1));
}

/** The bars inside the span: of a past one only those that were over. */
export function shownBars(bars: readonly Bar[], { frame, past, end }: ComparisonSpan): readonly Bar[] {
  const isInside = (bar: Bar) => (past ? barEnd(frame, bar) : bar.time) <= end;
  const count = bars.findLastIndex(isInside) + 1;
  return count === bars.length ? bars : bars.slice(0, count);
}
