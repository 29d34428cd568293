/*
 * Paints the chart's own parts onto the canvas: grid, candles, clipped texts, cursor, volume, time
 * axis and session bands. `basePaint` pairs each function with a slot number, and they read the
 * same kind of prepared `Drawing`, so positions and sizes agree without one function passing
 * anything to another. The drawing must hold a plot and at least one candle, because `view.plot`
 * and the last candle are read without a check.
 */
import type { SessionBand } from '../../market-time/levels/session-levels';
import { barEnd } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { missing, number, preciseClock, replaySessionDate } from '../../shell/formats';
import type { TimeLabel } from '../geometry';
import { labelGap, placeTimeLabels } from '../geometry';
import { axisFont, palette } from '../palette';
import type { Drawing } from '../surface';
import { slots } from '../types';
import { drawLabelColumn, drawLevelLines } from './level-lines';

const datedUnits = new Set(['1d', '1w', '1mo']);
const cursorDash = [3, 4];

/** What the chart draws itself, by slot. */
export const basePaint: readonly [slot: number, draw: (drawing: Drawing) => void][] = [
  [slots.grid, drawGrid],
  [slots.levels, drawLevelLines],
  [slots.candles, drawCandles],
  [slots.texts, writeTexts],
  [slots.cursor, drawCursorLine],
  [slots.labels, drawLabelColumn],
  [slots.volume, drawVolume],
  [slots.axis, drawTimeAxis],
  [slots.sessions, drawSessions],
  [slots.badge, drawCursorTime],
];

function drawGrid({ view, labels, left, right, width, bottom, y, line, text }: Drawing): void {
  const { lower, span } = view.plot!;
  for (let step = 0; step <= 5; step++) {
    const price = lower + (span * step) / 5;
    const height = y(price);
    line(left, height, right, height, palette.grid);
    // The lowest text stands above its line, clear of the clock.
    const middle = Math.min(height, bottom - 5);
    // A price label closer than `labelGap` takes the place of the grid text, while the grid line
    // itself stays.
    if (!labels.some(({ labelY }) => Math.abs(labelY - middle) < labelGap))
      text(number(price), width - 3, middle + 3, { align: 'right', font: axisFont });
  }
}

function drawCandles({
  input,
  facts,
  view,
  bars,
  bodyWidth,
  x,
  y,
  top,
  bottom,
  line,
  candle,
}: Drawing): void {
  const { selectedBar, priceCursorEnabled } = view;
  bars.forEach((bar, index) => {
    const center = x(index);
    // With the price cursor on, `drawCursorTime` draws this line instead and takes it down through
    // the volume row.
    if (bar === selectedBar && !priceCursorEnabled)
      line(center, top, center, bottom, palette.cursor, cursorDash);
    // A candle with a footprint gets a body of at most 4 pixels; one that is already thinner keeps
    // its width.
    const body = facts.footprint?.has(bar) ? Math.min(4, bodyWidth) : bodyWidth;
    candle(center, bar, y, body, bar === input.source.current ? 1.5 : 1);
  });
}

function writeTexts({ context, taken, left, right, height }: Drawing): void {
  context.beginPath();
  context.rect(left, 0, right - left, height);
  context.clip();
  for (const { write } of taken) write();
}

function drawCursorLine({ view, labels, left, right, line }: Drawing): void {
  const cursor = view.priceCursorEnabled && labels.find(({ kind }) => kind === 'cursor');
  if (cursor) line(left, cursor.lineY, right, cursor.lineY, palette.cursor, [4, 3]);
}

function drawVolume({ input, lastVolume, bars, rows, bodyWidth, x, ...drawing }: Drawing): void {
  if (!input.volume) return;
  const { left, right, width, line, text, box } = drawing;
  const { volumeTop, volumeBottom } = rows;
  // Undefined and NaN fail these comparisons too, so they count as unknown just like zero and
  // infinity.
  const isKnown = (volume: number | undefined) => volume! > 0 && volume! < Number.POSITIVE_INFINITY;
  const rose = ({ o, c }: Bar) => c >= o;
  const last = bars.at(-1)!;
  line(left, volumeTop, right, volumeTop, palette.grid);
  text('Dernier vol.', width - 3, volumeTop + 13, { align: 'right', font: axisFont });
  const color = lastVolume === missing ? palette.text : rose(last) ? palette.up : palette.down;
  text(lastVolume, width - 3, volumeTop + 29, { color, align: 'right', font: axisFont });

  // Stays 0 when no volume is known, but then each candle is skipped below before anything is
  // divided by it.
  const largest = bars.reduce((most, { v }) => (isKnown(v) ? Math.max(most, v!) : most), 0);
  bars.forEach((bar, index) => {
    if (!isKnown(bar.v)) return;
    // Three pixels stay free under the separator line, and a tiny volume still shows as 1 pixel.
    // With 43 pixels of room and a largest volume of 200, a volume of 50 gives 50 / 200 * 40 = 10
    // pixels.
    const height = Math.max(1, (bar.v! / largest) * (volumeBottom - volumeTop - 3));
    const color = rose(bar) ? '#4da88b' : '#bc6a7c';
    box(x(index) - bodyWidth / 2, volumeBottom - height, bodyWidth, height, color);
  });
}

