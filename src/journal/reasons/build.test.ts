/*
 * Pins down how arguments become trade reasons: what counts as the same event, which side a weight
 * belongs to, and what remains when a picture can't be drawn. Most cases feed hand-made parts
 * through `build`, which fills in the fields they leave out. The RSI cases start from a whole row
 * instead, and the last test takes a fixture pass from its source to its reasons.
 */
import { expect, test, vi } from 'vitest';
import { testPass } from '../speech/report/pass.fixture';
import type { JournalRow } from '../types';
import { buildJournalTradeReasons } from './build';
import { journalDirectionalReasons, journalReasonModel } from './directional';
import { readReasons } from './step';
import type { ReasonArgument } from './types';

const row = { key: '5m', direction: 1, biasVotes: { sma: 1, ema: -1 } } as JournalRow;
const ranking = { technical: { sma: 10, ema: 10 }, metrics: row };
const line = { lines: [{ price: 21_000 }] };

function build(...parts: ReasonArgument[]) {
  // The part is spread last, so a case can override a default, as `direction: 0` does below.
  const known = parts.map(part => ({ text: part.key, direction: 1, frame: '5m', unit: '5 min', ...part }));
  return buildJournalTradeReasons(known, { ranking, asOf: 1, scope: 'test' }).reasons;
}

test('an event counts once, two events of a kind count twice', () => {
  // A BOS takes its event time from its first line, so the times 1, 1 and 2 give two identities.
  const bos = (time: number) => ({ key: 'BOS', visual: { lines: [{ price: 21_000, time }] } });
  expect(build(bos(1), bos(1), bos(2))).toHaveLength(2);
});

test('an argument weighs only for its own side', () => {
  const argued = (key: string) => ({ key, argument: { factors: [key], frame: '5m' } });
  const reasons = build(argued('ema'), argued('sma'), { key: 'open', direction: 0 });
  // Both arguments point to 1, but the row votes -1 for ema, so that weight is withheld. Reasons
  // without a weight follow the weighted one.
  expect(reasons.map(({ label, contribution }) => [label, contribution])).toEqual([
    ['5 min · sma', 50],
    ['5 min · ema', undefined],
    ['5 min · open', undefined],
  ]);
  expect(reasons[1].description).toContain('Contribution au biais : non disponible');
});

// An oscillator of 58.92 agrees with a vote of 1, so the side stands. Neither 58.92 nor 48 matches
// a vote of -1, and the side becomes 0.
test.each([
  ['its own side', 58.92, 1, 1],
  ['no side while a divergence votes against it', 58.92, -1, 0],
  ['no side while a divergence votes beside a middling one', 48, -1, 0],
])('an RSI speaks for %s', (_, oscillator, rsi, side) => {
  const extremes = { oscillator, rsiSide: 0, bands: null, distances: [] };
  const read = { ...row, label: '5 min', levels: [], bar: {}, extremes, biasVotes: { rsi } } as unknown;
  const { reasons } = journalDirectionalReasons([read as JournalRow], { ranking, asOf: 1, scope: 'test' });
  expect(reasons.find(({ label }) => label.includes('RSI'))?.side).toBe(side);
});

test('what can’t be drawn stays as a text', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const fails = () => {
    throw new Error('no bars');
  };
  const [first, second, third] = build(
    { key: 'a', visual: () => line },
    { key: 'b', visual: fails },
    { key: 'c', visual: { summary: ['only words'] } },
  );
  expect(first.visual).toMatchObject({ ...line, title: 'a', manual: true, fitLevels: true });
  expect([second.visual, third.visual]).toEqual([undefined, undefined]);
});

test('reads the arguments of a morning', () => {
  const pass = testPass();
  expect(readReasons(pass, {})).toBeUndefined();
  const market = { ...pass.market, wanted: new Set(['predictions'] as const) };
  const source = readReasons({ ...pass, market }, {})!;
  const { reasons } = journalReasonModel(source);
  // The same source object gives the same array, since models are kept by identity.
  expect(journalReasonModel(source).reasons).toBe(reasons);
  expect(reasons.length).toBeGreaterThan(50);
  expect(new Set(reasons.map(({ id }) => id)).size).toBe(reasons.length);
  expect(new Set(reasons.map(({ side }) => side)).size).toBe(3);
  for (const { label } of reasons) expect(label).not.toMatch(/undefined|NaN|null|\[object/);
});
