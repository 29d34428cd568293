import { barEnd, globexBounds } from '../../market-time/time/clock';
import { frames } from '../../market-time/time/frames';
import type { Bar, BarSeries, Frame, Span } from '../../market-time/types';

/** One slot of the time line: 5 minutes, and its width in pixels. */
export const slotLength = 300_000;
export const slotWidth = 76;

/** The units that have a track, one slot or longer. */
export const variationFrames: readonly Frame[] = frames.filter(({ minutes = 0 }) => minutes >= 5);

/** A bar on its track, in pixels from the start of the session. */
export interface VariationCell {
  bar: Bar;
  left: number;
  width: number;
  /** Close minus open, in points and in per cent of the open. */
  points: number;
  percentage: number;
}

/** The bars of one Globex session on their tracks. */
export interface VariationWindow extends Span {
  /** End of the slot that holds the reference: no box goes further. */
  filledUntil: number;
  rows: { frame: Frame; cells: VariationCell[] }[];
}

let session: Span = { start: 0, end: 0 };

/** Lays out the bars of the Globex session that holds `reference`. A replay shows no bar before it has closed. */
export function variationWindow(
  series: ReadonlyMap<string, Pick<BarSeries, 'closed' | 'current'>>,
  reference: number,
  replay = false,
): VariationWindow {
  if (reference < session.start || reference >= session.end) session = globexBounds(reference);
  const { start, end } = session;
  const filledUntil = Math.min(end, (Math.floor(reference / slotLength) + 1) * slotLength);
  const pixels = (duration: number) => (duration / slotLength) * slotWidth;

  const layOut = (frame: Frame): VariationCell[] => {
    const { closed = [], current } = series.get(frame.key) ?? {};
    const cells: VariationCell[] = [];
    let next: Bar | undefined;
    const add = (bar: Bar) => {
      const barStop = barEnd(frame, bar);
      const from = Math.max(start, bar.time);
      const stop = Math.min(barStop, next?.time ?? Number.POSITIVE_INFINITY, filledUntil);
      next = bar;
      const known = bar.time <= reference && (!replay || bar === current || barStop <= reference);
      if (!known || stop <= from || !(bar.o > 0) || !Number.isFinite(bar.o) || !Number.isFinite(bar.c))
        return;
      const points = bar.c - bar.o;
      const percentage = (points / bar.o) * 100;
      cells.push({ bar, left: pixels(from - start), width: pixels(stop - from), points, percentage });
    };
    if (current) add(current);
    // Backwards from the newest bar: whatever lies before a bar that opens the session belongs to earlier ones.
    for (let i = closed.length - 1; i >= 0 && !(next && next.time <= start); i--)
      if (closed[i].time !== current?.time) add(closed[i]);
    return cells.reverse();
  };
  return { start, end, filledUntil, rows: variationFrames.map(frame => ({ frame, cells: layOut(frame) })) };
}
