/*
 * Checks which swings the structure layer names and how their labels share the room. The highs of
 * the sample are 9, 8 and 10, at indexes 2, 6 and 10: 8 is lower than the one before it, 10 is
 * higher, and 9 has no earlier swing to be compared with. Two candles on either side confirm a
 * swing.
 */
import { expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import type { ChartLayer } from '../types';
import { slots } from '../types';
import { candles, drawingOf, drawLayers } from './drawn-layers.fixture';
import { drawStructureLabel, structureLayer } from './structure';

const start = Date.parse('2026-03-05T10:00-05:00');
const bars = candles(start, [5, 6, 9, 6, 5, 6, 8, 6, 5, 6, 10, 6, 5, 6]);
const layer = () => structureLayer(() => ({ visible: true, left: 2, right: 2, labels: ['HH', 'LH'] }));
/**
 * Other texts of the drawing are left out, so only swing names are compared.
 */
const names = (texts: string[]) => texts.filter(text => /^(HH|LH)/.test(text));

test('looking back, a swing is named only when candles on screen had confirmed it', () => {
  expect(names(drawLayers([layer()], drawingOf(bars)).texts())).toEqual(['HH 10,00', 'LH 8,00']);
  // The high of the tenth candle needs two more; the eighth price lies before the shown ones but was compared with.
  const source = drawingOf(bars).source;
  // The view starts at index 5, after the high of 9, which remains in `source`. A count of 12
  // leaves one candle after the high of 10, and 13 leaves the two that confirm it.
  const past = (count: number) => {
    const shown = bars.slice(5, count);
    return drawingOf(bars, { source, bars: shown, endTime: start + (count - 1) * minute });
  };
  expect(names(drawLayers([layer()], past(12)).texts())).toEqual(['LH 8,00']);
  expect(names(drawLayers([layer()], past(13)).texts())).toEqual(['HH 10,00', 'LH 8,00']);
});

test('a replay names its swings however far the chart is scrolled back', () => {
  // The shown candles end 600 before the newest one, so a search that reached back only a limited
  // way from the end would miss both swings.
  const all = [...bars, ...candles(start + bars.length * minute, Array(600).fill(6))];
  const past = drawingOf(all, { bars, replay: true, endTime: bars.at(-1)!.time });
  expect(names(drawLayers([layer()], past).texts())).toEqual(['HH 10,00', 'LH 8,00']);
});

test('labels give way to each other, and none stands twice or over another', () => {
  const same = { price: 8, field: 'h' as const };
  const crowd: ChartLayer = {
    id: 'crowd',
    order: 60,
    plan: () => ({
      paint: [
        [
          slots.focus,
          surface => {
            for (const label of ['HH', 'HH', 'LH', 'EQH', 'A', 'B'])
              drawStructureLabel(surface, { ...same, label }, surface.x(6), '#123456');
            // This price lies far above candles that reach 10, so the label must add no box to
            // those counted below.
            drawStructureLabel(surface, { price: 100, label: 'HH' }, surface.x(6), '#123456');
          },
        ],
      ],
    }),
  };
  const { calls } = drawLayers([crowd], drawingOf(bars));
  const boxes = calls
    .filter(({ name, fill }) => name === 'fillRect' && fill === '#123456')
    .map(({ args }) => args[1] as number);
  expect(boxes).toHaveLength(3);
  // Canvas heights grow downwards: each further box stands 15 pixels above the one before, and
  // after three the remaining labels are dropped.
  expect(boxes.map(top => boxes[0] - top)).toEqual([0, 15, 30]);
});
