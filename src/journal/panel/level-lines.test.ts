/*
 * Checks the stop and target texts together with the context sentence, both read from one small
 * pass built by hand. The bias and the trade hold different prices, so the texts show whose levels
 * were taken.
 */
import { expect, test } from 'vitest';
import type { JournalPass } from '../pass/record';
import type { PassTrade } from '../trade/types';
import type { JournalPlan } from '../types';
import { contextText, levelLines } from './level-lines';

const plan: JournalPlan = {
  direction: 1,
  context: '5/8 unités du consensus alignées',
  reason: '62,00 % du poids',
  sl: { price: 21_990, label: 'Au-delà de SMA 10' },
  tp: { price: 22_040.25, label: 'Objectif', projected: true },
};
/**
 * With `rewardRiskMet` false the sentence also names the ratio aimed at: 1.4 reached and 2 wanted
 * read "1,4:1 · visé 2,0:1".
 */
const basis = { rewardRisk: 2, actualRewardRisk: 1.4, rewardRiskMet: false };
const ready = { ready: true, side: 1, stop: 21_980, target: 22_060, basis };
const refused = { ready: false, side: 1, reason: 'Objectif trop proche.' };
const targets = { long: { value: 60, unit: 'points' } };

/**
 * Without a trade the pass has none at all; a given trade is laid over a ratio of 2 and empty
 * targets.
 */
function read(trade?: object, { general = false, live = true } = {}) {
  const pass = {
    market: { live, choices: { horizon: '15m' } },
    bias: { general, plan },
    trade: trade && ({ rewardRisk: 2, targets: {}, ...trade } as unknown as PassTrade),
  } as unknown as JournalPass;
  const lines = levelLines(pass);
  const levels = lines && [lines.stop.choice.text, lines.target.choice.text];
  return [levels, contextText(pass)];
}

const horizon = 'Horizon 15 min · 5/8 unités du consensus alignées';
/**
 * The formatted thousands are parted by a no-break space, so a plain space here would fail the
 * comparison.
 */
const planned = ['21\u00a0990,00', '22\u00a0040,25'];
const own = ['21\u00a0980,00', '22\u00a0060,00'];
const waiting = 'TP personnalisé en attente d’une entrée valide.';

test('the levels are those of the bias, or follow the target that the trader chose', () => {
  expect(read()).toEqual([planned, `${horizon} · TP projeté`]);
  expect(read({ levels: ready })).toEqual([
    planned,
    `${horizon} · TP projeté · R/R du scénario 1,4:1 · visé 2,0:1`,
  ]);
  expect(read({ levels: ready, targets })).toEqual([
    own,
    `${horizon} · TP personnalisé · R/R 1,4:1 · visé 2,0:1`,
  ]);
  expect(read({ levels: refused, targets })).toEqual([['—', '—'], `${horizon} · Objectif trop proche.`]);
  // Levels that are ready still count for nothing when the market isn't live, hence the dashes and
  // the waiting text.
  expect(read({ levels: ready, targets }, { live: false })).toEqual([['—', '—'], `${horizon} · ${waiting}`]);
});

test('the general horizon has no levels but those of the trader', () => {
  expect(read(undefined, { general: true })).toEqual([undefined, '62,00 % du poids']);
  expect(read({ levels: ready, targets }, { general: true })[0]).toEqual(own);
});
