/*
 * Pins the wording of the trade call and the way tradePart adds to it. The cases start from one
 * shared pass and change its trade or grades through withTrade. They cover a proposal, a simulated
 * account, a refusal, an indicative scenario, an open position and the match between a grade and
 * its trade.
 */
import { expect, test } from 'vitest';
import type { ScenarioCard, TradeCall } from '../../grades/types';
import { readJournalSizing } from '../../sizing/position-sizing';
import type { TradeIdea } from '../../trade/types';
import { testCall, testPass, withTrade } from './pass.fixture';
import { spokenPosition } from './position-cue';
import { tradePart } from './setup-part';
import { tradeCallForVoice } from './trade-call';

const pass = testPass();
/**
 * A sound long: the target lies 30 points above the entry and the stop 20 below, the distances
 * expected in the sentences.
 */
const idea: TradeIdea = { side: 1, entry: 20_000, stop: 19_980, target: 20_030, durationMs: 1_800_000 };
const contract = { name: 'MNQH6', tickSize: 0.25, tickValue: 0.5 };
/**
 * Sized without account data and with no bars for the VaR, which leads to the simulated account.
 */
const simulated = readJournalSizing({ idea, contract, varBars: [], varFrameMs: 300_000 });

test('tells a trade with its order, its levels and its size', () => {
  const levels = 'Objectif TP 20030, 30 points. Stop SL 19980, 20 points.';
  // An override holds just what differs from the default call. The last case has none, so it fixes
  // the sentence for a call without a size.
  const cases: [Partial<TradeCall>, string][] = [
    [
      { sizing: { suggested: 2, label: 'Compte A', conditional: true }, setupLabel: 'Repli' },
      `Proposition Long limite, entrée conditionnelle 20000. Repli. Durée du trade, 30 minutes. ${levels} 2 contrats pour Compte A, quantité conditionnelle à la vérification du compte. Support testé.`,
    ],
    [
      { sizing: { suggested: 1 }, orderType: 'market', marketImmediate: true },
      `Proposition Long au marché, prix indicatif 20000. Durée du trade, 30 minutes. ${levels} 1 contrat. Support testé.`,
    ],
    [
      {},
      `Proposition Long limite, entrée conditionnelle 20000. Durée du trade, 30 minutes. ${levels} Nombre de contrats non déterminé : compte ou contraintes de taille à vérifier. Support testé.`,
    ],
  ];
  for (const [change, text] of cases)
    expect(tradeCallForVoice(withTrade(pass, {}, { decision: testCall(change) })).text).toBe(text);
});

test('names the simulated account where no real one gave a size', () => {
  const { text } = tradeCallForVoice(withTrade(pass, { idea }, { decision: testCall(), report: simulated }));
  expect(text).toMatch(/^Scénario simulé Long /);
  // The \s accepts whichever space the number format puts between thousands; a typed plain space
  // could fail on a non-breaking one.
  expect(text).toMatch(
    /simulée de 50\s000 dollars US et 2\s000 dollars de drawdown, taille estimée de 0 contrat\./,
  );
});

test('says why there is no trade', () => {
  const refused = withTrade(pass, { message: 'Volume trop faible.' });
  // This sentence is added by tradePart and not by the call, so it needs a pass with neither a
  // decision nor a simulation.
  const zero = 'Nombre de contrats pour une nouvelle entrée, zéro.';
  expect(tradePart(refused, undefined, undefined)?.text).toBe(
    `Aucun trade. Attendre un signal confirmé. Volume trop faible. ${zero}`,
  );
  // With no decision, grade, position, simulation or message, the part is missing altogether
  // rather than an empty sentence.
  expect(tradePart(pass, undefined, undefined)).toBeUndefined();
  // A short scenario, with its stop at 10 above the entry of 9 and its target at 8 below. The
  // empty objective is truthy, which is enough for the provisional wording, and the hyphen of the
  // grade is expected back as a minus sign.
  const card = { available: true, side: -1, grade: 'B-', objective: {}, entry: 9, target: 8, stop: 10 };
  const objective = withTrade(pass, {}, { card: card as ScenarioCard });
  expect(tradeCallForVoice(objective).text).toContain(
    'Scénario indicatif Short, note technique provisoire B−. Entrée de référence 9, TP 8, SL 10.',
  );
});

test('puts the open position before a new trade', () => {
  const held = withTrade(pass, {
    position: { side: -1, entry: 20_000, quantity: 3 },
    exit: { code: 'await-confirmation', allowed: false, message: 'La structure tient.', profitPoints: 12 },
  });
  const position = spokenPosition(held)!;
  const { text } = tradeCallForVoice(held, position);
  // The two anchors fix the order: the position opens the text and the refusal of a new trade
  // closes it.
  expect(text).toMatch(/^Position ouverte Short, 3 contrats\. /);
  expect(text).toMatch(
    /(plus|moins) 12,00 points\. La structure tient\. Aucun nouveau trade à cette étape\.$/,
  );
});

test('adds the grade of the setup only to the trade that it judges', () => {
  // Builds a setup part by hand whose side stays long, so that the entry alone decides the match.
  const grade = (entry: number) => ({
    text: 'Note B.',
    visual: {
      setupGrade: { side: 1 as const, entry, grade: 'B', time: 0, setupId: '', accessibleLabel: '' },
    },
  });
  const proposed = withTrade(pass, {}, { decision: testCall() });
  // An entry equal to the decision's 20000 keeps the note at the end; one point more makes it the
  // grade of another trade.
  expect(tradePart(proposed, undefined, grade(20_000))?.text).toMatch(/ Note B\.$/);
  expect(tradePart(proposed, undefined, grade(20_001))?.text).not.toContain('Note B.');
});
