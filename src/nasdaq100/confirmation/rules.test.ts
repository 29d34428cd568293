import { expect, test } from 'vitest';
import type { JournalPlan } from '../../journal/types';
import { minute } from '../../market-time/time/clock';
import { newYorkWallTime } from '../../market-time/time/wall-time';
import type { CorrelationSummary } from '../correlation/summary';
import type { NasdaqQuote } from '../quotes/quote';
import { cashSession, type LeadersReading, nasdaqTopTenBias } from './leaders-reading';
import { applyMarketConfirmation } from './market-confirmation';

const at = (clock: string, date = '2026-03-05') => {
  const [hours, minutes] = clock.split(':').map(Number);
  return newYorkWallTime(date, hours * 60 + minutes)!;
};
const candle = (start: number, end: number, percent: number) => ({
  o: 1,
  h: 1,
  l: 1,
  c: 1,
  start,
  end,
  percent,
});

test.each([
  ['09:29', '2026-03-05', undefined],
  ['09:30', '2026-03-05', '2026-03-05'],
  ['16:00', '2026-03-05', undefined],
  ['11:00', '2026-03-07', undefined],
])('at %s on %s the cash session is %s', (clock, date, session) => {
  expect(cashSession(at(clock, date))).toBe(session);
});

test('the companies are read over the first span that enough of them know', () => {
  const weights = new Map(Array.from({ length: 12 }, (_, index) => [`S${index + 10}`, index < 10 ? 5 : 1]));
  const read = (now: number, known: number, more: (index: number) => NasdaqQuote = () => ({})) =>
    nasdaqTopTenBias(
      weights,
      new Map(
        [...weights.keys()].slice(0, known).map((symbol, index) => [
          symbol,
          {
            time: now - minute,
            percent: -1,
            candles: {
              '15': candle(now - 15 * minute, now, 0.1),
              day: candle(at('09:30'), now, 0.05),
            },
            ...more(index),
          },
        ]),
      ),
      now,
    );
  const later = read(at('11:00'), 12)!;
  expect(later).toMatchObject({ direction: 1, rows: { length: 10 } });
  expect(later.text).toBe(
    'Top 10 Nasdaq-100 · tendance haussière · 15 min · +0,050 pt de % · 10/10 · S10 +0,10 % (poids 5,00 %) · S11 +0,10 % (poids 5,00 %) · S12 +0,10 % (poids 5,00 %)',
  );
  expect(later.speech).toBe(
    'Top dix du Nasdaq-100, tendance haussière 15 min, sur 10 titres. S10, +0,10 pour cent. S11, +0,10 pour cent.',
  );
  // The sum of ten is exactly the least that has a side.
  expect(read(at('09:40'), 12)).toMatchObject({
    direction: 1,
    text: expect.stringContaining('ouverture NY'),
  });
  expect(read(at('11:00'), 7)!.text).toContain('7/10');
  expect(read(at('11:00'), 6)).toBeUndefined();
  expect(read(at('11:00'), 12, () => ({ candles: {} }))).toMatchObject({ direction: -1 });
  for (const stale of [
    { time: at('10:54') },
    { time: at('11:06') },
    { delayed: true },
    { mode: 3 },
    { tradeTime: false } as const,
  ])
    expect(read(at('11:00'), 12, index => (index < 4 ? stale : {}))).toBeUndefined();
});

const says = <Reading>(direction: number | undefined): Reading | undefined =>
  direction === undefined ? undefined : ({ direction, rows: [], text: '', speech: '' } as Reading);

test.each([
  [1, 1, 'strong'],
  [1, undefined, 'normal'],
  [1, 0, 'normal'],
  [0, -1, 'weak'],
  [1, -1, 'normal'],
  [-1, -1, 'weak'],
] as const)('other markets %s and companies %s make a long bias %s', (correlation, nasdaq, strength) => {
  const plan: JournalPlan = {
    direction: 1,
    strength: 'normal',
    tone: 'bull-normal',
    label: 'Haussier modéré',
  };
  const judged = applyMarketConfirmation(
    plan,
    says<CorrelationSummary>(correlation),
    says<LeadersReading>(nasdaq),
  );
  expect(judged.strength).toBe(strength);
  expect(judged.marketConfirmation!.items).toHaveLength(nasdaq === undefined ? 1 : 2);
});

test('only a new grade gets a new name, and nothing happens without a reading', () => {
  const weak: JournalPlan = { direction: -1, strength: 'weak', tone: 'bear-weak', label: 'Baissier faible' };
  const judge = (plan: JournalPlan, side: number) =>
    applyMarketConfirmation(plan, says<CorrelationSummary>(side), says<LeadersReading>(side));
  expect(applyMarketConfirmation(weak, undefined, undefined)).toBe(weak);
  expect(judge(weak, 1)).toMatchObject({ ...weak, marketConfirmation: { opposed: true } });
  expect(judge({ ...weak, recap: [] }, -1)).toMatchObject({
    strength: 'normal',
    tone: 'bear-normal',
    label: 'Biais général baissier modéré',
  });
  expect(judge({ direction: 0, label: 'Range' }, 1)).toMatchObject({ label: 'Range' });
});
