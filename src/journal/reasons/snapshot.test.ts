/*
 * Checks what is left of a reason and its picture once they are cut to what was known at a time.
 * Single lines go through a small helper, while a whole picture and a real pass of the journal go
 * through the public functions, the latter also through JSON and back. The last case follows the
 * readers of a consensus down to its grade.
 */
import { expect, test, vi } from 'vitest';
import type { TradeGradeSummary } from '../grades/types';
import { testPass } from '../speech/report/pass.fixture';
import type { VisualCue } from '../types';
import { journalDirectionalReasons } from './directional';
import { consensusTradeReasonSnapshot, snapshotJournalTradeReasons } from './snapshot';
import { snapshotVisual } from './visual-snapshot';

const asOf = 1_000_000;
/**
 * Gives undefined both when the line is dropped and when the whole picture is, since a picture
 * with nothing else to draw vanishes with its only line.
 */
const lineOf = (line: object) => snapshotVisual({ lines: [{ price: 21_000, ...line }] }, asOf)?.lines?.[0];

// A late start loses the line and a missing one becomes the limit. A late end is cut to the limit,
// but an end before the start is left out while the line stays.
test('a picture keeps nothing that came later', () => {
  expect(lineOf({ time: asOf + 1 })).toBeUndefined();
  expect(lineOf({})).toMatchObject({ time: asOf });
  expect(lineOf({ time: 5, end: asOf + 9 })).toMatchObject({ time: 5, end: asOf });
  expect(lineOf({ time: 5, end: 4 })?.end).toBeUndefined();
  const point = (time: number) => ({ time, price: 21_000 });
  // Each part carries a time one millisecond too late. For the bound, one late point of its two is
  // enough to lose the segment.
  const late: VisualCue = {
    candles: [{ time: asOf + 1, h: 2, l: 1 }],
    pivots: [point(asOf + 1)],
    zone: { low: 1, high: 2, time: asOf + 1 },
    pattern: {
      name: 'Double',
      direction: 1,
      bounds: [[point(5), point(asOf + 1)]],
      time: asOf + 1,
      level: 3,
    },
  };
  expect(snapshotVisual(late, asOf)).toBeUndefined();
});

test.each([
  ['#abc', true],
  ['#ABCD', true],
  ['#abcde', false],
  ['#aabbcc', true],
  ['#aabbccdd', true],
  ['red', false],
])('the colour %s is kept: %s', (color, isKept) => {
  expect(lineOf({ color })?.color).toBe(isKept ? color : undefined);
});

// More than 15 pictures make sure that the comparison covers them too. `toEqual` ignores keys that
// are undefined, which JSON leaves out.
test('stored reasons come back as they were stored', () => {
  const { market, units } = testPass();
  const row = units.chartRow('5m');
  const ranking = { technical: market.settings.technical, metrics: row };
  const { reasons } = journalDirectionalReasons([row], { ranking, asOf: market.now, scope: '' });
  const taken = snapshotJournalTradeReasons(reasons, market.now)!;
  expect(taken.filter(({ visual }) => visual).length).toBeGreaterThan(15);
  const stored = JSON.parse(JSON.stringify(taken));
  expect(snapshotJournalTradeReasons(stored, market.now)).toEqual(taken);
  expect(snapshotJournalTradeReasons(stored, Number.NaN)).toBeUndefined();
});

// The two sound reasons share an id, so one remains. In the second list the sound one is entry
// 301: it isn't read, and the answer is an empty list, not undefined.
test('reasons of unknown shape are dropped, and only the first 300 are read', () => {
  const reason = { id: 'a', label: 'b', side: 1 };
  const odd = [null, 5, { ...reason, side: 2 }, { ...reason, id: ' ' }, reason, reason];
  expect(snapshotJournalTradeReasons(odd, asOf)).toHaveLength(1);
  expect(snapshotJournalTradeReasons([...Array(300).fill(null), reason], asOf)).toEqual([]);
});

// The first reader finds an empty list and the second throws; neither ends the search, so the
// criteria of the grade answer.
test('without any argument a consensus is explained by its grade', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const components = ['Tendance', 'Momentum'].map(label => ({ label, detail: `${label}.` }));
  const card = { side: 1, available: true, grade: 'B-', gradeDetails: { components } };
  const summary = {
    asOf,
    frame: '5m',
    cards: [card],
    consensus: { direction: 1 },
  } as unknown as TradeGradeSummary;
  const fails = () => {
    throw new Error('no bars');
  };
  expect(consensusTradeReasonSnapshot(summary, () => [], fails)).toMatchObject([
    { id: 'grade:5m:0', side: 0, label: 'Critère de la note B− · Tendance', description: 'Tendance.' },
    { id: 'grade:5m:1' },
  ]);
});
