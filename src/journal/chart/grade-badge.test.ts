/*
 * Checks where the badge goes on a plain linear layout, so that each expected pixel can be worked
 * out by hand. One helper varies the cue and the height of the plot, while the candles and the
 * current time stay fixed.
 */
import { expect, test } from 'vitest';
import { candles } from '../../chart/layers/drawn-layers.fixture';
import { minute } from '../../market-time/time/clock';
import { frames } from '../../market-time/time/frames';
import type { SetupGradeCue } from '../types';
import { setupGradeGeometry } from './grade-badge';

const start = Date.parse('2026-03-06T10:00-05:00');
const unit = frames.find(({ key }) => key === '1m')!;
const bars = candles(start, Array(20).fill(100));
const layout = {
  left: 0,
  right: 400,
  top: 0,
  bottom: 300,
  spacing: 20,
  // Candle 10 has its centre at 10.5 × 20 = 210, and an entry of 150 lies at height 300 − 150 =
  // 150.
  x: (index: number) => (index + 0.5) * 20,
  y: (price: number) => 300 - price,
};
const cue: SetupGradeCue = {
  grade: 'A-',
  side: 1,
  entry: 150,
  frame: '1m',
  label: '1 min',
  time: start + 10 * minute,
  setupId: 's',
  accessibleLabel: '',
};
const place = (more: Partial<SetupGradeCue> = {}, bottom = 300) =>
  setupGradeGeometry({ ...cue, ...more }, bars, { ...layout, bottom }, { unit, now: start + 19.5 * minute });

test('the badge stands beside the entry on its candle', () => {
  const { status, caption, anchor, box } = place();
  expect({ status, caption, anchor }).toEqual({
    status: 'anchored',
    caption: 'Setup · 1 min',
    anchor: { x: 210, y: 150 },
  });
  // The gap from the candle's centre is 20 / 2 + 8 = 18, so the left edge is 228. The top is 150 −
  // 48 − 20 = 82, and the side is the full 48.
  expect(box).toEqual({ left: 228, top: 82, right: 276, bottom: 130 });
});

// In turn, no candle holds the time, the height of 300 − 400 = −100 lies above the plot, and the
// frame isn't a known key.
test.each<[string, Partial<SetupGradeCue>]>([
  ['before the chart', { time: start - 1 }],
  ['off the scale', { entry: 400 }],
  ['of an unknown unit', { frame: 'toujours' }],
])('a setup %s is only noted in the corner', (_, more) => {
  expect(place(more)).toMatchObject({
    status: 'overlay',
    caption: 'Setup · 1 min · repère',
    box: { left: 6, top: 6 },
  });
});

test('no grade is drawn before its time, without a side or too small to read', () => {
  expect(place({ time: start + 30 * minute })).toMatchObject({ status: 'future' });
  // An invalid side also voids the grade, even though `A-` is valid by itself.
  expect(place({ side: 0 as 1 })).toMatchObject({ grade: '—', directionLabel: '—' });
  // Insets take 12 of the height: 51 leaves 39, one short of the smallest badge, while 52 leaves
  // exactly 40. The entry at height 150 is then below the plot, hence the corner.
  expect(place({}, 51).status).toBe('too-small');
  expect(place({}, 52).status).toBe('overlay');
});
