/*
 * Draws a session as a frame around the candles that it covers. The geometry step cuts the session
 * to the time known so far, measures each overlapping candle's share and collects the extremes;
 * the drawing step turns those shares into pixels and adds a caption if one fits. A main session
 * and its overlays go through the same steps one after another, and only the captions are shifted
 * by row.
 */
import { clipToPlot } from '../../chart/layers/segments';
import type { Surface } from '../../chart/types';
import { barEndExclusive } from '../../market-time/time/clock';
import type { Bar, Frame } from '../../market-time/types';
import { clamp } from '../../shell/values/clamp';
import type { SessionFocus } from '../types';

/** A displayed candle with the part of it that lies in the session, in shares of its length. */
export interface SessionItem {
  index: number;
  /**
   * Both bounds are times, already cut to the candle and to the known part of the session.
   */
  from: number;
  to: number;
  leftFraction: number;
  rightFraction: number;
}

/** Where a session lies among the displayed candles, and what is missing there. */
export interface SessionFocusGeometry {
  status: 'invalid' | 'not-started' | 'out-of-view' | 'visible';
  items: readonly SessionItem[];
  /**
   * The extremes stay infinite until a usable candle is found, so they only mean something when
   * the status is `visible`.
   */
  high: number;
  low: number;
  /** Some candle reaches beyond the session. */
  partial: boolean;
  /** The session reaches beyond the displayed candles. */
  viewportPartial: boolean;
  /** Candles that can't be used. */
  skipped: number;
}

const usualColor = '#75bcff';
const captionFont = 'bold 10px system-ui';
const ground = '#142137e8';
const rowHeight = 15;

function candleSpan(bars: readonly Bar[], index: number, unit: Frame | undefined): [number, number] {
  const bar = bars[index];
  // Without a unit the end comes from the candle itself, then from the next candle's opening. A
  // last candle with neither gets NaN and is skipped later.
  const end = unit ? barEndExclusive(unit, bar) : (bar.endTime ?? bars[index + 1]?.time ?? Number.NaN);
  return [bar.time, end];
}

/** Finds the candles of a session. What comes after its reading or after `now` isn't known. */
export function sessionFocusGeometry(
  bars: readonly Bar[],
  focus: SessionFocus | undefined,
  { unit, now }: { unit?: Frame; now: number },
): SessionFocusGeometry {
  // Missing values become NaN, which fails the checks below, so an absent focus ends as `invalid`.
  const { start = Number.NaN, end = Number.NaN, asOf = Number.NaN } = focus ?? {};
  const items: SessionItem[] = [];
  let high = -Infinity;
  let low = Infinity;
  let skipped = 0;
  const result = (status: SessionFocusGeometry['status'], cut = {}) => ({
    status,
    items,
    high,
    low,
    skipped,
    partial: false,
    viewportPartial: false,
    ...cut,
  });
  if (!Number.isFinite(asOf) || !(start < end && end < Infinity)) return result('invalid');
  // A session still running is measured up to `now` or its reading, whichever is earlier, and not
  // to its planned end.
  const known = Math.min(end, asOf, now);
  if (known <= start) return result('not-started');

  bars.forEach((bar, index) => {
    const [opened, closed] = candleSpan(bars, index, unit);
    const from = Math.max(start, opened);
    const to = Math.min(known, closed);
    // A candle without a usable length counts as skipped wherever it lies, since its overlap can't
    // be told; one with unusable prices counts only inside the session.
    if (!(closed > opened)) skipped++;
    else if (from < to) {
      if (!(bar.h >= bar.l)) {
        skipped++;
        return;
      }
      const share = (time: number) => (time - opened) / (closed - opened);
      items.push({ index, from, to, leftFraction: share(from), rightFraction: share(to) });
      // The whole candle counts, even when only part of it lies in the session, because its high
      // and low have no time of their own.
      high = Math.max(high, bar.h);
      low = Math.min(low, bar.l);
    }
  });
  if (!items.length) return result('out-of-view');
  // The end is compared with `known` and not with `end`. A session planned up to minute 30 but
  // known up to 18 isn't cut by the view if its last item reaches 18.
  return result('visible', {
    partial: items.some(({ leftFraction, rightFraction }) => leftFraction > 0 || rightFraction < 1),
    viewportPartial: items[0].from > start || items[items.length - 1].to < known,
  });
}

