/*
 * Checks the form's rules in both directions: typed values to an idea or a refusal, and stored
 * ideas back to typed values. The cases vary one valid long trade from an entry of 200.
 */
import { expect, test } from 'vitest';
import { storedIdeas } from '../model/idea';
import { contract, long } from '../model/ideas.fixture';
import type { TypedIdea } from '../model/types';
import { convertedLevel, type FormValues, formLevels, formValuesOf, readTypedIdea } from './form-rules';

/**
 * A stop of 20 USD lies 10 points below the entry, at 190; the target of 10 points lies at 210;
 * 1.5 minutes are 90,000 ms.
 */
const form: FormValues = {
  side: 1,
  entry: 200,
  stop: 20,
  stopUnit: 'usd',
  target: 10,
  targetUnit: 'points',
  duration: 1.5,
  durationUnit: 'm',
};

// Each row spoils one aspect of the valid form. With `s`, for instance, 1.5 becomes 1,500 ms,
// which is not a whole second.
test.each<[Partial<FormValues>, RegExp]>([
  [{ entry: Number.NaN }, /prix d’entrée supérieur/],
  [{ durationUnit: 's' }, /à la seconde près/],
  [{ target: 10.5, targetUnit: 'ticks' }, /entier de ticks pour le TP/],
  [{ target: 0.1 }, /le TP à au moins un tick/],
  [{ side: -1, stop: 190, stopUnit: 'price' }, /Short, place le SL au-dessus de l’entrée/],
  [{ target: 210.3, targetUnit: 'price' }, /tick de 0,25/],
])('%j is refused', (typed, message) => {
  expect(readTypedIdea({ ...form, ...typed }, contract)).toMatch(message);
});

// With a tick value of 5, 20 USD no longer leads to 190, so the stop comes back as a price.
test('an idea reopens as it was typed, or in prices where that would move it', () => {
  const idea = readTypedIdea(form, contract) as TypedIdea;
  expect(idea).toMatchObject({ stop: 190, target: 210, durationMs: 90_000 });
  expect(formValuesOf(idea, contract, '5m')).toEqual(form);
  expect(formValuesOf(idea, { ...contract, tickValue: 5 }, '5m')).toMatchObject({
    stop: 190,
    stopUnit: 'price',
  });
});

// Five candles of 5 minutes give 25; only the first entry survives `storedIdeas`.
test('an old idea counts its candles in the journal’s unit; broken ones are dropped', () => {
  const old = { ...long, id: 'a', durationMs: undefined, bars: 5 };
  const kept = storedIdeas([
    old,
    null,
    long,
    { ...old, bars: 4 },
    { ...old, durationMs: null },
    { ...old, stop: 100 },
  ]);
  expect(kept.map(idea => formValuesOf(idea, contract, '5m').duration)).toEqual([25]);
});

// The same 10 points above 200 are 40 ticks, a price of 210, 5 percent or 20 USD.
test('another unit keeps the price of a level', () => {
  const units = ['ticks', 'price', 'percent', 'usd'] as const;
  const converted = units.map(targetUnit =>
    convertedLevel({ ...form, targetUnit }, formLevels[0], 'points', contract),
  );
  expect(converted).toEqual([40, 210, 5, 20]);
});
