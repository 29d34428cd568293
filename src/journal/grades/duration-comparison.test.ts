import { expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import type { TradeIdea } from '../trade/types';
import { createJournalDurationComparison, type DurationRequest } from './duration-comparison';
import { assessJournalTradeDuration } from './duration-estimate';
import { asOf, contract, long, outcomes } from './scenario.fixture';

test('the best duration has the best cautious result by minute; a shorter one wins a tie', () => {
  const estimate = (cases: Record<number, [number, number]>, changes = {}) =>
    assessJournalTradeDuration({
      idea: long,
      contract,
      asOf,
      samples: Object.entries(cases).map(([minutes, [target, entered]]) => ({
        minutes: Number(minutes),
        sample: outcomes(target, entered),
        pending: false,
      })),
      ...changes,
    });
  expect(estimate({ 5: [20, 60], 10: [45, 60], 30: [55, 60] })).toMatchObject({
    available: true,
    minutes: 10,
  });
  const reasons = [
    estimate({ 5: [40, 50], 10: [40, 49] }),
    estimate({ 5: [10, 60], 10: [10, 60] }),
    estimate({ 5: [40, 60], 10: [40, 60] }, { contract: { ...contract, tickValue: undefined } }),
  ].map(({ available, reason }) => [available, reason]);
  const tooFew = [false, 'Historique insuffisant pour comparer au moins deux durées (50 cas chacune)'];
  expect(reasons).toEqual([
    tooFew,
    [false, 'Aucune durée ne présente un avantage conservateur positif après frais'],
    tooFew,
  ]);
});

test('a moving quote asks no new questions, another trade does after ten seconds', () => {
  const asked: number[] = [];
  const compare = createJournalDurationComparison({
    requestHistory(idea) {
      asked.push(idea.durationMs / minute);
      return { sample: outcomes(45, 60) };
    },
    fallbackSample: () => ({ pending: false }),
  });
  const ask = (after: number, idea: TradeIdea = long, changes: Partial<DurationRequest> = {}) => {
    const market = {
      contract,
      price: idea.entry,
      time: asOf + after,
      bars: [],
      frame: { key: '1m', minutes: 1 },
    };
    const request = { ideas: [idea], market, context: [], maximumMinutes: 10, live: true, ...changes };
    const [{ available, reason, approximate }] = compare(request);
    return { available, reason, approximate, questions: asked.splice(0).length };
  };
  const shifted = (by: number): TradeIdea => ({
    ...long,
    entry: long.entry + by,
    stop: long.stop + by,
    target: long.target + by,
  });
  expect(ask(0)).toMatchObject({ available: true, approximate: false, questions: 2 });
  expect(ask(5000, shifted(0.25))).toMatchObject({ available: true, approximate: true, questions: 0 });
  expect(ask(9999, shifted(1.25))).toMatchObject({
    reason: 'Contexte modifié : comparaison à actualiser',
    questions: 0,
  });
  expect(ask(10_000, shifted(1.25))).toMatchObject({ available: true, approximate: false, questions: 2 });
  expect(ask(minute, shifted(1.25)).questions).toBe(2);
  expect(ask(minute, shifted(1.25), { context: ['other'], maximumMinutes: 5 })).toMatchObject({
    reason: 'Durée choisie trop courte pour comparer deux horizons historiques',
  });
  expect(ask(minute, long, { live: false }).reason).toBe('Cotation à actualiser');
});
