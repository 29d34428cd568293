/*
 * Checks how a trade call is cut to its account's size or withdrawn with a French message. The
 * tests pass fixture calls through the sizing, account rule and card checks, and a withdrawn call
 * is expected to come back without its decision.
 */
import { expect, test } from 'vitest';
import { assessJournalTradeGrades } from './assess';
import { filterTradeCall, judgeTradeCall, sizeTradeCall } from './gate';
import { call, candidate, facts, long, outcomes } from './scenario.fixture';

test('a call keeps as many contracts and levels as its account allows', () => {
  const { report } = candidate(long);
  expect(sizeTradeCall(call(long), report).decision?.sizing).toMatchObject({
    suggested: 2,
    label: 'Compte A1',
  });
  // With one contract, only the levels whose tag number is at most 1 remain.
  const one = { ...call(long), sizing: { suggested: 1, key: 'A1' } };
  expect(sizeTradeCall(one, report).decision?.levels.map(({ tag }) => tag)).toEqual(['TP 1', 'SL 1']);
  expect(sizeTradeCall(call(long), candidate(long, outcomes(20, 24)).report).message).toMatch(
    /^Taille proposée nulle pour Compte A1\. /,
  );
  // No account has the key B2. The exact match also proves that no decision is left beside the
  // message.
  const elsewhere = { ...call(long), sizing: { suggested: 1, key: 'B2' } };
  expect(sizeTradeCall(elsewhere, report)).toEqual({
    message:
      'Quantité sur compte réel indisponible. Le scénario reste à vérifier avec le compte sélectionné.',
  });
});

test('the account’s rule and the card of the trade each withdraw a call', () => {
  const decision = call(long);
  const refusal = { allowed: false, reason: 'Long bloqué · 5 min.' };
  expect(filterTradeCall({ decision }, refusal)).toEqual({
    message: 'Gestion du risque. Long bloqué · 5 min.',
  });
  const judge = (changes = {}) =>
    judgeTradeCall({ decision }, assessJournalTradeGrades(facts(changes)).cards[0]);
  // The same object must come back, not a copy, when the card has no objection.
  expect(judge().decision).toBe(decision);
  const unproven = judge({ candidates: [candidate(long, outcomes(20, 24))] });
  expect(unproven.decision).toBeUndefined();
  expect(unproven.message).toMatch(/^20 .*|entrées comparables/);
});

test('a size that must be checked stays so, whatever its account says', () => {
  const sized = (conditional: boolean) =>
    sizeTradeCall(
      { ...call(long), sizing: { suggested: 1, key: 'A1', conditional } },
      candidate(long).report,
    );
  // The call's flag is joined to the account's by "or". The false case shows that this account
  // adds no condition of its own.
  expect([true, false].map(flag => Boolean(sized(flag).decision!.sizing!.conditional))).toEqual([
    true,
    false,
  ]);
});
