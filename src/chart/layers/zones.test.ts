/*
 * Draws the zones layer on made-up candles and checks the recorded canvas calls and texts against
 * the layout's own scale. One test follows a price gap from its place to its name, the other a
 * structure break that leaves the plot.
 */
import { expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { candles, drawingOf, drawLayers } from './drawn-layers.fixture';
import { zonesLayer } from './zones';

const start = Date.parse('2026-03-05T10:00-05:00');

test('a gap is filled and named to the right edge, from the candle that left it open', () => {
  // The second candle spans 101 to 107. The first one's high is 101 and the third one's low is
  // 107, so the gap lies exactly between them.
  const bars = candles(start, [100, 104, 108, 108, 108, 108]).map(
    (bar, index): Bar => ({ ...bar, h: bar.c + (index === 1 ? 3 : 1), l: bar.c - (index === 1 ? 3 : 1) }),
  );
  const input = drawingOf(bars, { overlays: { '1m': ['FVG'] } });
  const { calls, texts, layout } = drawLayers([zonesLayer()], input);
  const { x, y, spacing, right } = layout;
  const [zone] = calls.filter(({ fill, name }) => name === 'fillRect' && fill === '#55dcb028');
  const [left, top, width, height] = (zone.args as number[]).map(Math.round);
  expect([left, left + width]).toEqual([Math.round(x(1) - spacing / 2), right]);
  expect([top, top + height]).toEqual([Math.round(y(107)), Math.round(y(101))]);
  expect(texts()).toContain('FVG · 1 min');

  // Looked at before the third candle closed, there was no gap.
  const shown = bars.slice(0, 2);
  // The cutoff is the end of the second candle, one before the gap is complete.
  const past = { ...input, bars: shown, endTime: shown[1].time, cutoff: start + 2 * minute };
  expect(drawLayers([zonesLayer()], past).texts()).not.toContain('FVG · 1 min');
});

test('a break far outside the plot is neither drawn nor named', () => {
  const swings = [100, 101, 110, 101, 100, 101, 111, 112, 112];
  const bars = candles(start, [...swings, ...Array(30).fill(150)]);
  const overlays = { '1m': ['BOS'] };
  expect(drawLayers([zonesLayer()], drawingOf(bars, { overlays })).texts()).toContain('BOS · 1 min');
  // From the thirteenth candle on all closes are 150, so the scale no longer reaches down to the
  // peak near 110 that was broken.
  const late = drawingOf(bars, { overlays, bars: bars.slice(12) });
  expect(drawLayers([zonesLayer()], late).texts()).not.toContain('BOS · 1 min');
});