/** The name of a session, which tells its hours, in as many words as the plot has room for. */
function caption({ label }: SessionFocus, geometry: SessionFocusGeometry): string[] {
  const { partial, viewportPartial, skipped } = geometry;
  const name = label.trim().replace(/\s+/g, ' ');
  const overlap = partial ? ' · recouvrement partiel' : '';
  const remarks = [overlap, viewportPartial && ' · fenêtre visible', skipped > 0 && ' · données partielles'];
  // The longer version comes first because the caller takes the first that fits. The shorter one
  // halves the limit of the name and keeps only the remark on overlap.
  return [
    `${name ? `Session ${name.slice(0, 90)}` : 'Session'}${remarks.filter(Boolean).join('')}`,
    `Session ${name.slice(0, 45)}${overlap}`,
  ];
}

function drawInterval(surface: Surface, focus: SessionFocus, row: number, now: number): void {
  const { context, bars, frame: unit, left, right, top, bottom, spacing, x, y, measure, text, box } = surface;
  const geometry = sessionFocusGeometry(bars, focus, { unit, now });
  const { status, items, high, low } = geometry;
  // Exactly six hex digits are required, because two more are appended as opacity for the fill.
  const color = /^#[\da-f]{6}$/i.test(focus.color ?? '') ? focus.color! : usualColor;
  const offset = row * rowHeight;
  const fits = (line: string) => measure(line, captionFont) < right - left - 12;
  if (status === 'out-of-view') {
    const line = `Session ${focus.label.slice(0, 60)} · hors de la fenêtre visible`;
    const baseline = Math.min(bottom - 4, top + 13 + offset);
    if (fits(line)) text(line, left + 6, baseline, { color, font: captionFont });
  }
  if (status !== 'visible') return;

  const first = items[0];
  const last = items[items.length - 1];
  // `x` gives the centre of a candle, so half the spacing leads back to its left edge. With a
  // centre of 210, a spacing of 20 and a share of 0.25 the edge is 200 + 5 = 205.
  const edge = ({ index }: SessionItem, share: number) =>
    clamp(x(index) - spacing / 2 + share * spacing, left, right);
  const from = edge(first, first.leftFraction);
  const to = edge(last, last.rightFraction);
  const above = clamp(y(high) - 5, top, bottom);
  const below = clamp(y(low) + 5, top, bottom);
  // A band wholly above or below the plot is clamped to no height and ends here.
  if (!(from < to && above < below)) return;
  box(from, above, to - from, below - above, `${color}16`);
  context.strokeStyle = color;
  context.lineWidth = 2;
  context.strokeRect(from, above, to - from, below - above);

  // If neither version fits, the frame stays without a name.
  const line = caption(focus, geometry).find(fits);
  if (!line) return;
  const width = measure(line, captionFont);
  // `fits` kept 12 pixels free, so the upper limit of this clamp can't fall below the lower one.
  const start = clamp(from + 4, left + 5, right - width - 5);
  // With more than 18 pixels over the band the caption stands above it, otherwise inside. Each
  // further row moves it down by 15, but not below the plot.
  const baseline = Math.min(bottom - 4, (above - top > 18 ? above - 5 : above + 14) + offset);
  box(start - 3, baseline - 11, width + 6, 15, ground);
  text(line, start, baseline, { color, font: captionFont });
}

/** Draws the band of a session around its candles, and those of the sessions that overlap it. */
export function drawSessionFocus(surface: Surface, focus: SessionFocus | undefined, now: number): void {
  if (!focus) return;
  clipToPlot(surface);
  // The main session takes row 0 and its overlays the next rows, so captions at the same height
  // don't cover each other unless the bottom limit stops them. Overlays of an overlay aren't
  // followed.
  const intervals = [focus, ...(focus.overlays ?? [])];
  for (const [row, interval] of intervals.entries()) drawInterval(surface, interval, row, now);
}
