/*
 * Draws compact charts on a recording canvas and checks the texts and geometry that come out.
 * Without a cursor, the last two texts drawn are the time labels at the two ends of the axis.
 */
import { expect, test } from 'vitest';
import { hour } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { createChartView } from '../chart-view';
import { recordingCanvas } from '../recording-canvas.fixture';
import { drawSessionChart } from './session-chart';

const start = Date.parse('2026-03-05T09:00-05:00');
const bars: Bar[] = [0, 1, 2].map(index => ({ time: start + index * hour, o: 10, h: 12, l: 9, c: 11 }));
const fill = (time: number, price: number) => ({ time, price, color: '#fff', label: `à ${price}` });

test('a canvas without room keeps its picture', () => {
  // One pixel under the minimum width of 120.
  const { canvas, calls } = recordingCanvas(119, 80);
  expect(drawSessionChart(canvas, bars, 0.25)).toBeUndefined();
  expect(calls).toEqual([]);
});

// Any fill brings seconds. Fills exactly 12 hours apart reach the half-day limit, so their labels
// carry the date.
test.each([
  ['hours and minutes', {}, ['09:00', '11:00']],
  ['a publication to the second', { seconds: true }, ['09:00:00', '11:00:00']],
  ['fills without bars', { executions: [fill(start, 10), fill(start + hour, 11)] }, ['09:00:00', '10:00:00']],
  ['fills of two days', { executions: [fill(start, 10), fill(start + 12 * hour, 11)] }, ['5 mars', '5 mars']],
])('%s', (_, options, times) => {
  const { canvas, texts } = recordingCanvas(400, 200);
  drawSessionChart(canvas, 'executions' in options ? [] : bars, 0.25, options);
  expect(texts().slice(-2)).toEqual(times.map(time => expect.stringContaining(time)));
});

test('lanes shorten the plot, and the main price cursor reads it without offering orders', () => {
  const { canvas, texts } = recordingCanvas(400, 300);
  const view = createChartView(() => {});
  const cursor = { view, key: '1h', scope: bars };
  const lanes = () => [{ id: 'events', order: 1, height: 26 }];
  const layout = drawSessionChart(canvas, bars, 0.25, { cursor, lanes })!;
  // The lane takes 26 of 300 pixels, which leaves 274; the time labels take 24 more, so the plot
  // ends at 250.
  expect([layout.laneTop('events'), layout.bottom]).toEqual([274, 250]);

  view.setPriceCursor(true);
  // The column of the second bar, halfway up a scale around 9 to 12: 10:00 and 10.50. The first
  // drawing has already placed the plot that the view reads here.
  const middle = { clientX: layout.x(1), clientY: (layout.top + layout.bottom) / 2 };
  expect(view.selectChartCandle(middle)).toBe(true);
  expect(view.chartPriceAt(middle)).toBeUndefined();
  drawSessionChart(canvas, bars, 0.25, { cursor, lanes });
  expect(texts().slice(-2)).toEqual(['10,50', '10:00 NY']);
});
