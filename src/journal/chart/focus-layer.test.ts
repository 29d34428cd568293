/*
 * Checks what the focus layer plans and draws for a cue, and which labels its averages get. The
 * helper draw gives the layer a single cue, plans it against the blocked sides and returns that
 * plan beside the recorded texts and calls, so both can be compared. The averages are tested
 * without the layer, through chartAudioAverageMarkers.
 */
import { expect, test } from 'vitest';
import { candles, drawingOf, drawLayers } from '../../chart/layers/drawn-layers.fixture';
import { minute } from '../../market-time/time/clock';
import { frames } from '../../market-time/time/frames';
import type { VisualCue } from '../types';
import { chartAudioAverageMarkers } from './focus-averages';
import { journalFocusLayer } from './focus-layer';

const start = Date.parse('2026-03-06T10:00-05:00');
const bars = candles(start, [100, 101, 103, 102, 104, 103, 105, 106, 104, 107]);
const unit = frames.find(({ key }) => key === '1m')!;
const input = drawingOf(bars);

function draw(cue: VisualCue, blocked: number[] = []) {
  const layer = journalFocusLayer(() => ({ cue, live: [cue], reasons: [] }));
  const facts = { blockedSides: new Set(blocked) };
  const plan = layer.plan(input, facts)!;
  return { ...drawLayers([layer], input), plan, facts };
}

test('a line ends with a square, one that leads on reaches the edge, and none comes from the future', () => {
  const { texts, calls } = draw({
    lines: [
      { price: 102, label: 'Support', time: start + minute, end: start + 4 * minute },
      { price: 104, label: 'Résistance', time: start + 2 * minute },
      { price: 103, label: 'Demain', time: start + 99 * minute },
      { price: 101, label: 'Hier', end: start - minute },
    ],
  });
  expect(texts()).toEqual(expect.arrayContaining(['Support', 'Résistance']));
  expect(texts().join()).not.toMatch(/Demain|Hier/);
  // The square is the 4 by 4 rectangle. Support alone gets one: Résistance has no end, and the
  // other two lie wholly after or before the candles.
  expect(
    calls.filter(({ name, args }) => name === 'fillRect' && args[2] === 4 && args[3] === 4),
  ).toHaveLength(1);
});

test('a spoken average has one label, that of its line', () => {
  const cue = (more: VisualCue): VisualCue => ({ frame: '5m', unit: '5 min', ...more });
  // Lines are taken before averages and the first marker of a key stays, so EMA 20 keeps 103 and
  // not 1. A field other than close adds its letter, hence 200H. The label without a length
  // doesn't match as an average and gives no marker.
  const markers = chartAudioAverageMarkers(
    [
      cue({
        lines: [{ price: 103, label: 'ema 20 close' }],
        averages: [{ family: 'EMA', length: 20, price: 1 }],
      }),
      cue({
        lines: [
          { price: 99, label: 'SMA 200 High' },
          { price: 98, label: 'SMA de fond' },
        ],
      }),
    ],
    bars,
    unit,
    input.now,
  );
  expect([...markers].map(([key, { tag, price }]) => [key, tag, price])).toEqual([
    ['5m:EMA:20:c', 'EMA 20 · 5m', 103],
    ['5m:SMA:200:h', 'SMA 200H · 5m', 99],
  ]);
});

test('a trade that the journal’s card has withdrawn keeps no levels and no grade', () => {
  const cue: VisualCue = {
    decision: { side: 'buy', entry: 104, stop: 101, target: 109 },
    protectionLevels: [{ tag: 'TP 1', price: 109, distanceLabel: '+5 pts', probability: 0.62 }],
    setupGrade: {
      grade: 'B',
      side: 1,
      entry: 104,
      frame: '1m',
      time: start + minute,
      setupId: 's',
      accessibleLabel: 'LONG — Setup B',
    },
  };
  const { plan } = draw(cue);
  // The decision's own entry, stop and target add no marks here; the probability of 0.62 is shown
  // as a whole percentage.
  expect(plan.marks?.map(({ level }) => level.label)).toEqual(['TP 1 · +5 pts · POT 62\u00a0%']);
  expect(plan.label).toBe('LONG — Setup B');
  // Side 1 is that of the buy and of its grade, so blocking it removes both the mark and the
  // label. Blocking -1 leaves the mark.
  expect(draw(cue, [1]).plan).toMatchObject({ marks: [], label: undefined });
  expect(draw(cue, [-1]).plan.marks).toHaveLength(1);
});

test('only a chosen focus, or one that must be seen, stretches the price scale', () => {
  const cue: VisualCue = { lines: [{ price: 150 }], candle: bars[3] };
  expect(draw(cue).plan.prices).toEqual([]);
  expect(draw({ ...cue, manual: true }).plan.prices).toEqual([150]);
  // A manual focus adds the price of its line alone, while fitLevels also brings in the low and
  // high of the candle.
  expect(draw({ ...cue, fitLevels: true }).plan.prices).toEqual([150, bars[3].l, bars[3].h]);
});
