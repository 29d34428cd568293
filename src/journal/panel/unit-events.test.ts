/*
 * Puts pairs of journal rows, one before and one after a change, through unitMemory and unitEvents
 * and compares the spoken texts word for word and in order. Both rows start from one calm unit, so
 * a case names just the fields it changes. The closing test covers a unit without any memory,
 * where observedTrend speaks in place of the trend event.
 */
import { expect, test } from 'vitest';
import type { Bar } from '../../market-time/types';
import type { JournalRow } from '../types';
import { observedTrend, unitEvents, unitMemory } from './unit-events';

const bar = (time: number): Bar => ({ time, o: 100, h: 103, l: 99, c: 102, v: 500 });
const calm: JournalRow = {
  key: '5m',
  label: '5 min',
  trend: 'Haussière · faible',
  direction: 1,
  strength: 'faible',
  levels: [],
  bar: bar(0),
};
/**
 * The count belongs to the key of a tested level, so going from level(2) to level(3) turns
 * "l:95:2" into "l:95:3", which reads as new.
 */
const level = (count: number) =>
  ({ priceLevels: { levels: [{ field: 'l', price: 95, count, distance: 7 }] } }) as unknown as JournalRow;
const candle = { side: -1, body: -2, trend: 1, forming: true, divergent: true };
const extremes = { oscillator: 72, rsiSide: 1, bands: null, bandSide: 0, distances: [] };
const reversal = {
  kind: 'reversal',
  active: true,
  reversal: -1,
  direction: 1,
} as JournalRow['shortReversal'];

/** What a change of the unit makes the journal say. */
const told = (after: Partial<JournalRow>, before?: Partial<JournalRow>) => {
  // Leaving out the earlier row means a unit never seen, while an empty object means the calm unit
  // was already known.
  const row = { ...calm, ...after };
  const { candle: first, others } = unitEvents(
    row,
    unitMemory(row),
    before && unitMemory({ ...calm, ...before }),
  );
  return [...first, ...others].map(({ text }) => text);
};

test.each<[string, Partial<JournalRow>, Partial<JournalRow>, string[]]>([
  ['nothing new', { extremes }, { extremes }, []],
  ['another trend', { trend: 'Range', direction: 0 }, {}, ['5 min · La tendance devient latérale (range).']],
  [
    'an RSI that comes into its zone',
    { extremes },
    { extremes: { ...extremes, rsiSide: 0 } },
    ['5 min · RSI 72,0 · surachat · Bollinger dans les bandes.'],
  ],
  [
    // A break of regime may hold the unit on the other side meanwhile.
    'a reversal by its own side',
    { shortReversal: reversal, rangeRatio: 2.5 },
    { rangeRatio: 2.5 },
    ['5 min · Retournement baissier · Volatilité 2,5× · Volume —. Poids renforcé dans le biais général.'],
  ],
  ['a level that was tested again', level(3), level(2), ['5 min · Support 95,00 · 3 tests confirmés.']],
  [
    'a volume that joins an unusual range',
    { rangeRatio: 2, volumeRatio: 2 },
    { rangeRatio: 2, volumeRatio: 1.99 },
    ['5 min · Volatilité à 2,0× la moyenne et volume à 2,0×.'],
  ],
  [
    'a candle against its trend first, again with the next bar',
    { bar: bar(300_000), candle, trend: 'Range' },
    { candle },
    [
      '5 min · Bougie baissière (-2 pts) · contre-tendance haussière.',
      '5 min · La tendance devient latérale (range).',
    ],
  ],
])('tells %s', (_, after, before, events) => expect(told(after, before)).toEqual(events));

test('a unit seen for the first time names its trend apart and no old tests', () => {
  // Without a memory, tested levels and the trend both stay silent, although the row holds a level
  // with two tests.
  expect(told(level(2))).toEqual([]);
  expect(observedTrend(calm)).toBe('5 min haussière · faible');
  expect(observedTrend(calm, unitMemory(calm))).toBeUndefined();
});