/** Days and longer are named by their date, shorter bars by their time. */
function axisText(unitKey: string): (time: number) => string {
  return datedUnits.has(unitKey) ? replaySessionDate : preciseClock;
}

/**
 * Yields session starts first, then evenly spaced candles, then the newest candle, which may
 * repeat an earlier candidate. `placeTimeLabels` gets them in this order.
 */
function* timeCandidates({ input, frame, bars, bands, left, spacing, x }: Drawing): Generator<TimeLabel> {
  const { unitKey, equity } = input;
  const format = axisText(unitKey);
  // A futures day is called by the date on which it closes, not by the evening on which it opens.
  const timeOf = (bar: Bar) => (frame?.key === '1d' && !equity ? barEnd(frame, bar) : bar.time);
  for (const band of bands)
    if (band.startsSession) yield { text: format(band.firstTime), x: left + band.left * spacing };
  // Keeps these candidates at least 78 pixels apart: at 10 pixels per candle the step is 8, which
  // makes 80 pixels.
  const step = Math.max(1, Math.ceil(78 / spacing));
  for (let index = 0; index < bars.length; index += step)
    yield { text: format(timeOf(bars[index])), x: x(index) };
  yield { text: format(timeOf(bars.at(-1)!)), x: x(bars.length - 1) };
}

function drawTimeAxis(drawing: Drawing): void {
  const { input, rows, left, width, candleRight, line, text, measure, badge } = drawing;
  const top = rows.volumeBottom + 1;
  line(left, top, width - 4, top, palette.edge);
  const clock = `${preciseClock(input.now)} NY`;
  const clockWidth = measure(clock, axisFont) + 12;
  const clockLeft = width - clockWidth - 4;
  badge(clock, clockLeft, top + 2, clockWidth, 16, axisFont);
  // Labels have room up to the last candle's edge or 6 pixels before the clock, whichever is
  // further left.
  const limit = Math.min(candleRight, clockLeft - 6);
  const labels = placeTimeLabels(timeCandidates(drawing), left, limit, label => measure(label, axisFont));
  for (const label of labels) text(label.text, label.x, top + 13, { font: axisFont });
}

/** The bands as they are seen: 100-tick candles leave time between them, which has no room on the chart. */
function joinBands(bands: readonly SessionBand[]): Iterable<SessionBand> {
  const joined = new Map<string, SessionBand>();
  for (const band of bands) {
    const key = `${band.date} ${band.label}`;
    const before = joined.get(key);
    // The first band fixes the left edge and the place in the order; later ones with the same date
    // and label only move the right edge. A copy is stored, so the bands of the drawing stay
    // unchanged.
    joined.set(key, before ? { ...before, right: band.right } : band);
  }
  return joined.values();
}

function drawSessions({ bands, rows, left, spacing, text, measure, box }: Drawing): void {
  for (const { left: from, right: to, label, short, lane } of joinBands(bands)) {
    const start = left + from * spacing;
    const width = Math.max(1, (to - from) * spacing - 1);
    const top = rows.sessionTop + lane * 17;
    box(start, top, width, 15, lane ? '#493859' : '#254558');
    // Takes the full label if it fits with 5 pixels to spare, else the short one; if neither fits,
    // the band stays without text.
    const name = [label, short].find(written => measure(written, axisFont) <= width - 5);
    if (name) text(name, start + width / 2, top + 11, { color: '#dbe5f0', align: 'center', font: axisFont });
  }
}

function drawCursorTime(drawing: Drawing): void {
  const { input, view, bars, left, right, top, height, rows, x, line, measure, badge } = drawing;
  const { selectedBar, priceCursorEnabled } = view;
  if (!priceCursorEnabled || !selectedBar) return;
  // `indexOf` compares objects, so the selected bar has to be the very one in `bars`, not an equal
  // copy.
  const center = x(bars.indexOf(selectedBar));
  line(center, top, center, rows.volumeBottom, palette.cursor, cursorDash);
  const date = datedUnits.has(input.unitKey) ? `${axisText(input.unitKey)(selectedBar.time)} · ` : '';
  const time = `${date}${preciseClock(selectedBar.time)} NY`;
  const width = measure(time, axisFont) + 10;
  // Centres the badge on the candle but keeps it inside the plot: with a right edge of 400, a
  // width of 100 and a centre of 380, it starts at 300 instead of 330.
  const start = Math.max(left, Math.min(right - width, center - width / 2));
  badge(time, start, height - 19, width, 17, axisFont);
}
