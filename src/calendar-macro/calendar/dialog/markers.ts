import { barEndExclusive, candleBounds, globexBounds } from '../../../market-time/time/clock';
import type { Bar, Frame } from '../../../market-time/types';
import type { TimedEvent } from '../types';

/** Events at one place of the chart. */
export interface EventMark {
  x: number;
  events: TimedEvent[];
}

/** Marks that stand too close for a button each. */
export interface MarkerGroup extends EventMark {
  marks: EventMark[];
}

/** Least distance of two buttons in the lane. */
const groupWidth = 24;
const markWidth = 9;

/** Where the columns of the drawn bars lie: the first one's left edge and their width. */
export interface BarColumns {
  left: number;
  spacing: number;
}

/** Places events (by time) on the drawn bars; those of another trading day than the bars around them stay out. */
export function calendarMarkers(
  events: readonly TimedEvent[],
  bars: readonly Bar[],
  frame: Frame,
  { left, spacing }: BarColumns,
): MarkerGroup[] {
  const groups: MarkerGroup[] = [];
  let place = 0;
  for (const event of events) {
    if (event.allDay || event.cancelled) continue;
    const { time } = event;
    while (place < bars.length && time >= barEndExclusive(frame, bars[place])) place++;
    if (place === bars.length) break;
    const start = frame.key === 'tick' ? bars[place].time : candleBounds(frame, bars[place]).start;
    const isBefore = time < start;
    if (isBefore && (place === 0 || globexBounds(time).start !== globexBounds(start).start)) continue;

    const length = barEndExclusive(frame, bars[place]) - start;
    const x = left + (place + Math.max(0, (time - start) / length)) * spacing;
    const group = groups.at(-1);
    if (!group || x - group.x >= groupWidth) {
      groups.push({ x, events: [event], marks: [{ x, events: [event] }] });
      continue;
    }
    group.events.push(event);
    const mark = group.marks.at(-1)!;
    if (mark.x === x) mark.events.push(event);
    else group.marks.push({ x, events: [event] });
  }
  return groups;
}

/** The colour of a kind of events, as the style sheet names it. */
const kindColor = (kind: string) => `var(--event-${kind.toLowerCase()})`;

/** The fill of a mark: the colour of its kind, or a band for each of its kinds. */
export function markerFill(events: readonly TimedEvent[]): string {
  const colors = [...new Set(events.map(({ kind }) => kindColor(kind)))];
  if (colors.length === 1) return colors[0];
  const share = 100 / colors.length;
  const bands = colors.map((color, index) => `${color} ${index * share}% ${(index + 1) * share}%`);
  return `linear-gradient(135deg, ${bands.join(', ')})`;
}

/** The marks to draw. Where they would cover each other in their two rows, one stands for all and shows every kind. */
export function readableMarks({ x, events, marks }: MarkerGroup): readonly EventMark[] {
  const isCrowded = marks.slice(2).some((mark, index) => mark.x - marks[index].x < markWidth);
  return isCrowded ? [{ x: (x + marks.at(-1)!.x) / 2, events }] : marks;
}

/** The rows of a group's marks: each takes the row in which the mark before it lies further away. */
export function markRows(marks: readonly EventMark[]): (0 | 1)[] {
  const last = [-Infinity, -Infinity];
  return marks.map(({ x }) => {
    const row = last[0] <= last[1] ? 0 : 1;
    last[row] = x;
    return row;
  });
}
