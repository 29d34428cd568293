/*
 * Puts questions to `entryDecision` over two invented runs of one-minute bars, the last of which
 * closes at `now`. `ask` fills in a whole question, and each test overrides only the fields that
 * it is about. The answer carries either a decision or a message that tells why there is none, in
 * some cases with the policy, the guard or the count behind it. The clock is fixed and the study
 * is empty, so the outcome rests on the bars, the plan and the overrides.
 */
import { expect, test } from 'vitest';
import { minute } from '../../../market-time/time/clock';
import type { Bar } from '../../../market-time/types';
import type { BiasStudy, OutcomeSample } from '../../statistics/types';
import type { JournalPlan } from '../../types';
import type { EntryWait, VoiceDecision } from '../types';
import { type EntryQuestion, entryDecision, usableVoiceDecision } from './entry-decision';

const now = Date.parse('2026-03-03T11:00-05:00');
const count = 120;
/**
 * The longer wick, 0.75 against 0.5, lies on the side towards which the bar moved.
 */
const bar = (index: number, o: number, c: number): Bar => ({
  time: now - (count - index) * minute,
  o,
  c,
  h: Math.max(o, c) + (c > o ? 0.75 : 0.5),
  l: Math.min(o, c) - (c < o ? 0.75 : 0.5),
});
/** A market that swings between 100 and 110; the last bar has turned up at the bottom. */
const swing = (index: number) => {
  // The offset of 9 puts index 119 at place 0, so the last bar opens at 100.5 and closes at
  // 101.625, with its low on the range's bound of 100.
  const place = (index + 9) % 16;
  return 100.5 + (place < 8 ? place : 16 - place) * 1.125;
};
const range = Array.from({ length: count }, (_, index) => bar(index, swing(index), swing(index + 1)));
/** A market that rises by a point a minute and rests each fourth one. */
const rise = Array.from({ length: count }, (_, index) => {
  // Four bars share an open and the fourth gains 4 points: 116 to 118 go from 216 to 216.5, then
  // 119 from 216 to 220, the price that most tests start from.
  const o = 100 + index - (index % 4);
  return bar(index, o, index % 4 === 3 ? o + 4 : o + 0.5);
});
const study = { key: '1m', pending: true, bars: [], directions: [], volatility: [], potCases: [] };
const bull: JournalPlan = { direction: 1, strength: 'normal', label: 'Haussier modéré' };
const flat: JournalPlan = { direction: 0, label: 'Range dominant', range: { low: 100, high: 110 } };

const ask = (bars: readonly Bar[], plan: JournalPlan, change: Partial<EntryQuestion> = {}) =>
  entryDecision({
    plan,
    reference: plan,
    readings: {},
    price: bars[count - 1].c,
    tickSize: 0.25,
    held: false,
    asOf: now,
    minutes: 10,
    rewardRisk: 1.5,
    targets: {},
    supports: [],
    resistances: [],
    // The same bars answer for whatever unit is asked.
    sourceFor: () => ({ closed: bars }),
    readStudy: () => study as unknown as BiasStudy,
    ...change,
  });

test('a call has its entry on a known price, its stop behind the wicks and its targets ahead', () => {
  const price = rise[count - 1].c;
  // The support at 217.9 is off the tick grid; the expected entry of 217.75 is the tick below it,
  // although 218 is nearer.
  const { decision, message } = ask(rise, bull, { supports: [{ price: price - 2.1, count: 3 }] });
  expect(message).toBeUndefined();
  expect(decision).toMatchObject({ side: 'buy', orderType: 'limit', entry: price - 2.25, conditional: true });
  expect(decision!.stop).toBeLessThan(Math.min(...rise.slice(-3).map(({ l }) => l)));
  // The third pair would pay too little for its risk.
  expect(decision!.levels.map(({ tag }) => tag)).toEqual(['TP 1', 'TP 2', 'SL 1', 'SL 2']);
  expect(decision!.levels[2].distance).toMatch(/^moins .* points, soit moins/);
  expect(usableVoiceDecision(decision)).toBe(decision);
  expect(usableVoiceDecision({ ...decision!, stop: decision!.entry })).toBeUndefined();
});

/**
 * There is no `interval`, so `journalBreakoutConfirmation` finds no matching bar end and asks for
 * no immediate entry, even in the confirmed phase.
 */
const shift = (phase: string) => ({
  ...bull,
  regimeShift: {
    phase,
    direction: 1,
    active: phase === 'confirmed',
    confirmedAt: now - minute,
    bar: rise[count - 2],
  },
});
const signal = (side: 'buy' | 'sell', time = now - 2 * minute) => ({ side, time });

