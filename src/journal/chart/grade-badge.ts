/*
 * Places and draws the square badge of a graded setup. The geometry is computed first, without a
 * canvas, from the cue, the candles known by `now` and the layout; it tries places around the
 * entry and falls back to a corner. Drawing then relies on that result alone: no box means nothing
 * is drawn, and no anchor means no connecting line. Grade and palette are tied together by the
 * first character of the grade.
 */
import type { Surface } from '../../chart/types';
import { barEndExclusive } from '../../market-time/time/clock';
import { indicatorFrames } from '../../market-time/time/frames';
import type { Bar, Frame } from '../../market-time/types';
import { clamp } from '../../shell/values/clamp';
import type { SetupGradeCue } from '../types';

type BadgeLayout = Pick<Surface, 'left' | 'right' | 'top' | 'bottom' | 'spacing' | 'x' | 'y'>;

/** A place on the canvas. */
export interface BadgeBox {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** Where the badge of a graded setup stands. Off its candle it says so. */
export interface SetupGradeGeometry {
  status: 'no-data' | 'future' | 'too-small' | 'anchored' | 'overlay';
  grade: string;
  directionLabel: string;
  caption: string;
  box?: BadgeBox;
  /** The entry point that the badge belongs to. */
  anchor?: { x: number; y: number };
  /** The right edge of the real candles. */
  right: number;
}

const inset = 6;
const largest = 48;
const smallest = 40;
/**
 * Gives A+, A, A- and so on down to C-, the only grades that are accepted.
 */
const grades = ['A', 'B', 'C'].flatMap(letter => [`${letter}+`, letter, `${letter}-`]);
/**
 * Looked up by the first character of the grade, so `A-` takes the colours of A. The dash needs
 * its own entry because it replaces an invalid grade.
 */
const palettes: Readonly<Record<string, { ground: string; border: string; text: string }>> = {
  A: { ground: '#21613f', border: '#9ae8b5', text: '#f1fff5' },
  B: { ground: '#885a1d', border: '#ffd28a', text: '#fff8e9' },
  C: { ground: '#883541', border: '#ffb1bc', text: '#fff2f4' },
  '—': { ground: '#455263', border: '#aebfd2', text: '#f0f4f9' },
};

/**
 * Blank text becomes empty, which lets the caller fall back with `||`.
 */
const clean = (text = '') => text.trim().replace(/\s+/g, ' ').slice(0, 80);

function isInside(inner: BadgeBox, outer: BadgeBox): boolean {
  return (
    inner.left >= outer.left &&
    inner.right <= outer.right &&
    inner.top >= outer.top &&
    inner.bottom <= outer.bottom
  );
}

/** The entry of a setup on its own candle; nothing where that can't be shown. */
function findAnchor(
  { frame, time, entry }: SetupGradeCue,
  bars: readonly Bar[],
  layout: BadgeLayout & { realRight: number },
  unit: Frame,
): { x: number; y: number } | undefined {
  const { left, top, bottom, realRight, x, y } = layout;
  const key = clean(frame);
  if (key !== 'current' && !indicatorFrames.some(known => known.key === key)) return undefined;
  // A candle's end is exclusive, so a time on the boundary belongs to the next candle. A miss
  // gives −1, which still yields a place; the return therefore checks the index too.
  const index = bars.findIndex(bar => bar.time <= time && time < barEndExclusive(unit, bar));
  const place = { x: x(index), y: y(entry) };
  const isShown = place.x >= left && place.x <= realRight && place.y >= top && place.y <= bottom;
  return index >= 0 && isShown ? place : undefined;
}

/** Places the badge beside the entry on the setup's own candle, else in a corner. */
export function setupGradeGeometry(
  cue: SetupGradeCue,
  bars: readonly Bar[],
  layout: BadgeLayout,
  { unit, now }: { unit?: Frame; now: number },
): SetupGradeGeometry {
  const { left, right, top, bottom, spacing, x } = layout;
  // Side and grade must both be valid, or the grade is replaced by the dash.
  const isKnown = (cue.side === 1 || cue.side === -1) && grades.includes(cue.grade);
  const grade = isKnown ? cue.grade : '—';
  const directionLabel = cue.side === 1 ? 'LONG' : cue.side === -1 ? 'SHORT' : '—';
  const name = clean(cue.label) || clean(cue.frame);
  const real = bars.filter(({ time }) => time <= now);
  // The right edge of the last candle that has begun, kept within the plot. It bounds the badge,
  // so the space after the real candles stays free.
  const realRight = Math.min(right, x(real.length - 1) + spacing / 2);
  const result = (
    status: SetupGradeGeometry['status'],
    place?: Pick<SetupGradeGeometry, 'box' | 'anchor'>,
  ): SetupGradeGeometry => {
    const caption = ['Setup', name, status === 'overlay' && 'repère'].filter(Boolean).join(' · ');
    return { status, grade, directionLabel, caption, right: realRight, ...place };
  };
  if (cue.time > now) return result('future');
  if (!real.length) return result('no-data');
  // The badge shrinks with the room between the insets: 44 free pixels give a badge of 44, and
  // less than 40 gives none. The negated test below also catches NaN.
  const size = Math.min(largest, realRight - left - 2 * inset, bottom - top - 2 * inset);
  if (!(size >= smallest)) return result('too-small');

  const area = { left: left + inset, right: realRight - inset, top: top + inset, bottom: bottom - inset };
  const boxAt = (from: number, above: number): BadgeBox => ({
    left: from,
    top: above,
    right: from + size,
    bottom: above + size,
  });
  // Only candles up to `now` are searched. Without a unit their ends can't be told, so the badge
  // goes to the corner.
  const found = unit && findAnchor(cue, real, { ...layout, realRight }, unit);
  if (!found) return result('overlay', { box: boxAt(area.left, area.top) });

  // Half a candle plus 8, but at least 12 from the centre: a spacing of 20 gives 18, a spacing of
  // 4 gives 12.
  const offset = Math.max(12, spacing / 2 + 8);
  // The order is the preference: right of the entry before left, and on each side above before
  // below.
  const places = [found.x + offset, found.x - offset - size].flatMap(from =>
    [found.y - size - 20, found.y + 24].map(above => boxAt(from, above)),
  );
  const free = places.find(place => isInside(place, area));
  if (free) return result('anchored', { box: free, anchor: found });
  // The entry stays in sight.
  const isInCorner = found.x < area.left + size + 14 && found.y < area.top + size + 14;
  // No anchor is passed, so no line will be drawn from the corner. If the entry was found under
  // the upper left corner or within 14 pixels of it, the badge moves to the lower left.
  return result('overlay', { box: boxAt(area.left, isInCorner ? area.bottom - size : area.top) });
}

/** Draws the badge with the line to its entry. */
export function drawSetupGrade(surface: Surface, geometry: SetupGradeGeometry): void {
  const { context, left, top, bottom, text, measure, line, box: fill } = surface;
  const { box, anchor, grade, directionLabel, caption, right } = geometry;
  if (!box) return;
  const colors = palettes[grade[0]];
  // The new path keeps earlier shapes out of the clip. The clip ends at the last real candle and
  // also cuts the line and the caption.
  context.beginPath();
  context.rect(left, top, right - left, bottom - top);
  context.clip();
  if (anchor) {
    // Clamping the entry to the box gives the nearest point of the badge, where the line ends.
    const end = { x: clamp(anchor.x, box.left, box.right), y: clamp(anchor.y, box.top, box.bottom) };
    const length = Math.hypot(end.x - anchor.x, end.y - anchor.y);
    // The line starts 7 pixels away from the entry. For an entry at (210, 150) and a box whose
    // nearest corner is (228, 130), the length is about 26.9 and the start about (214.7, 144.8). A
    // length of zero makes this share useless, but the test for more than 8 then skips the line.
    const share = 7 / length;
    const start = { x: anchor.x + (end.x - anchor.x) * share, y: anchor.y + (end.y - anchor.y) * share };
    if (length > 8) line(start.x, start.y, end.x, end.y, colors.border, [], 1);
  }
  const size = box.right - box.left;
  fill(box.left, box.top, size, size, colors.ground);
  context.strokeStyle = colors.border;
  context.lineWidth = 1.5;
  context.strokeRect(box.left, box.top, size, size);

  const write = (value: string, share: number, preferred: number) => {
    const width = measure(value, `bold ${preferred}px system-ui`);
    const room = size - 6;
    // Text that is too wide shrinks in proportion to the room, but never below 7 pixels. Text of
    // 60 at size 12 in a room of 42 gets floor(8.4) = 8.
    const height = width > room ? Math.max(7, Math.floor((preferred * room) / width)) : preferred;
    const font = `bold ${height}px system-ui`;
    text(value, box.left + size / 2, box.top + share * size, { color: colors.text, align: 'center', font });
  };
  // A badge of 48 prefers 12 pixels here and 11 for the grade; one of 40 prefers 10 for both.
  write(directionLabel, 0.38, Math.min(12, Math.floor(0.27 * size)));
  write(`SETUP ${grade.replace('-', '−')}`, 0.75, Math.min(11, Math.floor(0.25 * size)));
  const captionFont = '10px system-ui';
  // The caption is left out as a whole when it would pass the last real candle or the bottom of
  // the plot.
  const fits = box.left + measure(caption, captionFont) <= right - 3 && box.bottom + 12 <= bottom - 2;
  if (fits) text(caption, box.left, box.bottom + 12, { color: colors.border, font: captionFont });
}
