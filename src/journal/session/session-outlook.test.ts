/*
 * Checks how session points shift the bias of a plan, and how tests of opening prices weaken it.
 * Hand-made readings with a single window go through applySessionOutlook, so the points follow
 * from its limit, its vote and the horizon. The last test also feeds such a result into
 * applyOpeningTests, where an active session must keep the label from changing.
 */
import { expect, test } from 'vitest';
import type { OpeningTest } from '../../market-time/levels/session-levels';
import type { JournalPlan } from '../types';
import { applyOpeningTests } from './opening-tests';
import { applySessionOutlook } from './session-outlook';
import type { SessionWindowReading } from './types';

const levels = { sl: { price: 1, label: 'SL' }, tp: { price: 2, label: 'TP' }, entryLevels: [1] };
const normal: JournalPlan = {
  direction: 1,
  strength: 'normal',
  label: 'Haussier',
  tone: 'bull-normal',
  ...levels,
};
/**
 * The size becomes the limit and the sign becomes the vote, so -15 gives limit 15 and vote -1,
 * which is -15 points at full share.
 */
const windows = (points: number) => ({
  rows: [{ label: 'Open NY', limit: Math.abs(points), vote: Math.sign(points) } as SessionWindowReading],
});

// At 15 minutes 20 points add 0.2 to the score. A week leaves 15 per cent of them, 3 points, too
// few for another strength. The general horizon counts as one hour with a share of 0.8, so 25
// become 20.
test.each<[string, JournalPlan, number, string, Partial<JournalPlan>]>([
  ['strengthens', normal, 20, '15m', { label: 'Haussier fort', strength: 'strong', ...levels }],
  ['moves less at a longer horizon', normal, 20, 'week', { label: 'Haussier', strength: 'normal' }],
  [
    'blurs',
    { ...normal, strength: 'weak' },
    -15,
    '15m',
    { label: 'Biais mixte', tone: 'neutral', direction: 0 },
  ],
  ['turns', { ...normal, strength: 'weak' }, -60, '15m', { label: 'Baissier faible', direction: -1 }],
  [
    'names the general bias',
    { ...normal, recap: [] },
    25,
    'general',
    { label: 'Biais général haussier fort' },
  ],
])('the session %s', (_, plan, points, horizon, expected) => {
  const read = applySessionOutlook(plan, windows(points), { horizon });
  expect(read).toMatchObject(expected);
  // Stop and target survive only while the direction does; a neutral result loses them too.
  expect('sl' in read).toBe(read.direction === plan.direction);
  expect(read.sessionBias).toMatchObject({ active: true });
});

test('without a direction the session has no points, without a reading it says nothing', () => {
  const read = applySessionOutlook({ label: 'Historique insuffisant' }, windows(20), {});
  expect(read).toMatchObject({ label: 'Historique insuffisant', sessionBias: { active: false, points: 0 } });
  expect(read.sessionBias!.rows[0].points).toBe(0);
  expect(applySessionOutlook(normal, undefined)).toBe(normal);
});

test('opening prices that speak against a bias weaken it by one step, unless the session has', () => {
  const opening = (direction: number): OpeningTest => ({
    label: 'Open NY 9 h 30',
    price: 21_000,
    color: '#ffffff',
    kind: 'session-open',
    direction,
    result: 'Support testé et tenu',
    time: 1,
    opening: 'ny',
  });
  const apply = (plan: JournalPlan, ...directions: number[]) =>
    applyOpeningTests(plan, directions.map(opening)).label;
  const strong: JournalPlan = { ...normal, strength: 'strong' };
  expect(apply(strong, -1, -1)).toBe('Haussier modéré');
  expect(apply({ ...strong, recap: [] }, -1)).toBe('Biais général haussier modéré');
  // The label of the plan comes through untouched from here on: for tests that disagree, for a
  // bias that is already weak and for a session that is active.
  expect(apply(strong, 1, -1)).toBe('Haussier');
  expect(apply({ ...normal, strength: 'weak' }, -1)).toBe('Haussier');
  expect(apply(applySessionOutlook(strong, windows(1)), -1)).toBe('Haussier');
});
