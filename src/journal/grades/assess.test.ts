/*
 * Runs the whole grading on fixture facts and checks what a user could act on: the order, the
 * sizes, the labels and the grades. Each test changes a few facts through `assess` and reads the
 * summary, whose cards come in a fixed order, the long first and the short second. The last test
 * hands a finished summary to the freshness functions together with explicit times, so its limits
 * can be checked to the millisecond.
 */
import { expect, test } from 'vitest';
import type { DailyFibonacciReaction } from '../readings/daily-fibonacci';
import { assessJournalTradeGrades } from './assess';
import { areGradesFresh, currentJournalTradeGrades } from './fresh';
import { asOf, call, candidate, facts, long, outcomes } from './scenario.fixture';
import type { ScenarioCard } from './types';

/**
 * Without changes this is the accepted case, a long that gets its order; the tests name only the
 * facts that differ from it.
 */
const assess = (changes = {}) => assessJournalTradeGrades(facts(changes));
/**
 * French number formats put no-break spaces into 21 800 and before the per cent sign. `\s` matches
 * those too, so the expected texts can be typed with ordinary spaces.
 */
const plain = (text: string | undefined) => text?.replace(/\s/g, ' ');

/**
 * Confirmed one minute before `asOf` and expiring one minute after it, so the level is still in
 * force at the moment of the grades.
 */
const fibonacci = {
  side: 1,
  level: 21_805,
  low: 21_700,
  high: 21_900,
  status: 'held',
  confirmed: true,
  asOf: asOf - 60_000,
  expiresAt: asOf + 60_000,
  label: 'LONG · 61,8 %',
  reason: 'Niveau défendu.',
} as DailyFibonacciReaction;

test('an order is proposed only for the very trade that was called, sized and backed by the past', () => {
  const { consensus, cards } = assess();
  expect(consensus).toMatchObject({
    label: 'LONG',
    order: { type: 'limit', price: 21_800 },
    entryLevels: { entry: 21_800, stop: 21_780, target: 21_840 },
  });
  expect(plain(consensus.orderLabel)).toBe('Limit Order · 21 800');
  expect(cards[0]).toMatchObject({
    available: true,
    hasOrderSize: true,
    quantity: { text: 'Qté proposée : 2', proposed: 2 },
  });
  // The short keeps its levels and stays available, but no quantity is proposed for it.
  expect(cards[1]).toMatchObject({ available: true, hasOrderSize: false, quantity: { proposed: 0 } });

  // A quarter of a point away from the called entry of 21 800 is already another trade.
  const moved = { ...long, entry: 21_800.25 };
  // Each row holds a name, the facts that differ from the accepted case, and the order label
  // expected in place of a price.
  const refusals: [string, object, string][] = [
    ['another entry', { candidates: [candidate(moved)] }, 'Entrée à confirmer'],
    ['24 past trades', { candidates: [candidate(long, outcomes(20, 24))] }, 'Historique TP/SL insuffisant'],
    ['no advantage', { candidates: [candidate(long, outcomes(30, 100))] }, 'TP/SL 30 % < 35,2 %'],
    ['no call', { proposal: {} }, 'Entrée à confirmer'],
    ['unsized call', { proposal: { decision: { ...call(long), sizing: undefined } } }, 'Entrée à confirmer'],
    [
      'account rule',
      { technicalRisk: { 1: { allowed: false, reason: 'Long bloqué.' } } },
      'Entrée filtrée par le risque',
    ],
    [
      'a better entry to wait for',
      { candidates: [{ ...candidate(long), repositioned: true }] },
      'Entrée à confirmer',
    ],
  ];
  for (const [name, change, reason] of refusals) {
    const refused = assess(change).consensus;
    // The name is compared along with the result only so that a failing row can be told from the
    // others.
    expect([name, refused.order, plain(refused.orderLabel)]).toEqual([name, undefined, reason]);
  }
});

