/*
 * Checks how texts find room on the plot and when they are painted. A bare surface records what
 * `nameLine` reserves, so shortening and stacking show without a canvas; the last test runs real
 * layers to see the order of the drawing calls.
 */
import { expect, test } from 'vitest';
import { type LayerPlan, type PlotText, type Surface, slots } from '../types';
import { candles, drawingOf, drawLayers } from './drawn-layers.fixture';
import { nameLine, writeAt } from './plot-texts';

const name = { text: 'Support · 5 min · 3 tests', unit: '5 min', line: 50, y: 45, color: '' };

/** What a plot of a width says of such lines, each letter taking 6 pixels. */
function namesOn(width: number, count: number): string[] {
  const taken: PlotText[] = [];
  const surface = {
    left: 0,
    right: width,
    top: 0,
    bottom: 100,
    taken,
    // The cast holds because only the members read while reserving a place are here; `box` and
    // `text` are needed first when a reserved text is written.
    measure: (text: string) => 6 * text.length,
  } as unknown as Surface;
  for (let line = 0; line < count; line++) nameLine(surface, { ...name, x: width });
  return taken.map(({ text }) => text);
}

// The name has 25 characters, 150 pixels, and may take 35 % of the width: 350 of 1000 fits it,
// 101.5 of 290 fits only the 90 of name and unit, 70 of 200 only the unit's 30.
test('a name that is too long loses what it can, its unit last', () => {
  expect(namesOn(1000, 1)).toEqual(['Support · 5 min · 3 tests']);
  expect(namesOn(290, 1)).toEqual(['Support · 5 min']);
  expect(namesOn(200, 1)).toEqual(['5 min']);
  // Three names fill the room around a price.
  expect(namesOn(1000, 4)).toHaveLength(3);
});

test('no later drawing covers a text', () => {
  const place = { left: 100, right: 160, top: 200, bottom: 211 };
  const layer = {
    id: 'texts and a candle to come',
    order: 50,
    plan: () => ({
      paint: [
        [slots.signals, surface => writeAt(surface, 'Short', place, '#fff', '9px system-ui')],
        [slots.recognition, ({ box }) => box(90, 150, 20, 100, '#123456')],
      ] satisfies LayerPlan['paint'],
    }),
  };
  const { calls } = drawLayers([layer], drawingOf(candles(0, [1, 2, 3])));
  const candle = calls.findIndex(({ name, fill }) => name === 'fillRect' && fill === '#123456');
  // `findIndex` gives -1 for a missing candle, which would let the next check pass without proving
  // anything.
  expect(candle).toBeGreaterThan(0);
  expect(calls.findIndex(({ args }) => args[0] === 'Short')).toBeGreaterThan(candle);
});
