/*
 * Checks which verdict title comes out for a long idea under different plans and past results, and
 * which price levels count as being in its way or behind it. The long enters at 100, with its stop
 * at 90 and target at 120.
 */
import { expect, test } from 'vitest';
import type { TradeBiasPlan } from '../../journal/review/types';
import { evaluateTradeProbability } from '../../journal/sizing/trade-probability';
import { contract, long, planOf, sampleOf } from './ideas.fixture';
import { bringLevelsToTrade, opinion } from './opinion';

const range = { low: 90, high: 110, confirmations: [] };

test.each<[Partial<TradeBiasPlan>, number, number, RegExp]>([
  [{}, 60, 100, /^Idée favorable/],
  [{ entry: { range }, entryReference: 109 }, 60, 100, /^Entrée bloquée/],
  [{ direction: -1 }, 60, 100, /^À éviter/],
  [{ direction: 0 }, 20, 24, /24\/25 cas$/],
  [{ direction: 0 }, 60, 100, /^Prudence$/],
  [{}, 30, 100, /^Fréquence historique 30.% · seuil 35.%$/],
  [{}, 36, 100, /^Idée exploratoire/],
])('the plan %j with %d targets of %d', (plan, wins, entered, title) => {
  // The row with 24 entries also lacks a direction, which shows that a short history is reported
  // before an unconfirmed trend.
  const sample = sampleOf(wins, entered);
  const qualification = evaluateTradeProbability(long, contract, sample, {});
  expect(opinion(long, planOf(plan), sample, qualification, undefined).title).toMatch(title);
});

test('only a tested level strictly on the way is an obstacle or a protection', () => {
  const level = (price: number, direction: number, tested = true) => ({
    label: '',
    price,
    direction,
    tested,
  });
  // Each level fails for one reason: 120 and 90 lie on the target and the stop, 101 is untested,
  // and 102 points the wrong way.
  const levels = [level(120, -1), level(101, -1, false), level(102, 1), level(90, 1)];
  expect(bringLevelsToTrade(long, levels)).toMatchObject({ obstacle: undefined, protective: undefined });
  const found = bringLevelsToTrade(long, [...levels, level(110, -1), level(103, -1), level(95, 1)]);
  expect([found.obstacle?.price, found.protective?.price]).toEqual([103, 95]);
});
