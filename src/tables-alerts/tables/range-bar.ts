/*
 * Draws a bar as a horizontal line, the low at the left and the high at the right, with pointers
 * for its open and close and marks for its Fibonacci levels. The nodes are built once and then
 * moved by each drawing. Positions are percentages from the left edge; one that is null hides its
 * node.
 */
import { rangePosition } from '../../market-time/indicators/candle-metrics';
import { fibonacci, fibonacciDirection, fibonacciPrice } from '../../market-time/levels/fibonacci';
import type { Bar } from '../../market-time/types';
import { fibLabel, number, pct } from '../../shell/formats';
import { paint, paintAttribute } from '../../shell/paint';
import { appendElement, type CandlePrices, drawCandlePrices, paintPercent } from './cells';

/** A bar's range as a line from its low to its high, with its open, its close and its Fibonacci levels. */
export interface RangeBar {
  track: HTMLElement;
  /**
   * One mark for each level, the level being a fraction of the range.
   */
  marks: { level: number; mark: HTMLElement }[];
  openPointer: HTMLElement;
  pointer: HTMLElement;
  location: HTMLElement;
  prices: CandlePrices;
}

/** Builds the range line and its texts at the end of a cell. */
export function buildRangeBar(parent: Element): RangeBar {
  const track = appendElement(parent, 'span', 'range-track');
  const marks = fibonacci.map(level => ({ level, mark: appendElement(track, 'span', 'range-fib-mark') }));
  const openPointer = appendElement(track, 'span', 'range-open-marker');
  const pointer = appendElement(track, 'span', 'range-close-pointer');
  // The close pointer and the marks need no hiding of their own while the track around them is
  // hidden. The open has its own state, since it can be unknown when the close is not.
  track.hidden = openPointer.hidden = true;
  const endpoints = appendElement(parent, 'span', 'range-endpoints');
  const lowest = appendElement(endpoints, 'span', 'range-low');
  const highest = appendElement(endpoints, 'span', 'range-high');
  const caption = appendElement(parent, 'span', 'range-caption');
  // Properties are evaluated in written order, and each call appends a node: the open thus comes
  // before the location in the caption.
  return {
    track,
    marks,
    openPointer,
    pointer,
    prices: {
      low: appendElement(lowest, 'span'),
      lowTime: appendElement(lowest, 'span'),
      high: appendElement(highest, 'span'),
      highTime: appendElement(highest, 'span'),
      open: appendElement(caption, 'span'),
    },
    location: appendElement(caption, 'span'),
  };
}

/**
 * Shows a node at a percentage of the track, or hides it. A hidden node keeps its old place and
 * title until it is shown again.
 */
function place(node: HTMLElement, level: number | null, title: string): void {
  node.toggleAttribute('hidden', level === null);
  if (level === null) return;
  paintPercent(node, 'left', level);
  paintAttribute(node, 'title', title);
}

/** Draws a bar's range, its levels and the times of its extremes. */
export function drawRangeBar(
  { track, marks, openPointer, pointer, location, prices }: RangeBar,
  bar: Bar | undefined,
  extremes?: Pick<Bar, 'hMinute' | 'lMinute'>,
): void {
  const close = rangePosition(bar);
  // The open stands in for the close to get its position in the range.
  const open = rangePosition(bar && { ...bar, c: bar.o });
  place(openPointer, open, `Open ${number(bar?.o)} · ${pct(open)} du range`);
  track.toggleAttribute('hidden', close === null);
  // Without a position the close pointer and the marks keep their last values, unseen inside the
  // hidden track.
  if (bar && close !== null) {
    paintAttribute(track, 'title', `Bas ${number(bar.l)} · Haut ${number(bar.h)}`);
    place(pointer, close, `Close ${number(bar.c)} · ${pct(close)} du range`);
    const direction = fibonacciDirection(bar);
    for (const { level, mark } of marks) {
      // Levels are measured back from the end of the move. In a rising bar they start at the high,
      // so a level of 0.25 stands at 75 %; in a falling one they start at the low and it stands at
      // 25 %. Without a direction the marks are hidden.
      const position = direction ? (direction > 0 ? 1 - level : level) * 100 : null;
      place(mark, position, `Fibo ${fibLabel(level * 100)} % · ${number(fibonacciPrice(bar, level))}`);
    }
  }
  paint(location, close === null ? '' : `C à ${pct(close)} du range`, 'secondary');
  // Outside the condition above, so that prices and times are also refreshed when there is no bar
  // or no position.
  drawCandlePrices(prices, bar, extremes);
}
