/*
 * Checks when an observed event may move a plan's bias, and how such an event is worded. A small
 * table with the same counts for the full and the recent period stands behind the evidence, so
 * each test decides the outcome through the pattern, plan, minutes and price it passes.
 */
import { expect, test } from 'vitest';
import type { JournalPlan } from '../../journal/types';
import { applyNqStudyBias } from './bias';
import { describeStudy } from './describe';
import { nqStudyWithHistory } from './history';
import { nqStudyReasonParts } from './reasons';
import { nqStudySession } from './sessions';
import { open } from './study.fixture';
import type { StudyTable } from './table';
import type { NqStudyPattern } from './types';

/**
 * The four counts tp, 190 - tp, 4 and 6 add up to the 200 cases, without which the description
 * would leave the line out.
 */
const outcome = (tp: number, gross: number) => ({
  60: [200, 200, tp, 190 - tp, 4, 6, 1, 1, 0, 0, gross, gross],
});
/**
 * Confirmed pullbacks reach the target in 110 of 200 cases, 55 %, against 90 of 200, 45 %, for the
 * control, so they beat it in both periods.
 */
const block = {
  breakout: [200, 150, 0, 0, 0, 0, 2, 8],
  pullback: { ema9: [400, 200] },
  outcomes: { pullback: { ema9: { confirmed: outcome(110, 0.1), control: outcome(90, 0) } } },
};
const table: StudyTable = {
  meta: { source: '', minuteBars: 1, availableFrom: new Date(open).toISOString() },
  data: { full: { 'asia-a': block }, recent: { 'asia-a': block } },
};
const times = { triggerTime: open, signalTime: open };
/**
 * Sold below its level: at a price of 100 it lies 5 points away, on the right side and near
 * enough. At 96 the 9 points are too many.
 */
const top: NqStudyPattern = {
  setup: 'Fausse cassure',
  variant: 'Résistance',
  side: -1,
  state: 'same-bar',
  level: 105,
  ...times,
};
const dip: NqStudyPattern = {
  setup: 'Repli',
  variant: 'EMA 9',
  side: 1,
  state: 'confirmed',
  level: 95,
  ...times,
};
const evidenceOf = (patterns: NqStudyPattern[], used?: StudyTable) =>
  nqStudyWithHistory(patterns, open, nqStudySession(open), 120, true, used);
const planAt = (score: number, more?: JournalPlan): JournalPlan => ({
  direction: 1,
  label: 'avant',
  technicalAgreement: score,
  entryLevels: [1],
  strength: score < 0.5 ? 'weak' : 'normal',
  ...more,
});

// With both events the reversal wins: 0.22 - 0.04 = 0.18 turns the plan mixed. The pullback alone
// lifts 0.6 to 0.63, which keeps the label, and 0.48 to 0.51, which gets a new one.
test.each<[NqStudyPattern[], JournalPlan, string, number]>([
  [[dip, top], planAt(0.22), 'Biais mixte', -4],
  [[dip], planAt(0.6), 'avant', 3],
  [[dip], planAt(0.48, { recap: [] }), 'Biais général haussier modéré', 3],
])('a counted event moves the bias (%#)', (patterns, plan, label, biasImpact) => {
  const moved = applyNqStudyBias(plan, evidenceOf(patterns, table), 30, 100);
  expect(moved).toMatchObject({ label, nqStudy: { biasImpact } });
  // Entry levels go only when the direction is lost, not when the strength changes.
  expect('entryLevels' in moved).toBe(label !== 'Biais mixte');
});

test.each<[string, NqStudyPattern, StudyTable | undefined, number, number]>([
  ['the shipped table', top, undefined, 30, 100],
  ['a table of the future', top, { ...table, meta: { ...table.meta, availableFrom: '2027-01-01' } }, 30, 100],
  ['a long trade', top, table, 90, 100],
  ['a price at the level', top, table, 30, 105],
  ['a price far from it', top, table, 30, 96],
  ['a held break', { ...top, side: 1, state: 'held' }, table, 30, 100],
])('%s leaves the plan as it is', (_, pattern, used, minutes, price) => {
  const plan = planAt(0.22);
  // `toBe` asks for the very same object, so a refused event may not even add a note to the plan.
  expect(applyNqStudyBias(plan, evidenceOf([pattern], used), minutes, price)).toBe(plan);
});

test('a counted event is told with its rates', () => {
  const evidence = evidenceOf([dip], table);
  // The impact is set by hand, as evidence carries none until it has passed through
  // `applyNqStudyBias`.
  const { captions, rows } = describeStudy({ ...evidence, biasImpact: -4 }, 120);
  // `\s` also matches no-break spaces, so the expected text can use plain ones.
  const plain = (text?: string) => text?.replace(/\s/g, ' ');
  expect(captions.at(-1)).toBe('Effet sur le biais −4 pts sur 100');
  expect(plain(rows[0].short)).toBe(
    'Repli confirmé hist. 50 % · 400 cas · TP en premier à 60 min 55 % · 200 cas',
  );
  // The cases were followed for 60 minutes but 120 were asked for, which adds this line.
  expect(rows[0].details).toContainEqual({ text: 'Horizon du forecast 120 min.' });
  expect(nqStudyReasonParts(evidence)).toMatchObject([
    { text: 'Repli EMA 9 · Repli confirmé · 95', frame: '5m', direction: 1 },
  ]);
});