test('a guard takes the order, and the best grades where the day’s level stands against the trade', () => {
  const { cards, consensus } = assess({ entry: { dailyFibonacci: fibonacci } });
  // The guard leaves the levels and the grade on the card; it takes the quantity, and with it the
  // order of the consensus.
  expect(cards[0]).toMatchObject({
    available: true,
    grade: 'B+',
    score: 69,
    entryBlocked: true,
    entryIssue: 'LONG · 61,8 %',
    quantity: { proposed: 0, reason: 'LONG · 61,8 %' },
  });
  expect(consensus).toMatchObject({ label: 'LONG · ATTENDRE', order: undefined });

  // None of four votes is aligned where three are required, so the unit is neutral and the
  // consensus has to wait.
  const neutral = { key: '15m', label: '15 min', direction: 0, aligned: 0, total: 4, required: 3 };
  const waiting = assess({
    entry: { confluence: neutral },
    timeframes: [{ key: '15m', label: '15 min', direction: 0, selected: true }],
    technicalRisk: { 1: { allowed: false, unavailable: true, timeframe: '5m' } },
  });
  expect(waiting.consensus).toMatchObject({
    confluenceBlocked: true,
    order: undefined,
    waitLabel: '15 min neutre · Attendre',
  });
  // A risk that couldn't be read is worded as something to verify, unlike the refusal with a
  // reason in the test above. The card remains available, and the key `5m` is shown as "5 min".
  expect(waiting.cards[0]).toMatchObject({
    available: true,
    riskFilterLabel: 'Risque du compte à vérifier · 5 min',
  });

  const middle = { low: 21_700, high: 21_900, unit: '15 min', confirmations: [] };
  expect(assess({ entry: { range: middle } }).cards).toMatchObject(
    Array(2).fill({ available: false, entryBlockCode: 'middle-range', status: 'Milieu du range · 15 min' }),
  );
});

test('without live prices or without a side nothing can be acted on', () => {
  const stale = assess({ live: false });
  expect(stale.cards.map(({ status }) => status)).toEqual(Array(2).fill('Cotation à actualiser'));
  // Risk signals are emptied as well, since `assessJournalTradeGrades` passes them on only while
  // prices are live.
  expect(stale).toMatchObject({ consensus: { label: 'INDISPONIBLE', timeframes: [] }, riskSignals: [] });
  const undecided = assess({ direction: 0 });
  expect(undecided.consensus).toMatchObject({ label: 'ATTENDRE', order: undefined, grade: undefined });
  // The full stop right after "Attendre" shows that neither a wait label nor an order label was
  // appended to the verdict.
  expect(undecided.accessibleLabel).toContain('Consensus Attendre.');
});

test('a side without levels has a technical note at most', () => {
  const waiting = {
    side: -1,
    status: 'Bougies 5 min en attente',
    reason: 'ATR 14 indisponible.',
    awaitingBars: true,
  };
  const technicalEvidence = { labels: ['15 min', '1 h'], trendDirection: -1, momentumDirection: -1 };
  // Only the short has a candidate here. The long therefore has nothing to grade, while the short
  // gets a note from the technical evidence although its levels still wait for bars.
  const [missing, noted] = assess({ candidates: [waiting], technicalEvidence }).cards;
  expect(missing).toMatchObject({ grade: '—', status: 'Niveaux en attente' });
  expect(noted).toMatchObject({ available: false, technicalOnly: true, noteUnits: '15 min / 1 h' });
  expect(noted.grade).not.toBe('—');
});

test('a ratio below the wanted one is told', () => {
  const note = (target: number) => {
    const [card] = assess({ candidates: [candidate({ ...long, target })] }).cards as ScenarioCard[];
    return card.rewardRiskNote;
  };
  // With a risk of 20 points, from 21 800 down to 21 780, a target of 21 830 gives 30 / 20 = 1.5,
  // which is just enough. One of 21 829.75 gives 29.75 / 20 = 1.4875, told as 1,49.
  expect([note(21_830), note(21_829.75)]).toEqual([undefined, 'R/R 1,49:1 · visé 1,5:1']);
});

test('grades lose everything that could be acted on after 15 seconds', () => {
  const summary = assess();
  // `toBe` asks for the same object: up to and including 15 seconds the summary is handed back as
  // it is, not copied.
  expect(currentJournalTradeGrades(summary, asOf + 15_000)).toBe(summary);
  // A summary dated later than the given time isn't merely old; there is no result for it at all.
  expect(currentJournalTradeGrades(summary, asOf - 1)).toBeUndefined();
  const old = currentJournalTradeGrades(summary, asOf + 15_001)!;
  expect(old.cards[0]).toMatchObject({ grade: '—', available: false, status: 'Analyse à actualiser' });
  expect(old.cards[0].entry).toBeUndefined();
  expect([old.consensus.order, old.consensus.direction]).toEqual([undefined, undefined]);
  expect(areGradesFresh(old, asOf + 15_001)).toBe(false);
});