// Some rows fix the order of the checks: a break under test speaks before the open position. In
// the Globex row 30 seconds remain, which `journalTradeDurationMs` rounds down to 0 whole minutes.
test.each<[string, JournalPlan, Partial<EntryQuestion>]>([
  ['La cotation ou le pas de prix est indisponible', bull, { tickSize: 0 }],
  ['Une position est déjà ouverte', bull, { held: true }],
  ['Rupture prix-volume haussière. Entrée en attente', shift('testing') as JournalPlan, { held: true }],
  ['Rupture prix-volume haussière. La cassure a échoué', shift('invalidated') as JournalPlan, {}],
  ['ne dégagent pas de direction nette', { direction: 0 }, {}],
  ['ne dégagent pas de direction nette', {}, {}],
  ['Le biais est encore trop faible', { ...bull, strength: 'weak' }, {}],
  ['ne sont pas alignés', bull, { signal: signal('sell') }],
  ['ne sont pas alignés', bull, { reference: { direction: 0 } }],
  ['j’attends un rejet confirmé', flat, { price: 108 }],
  ['Milieu du range', flat, { price: 105 }],
  ['La séance Globex est fermée', bull, { minutes: 1440, asOf: Date.parse('2026-03-03T16:59:30-05:00') }],
  ['ATR 14 indisponible', bull, { sourceFor: () => ({ closed: rise.slice(-9) }) }],
])('no call: %s', (reason, plan, change) => {
  const answer = ask(rise, plan, { supports: [{ price: rise[count - 1].c - 2 }], ...change });
  expect(answer.decision).toBeUndefined();
  expect(answer.message).toContain(reason);
});

test('a signal from before a break of regime no longer counts', () => {
  const plan = shift('confirmed') as JournalPlan;
  const reasonFor = (time: number) => ask(rise, plan, { signal: signal('sell', time) }).message;
  // A signal dated exactly at the confirmation still counts; one millisecond earlier it is
  // dropped, and the reference, here the plan itself, agrees.
  expect(reasonFor(now - minute)).toMatch('ne sont pas alignés');
  expect(reasonFor(now - minute - 1) ?? '').not.toMatch('ne sont pas alignés');
});

test('a guard is asked again at the price of the order', () => {
  const price = rise[count - 1].c;
  // With a range from 214 to 223, the price of 220 stands two thirds up, but the entry at 218
  // stands near the middle of 218.5.
  const readings = { range: { low: price - 6, high: price + 3, confirmations: [] } };
  const { decision, blocked, policy } = ask(rise, bull, { readings, supports: [{ price: price - 2 }] });
  expect(policy).toMatchObject({ allowed: true, entry: price - 2 });
  expect(decision).toBeUndefined();
  expect(blocked).toMatchObject({ code: 'middle-range', side: 1 });
});

test('in a range only the rejection of a bound is traded, up to the middle', () => {
  const { decision, message } = ask(range, flat, { supports: [{ price: 100.5 }] });
  expect(message).toBeUndefined();
  expect(decision).toMatchObject({ side: 'buy', rangeTrade: true, setupLabel: 'Buy the Support' });
  expect(decision!.stop).toBeLessThan(100);
  // The middle of the range is 105, so this leaves room for one tick.
  expect(decision!.target).toBeLessThanOrEqual(105.25);
});

test('the selected account decides how many pairs are shown, and none is no call', () => {
  const supports = [{ price: rise[count - 1].c - 2 }];
  // An unknown size differs from a size of 0: the first still shows one pair, the second refuses
  // the call.
  const shown = (suggested?: number) => ask(rise, bull, { supports, sizeTrade: () => ({ suggested }) });
  expect(shown(2).decision?.levels).toHaveLength(4);
  expect(shown().decision?.levels).toHaveLength(2);
  const refused = shown(0);
  expect(refused).toMatchObject({ counted: { size: { suggested: 0 } } });
  expect(refused.message).toMatch('Le budget risque du compte sélectionné');
  expect(refused.decision).toBeUndefined();
});

test('the archive tells for each pair which side came first; a pair that is still counted tells nothing', () => {
  // The rate is 22 / 40 = 0.55: ambiguous and open trades stay in the divisor, the 10 unfilled
  // ones don't.
  const sample = {
    entered: 40,
    total: 50,
    count: { target: 22, stop: 14, ambiguous: 2, open: 2, unfilled: 10 },
    duration: { count: 36 },
    targetDuration: { count: 25, median: 9 * minute },
  } as unknown as OutcomeSample;
  let asked = 0;
  // Only the first request gets the sample, so the first pair must be asked for first.
  const requestHistory = (() =>
    asked++ ? { pending: true } : { sample }) as EntryQuestion['requestHistory'];
  const { decision } = ask(rise, bull, { supports: [{ price: rise[count - 1].c - 2 }], requestHistory });
  expect(decision).toMatchObject({ cases: 40, winRate: 0.55, history: sample });
  const [first, second] = (decision as VoiceDecision).levels;
  expect(first).toMatchObject({ probability: 0.55, probabilityLabel: 'TP avant SL', delayLabel: '9 min' });
  expect(second.probability).toBeUndefined();
});

test('without a price that the market has shown there is no entry', () => {
  // The bars ended 40 minutes before this moment and no supports are given.
  const { message, policy } = ask(rise, bull, { asOf: now + 40 * minute });
  expect((policy as EntryWait).allowed).toBe(false);
  expect(message).toMatch('Aucun prix d’entrée artificiel');
});
