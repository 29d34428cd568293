/*
 * Checks the path of news from scored evidence to points, from points to a changed plan, and from
 * points to spoken and displayed French text. All times hang on one fixed moment, so fading gives
 * exact figures. The limits come from the default weights, which means that a change of those
 * defaults also changes the expected points here.
 */
import { expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import { defaultNewsBiasWeights } from '../analysis/bias-weights';
import type { JournalPlan } from '../types';
import { newsBiasOf } from './news-bias';
import { journalNewsWeightReading } from './news-texts';
import { applyNewsBias } from './news-tilt';
import type { BiasEvidence, NewsBias, NewsCategory } from './types';

const now = Date.parse('2026-01-07T09:00-05:00');
/**
 * Published at the reference time by default, so the weight stands unfaded unless a test sets
 * another time.
 */
const news = (
  key: string,
  category: NewsCategory,
  priority: number,
  weight: number,
  more: Partial<BiasEvidence> = {},
): BiasEvidence => ({
  key,
  category,
  priority,
  weight,
  direction: 1,
  time: now,
  title: `Titre ${key}`,
  ...more,
});
const pointsOf = ({ items }: NewsBias) => items.map(({ key, points }) => `${key} ${points.toFixed(2)}`);

// The release takes 25 of the 35 points and leaves 10. Its category has 5 left, which cuts the
// headline from 10 to 5; earnings of 22 and the headline of 5 then share 10 as 8.15 and 1.85. The
// analyst piece finds nothing left and is dropped.
test('the higher ranks take their points first, within each category and the ceiling', () => {
  const bias = newsBiasOf(
    [
      news('analyst', 'analyst', 1, 3),
      news('headline', 'majorMacro', 3, 10),
      news('earnings', 'topEarnings', 3, 22),
      news('release', 'majorMacro', 4, 25),
    ],
    now,
  );
  expect(pointsOf(bias)).toEqual(['release 25.00', 'earnings 8.15', 'headline 1.85']);
  expect(bias).toMatchObject({ direction: 1, label: 'haussier', ceiling: 35 });
  expect(bias.points).toBeCloseTo(35, 10);
});

test('a subject counts once: figures before words, and each kind fades at its own pace', () => {
  // Half an hour is half of the 60-minute half-life: 21 × 2^-0.5 = 14.85. The verified figure wins
  // although the headline is fresher and larger.
  const release = news('cpi', 'majorMacro', 4, 21, { verified: true, time: now - 30 * minute });
  const headline = news('cpi', 'majorMacro', 3, 30, { direction: -1 });
  // Both orders are tried because the result must not depend on which piece arrives first.
  for (const evidence of [
    [release, headline],
    [headline, release],
  ])
    expect(pointsOf(newsBiasOf(evidence, now))).toEqual(['cpi 14.85']);
  // With equal verification and rank the size decides; the two are not added up.
  const two = [news('AAPL', 'headlines', 0, 1), news('AAPL', 'headlines', 0, 2)];
  expect(pointsOf(newsBiasOf(two, now))).toEqual(['AAPL 2.00']);
  // A context brings its own points; nothing is known before its time.
  const context = news('insider:AAPL', 'headlines', 0, 0, { points: -0.75, time: now - 600 * minute });
  expect(pointsOf(newsBiasOf([context, news('next', 'majorMacro', 4, 9, { time: now + 1 })], now))).toEqual([
    'insider:AAPL -0.75',
  ]);
});

test('figures as expected are shown without points; small sums have no side; off is off', () => {
  // A direction of 0 gives 0 points, so the piece misses the weighing and returns only through the
  // fallback for verified figures.
  const silent = newsBiasOf([news('cpi', 'majorMacro', 4, 0, { direction: 0, verified: true })], now);
  expect(silent).toMatchObject({ points: 0, pointsLabel: '0', label: 'neutre', items: [{ key: 'cpi' }] });
  expect(newsBiasOf([news('a', 'headlines', 0, 0.4)], now)).toMatchObject({ direction: 0, label: 'neutre' });
  const off = newsBiasOf([news('a', 'headlines', 0, 4)], now, { ...defaultNewsBiasWeights, enabled: false });
  expect(off).toMatchObject({ items: [], ceiling: 0 });
});

// The last column tells whether the stop survives: it goes when the side changes, here to mixed,
// and stays when only the strength does.
test.each<[JournalPlan['strength'], number, string, boolean]>([
  ['normal', -30, 'Haussier faible', true],
  ['weak', -20, 'Biais mixte', false],
  ['normal', 5, 'Haussier', true],
])('a %s bullish bias with %s points of news reads "%s"', (strength, points, label, keepsLevels) => {
  const plan: JournalPlan = { direction: 1, strength, label: 'Haussier', sl: { price: 1, label: 'SL' } };
  // An empty weighing supplies the remaining fields; points and direction are set by hand to
  // bypass the budget.
  const read = applyNewsBias(plan, { ...newsBiasOf([], now), points, direction: Math.sign(points) });
  expect([read.label, 'sl' in read]).toEqual([label, keepsLevels]);
});

test('the weighing is told with its kinds and its strongest pieces', () => {
  const bias = newsBiasOf(
    [
      news('a', 'analyst', 1, 2, { signalBasis: 'Upgrade', stars: 3 }),
      news('b', 'headlines', 0, 1.5, { direction: -1, speechHeadline: { title: 'Chips fall' } }),
    ],
    now,
  );
  const { text, speechHeadlines, visual } = journalNewsWeightReading(bias)!;
  // 2 - 1.5 leaves 0.5, just enough for a side.
  expect(text).toBe(
    'Pondération des nouvelles. Contribution nette +0,5 points au score du biais. Révisions d’analystes, +2 points. Autres nouvelles, -1,5 points. Relèvement de recommandation. Titre a. +2 points. Autres nouvelles. Titre b. -1,5 points.',
  );
  expect(speechHeadlines).toEqual([{ title: 'Chips fall' }]);
  // Entry 0 holds the net contribution, so the pieces start at 1. The basis stays untranslated
  // here, unlike in the spoken text.
  expect(visual.summary![1]).toBe('Upgrade · Titre a · 3/5 · +2 pts');
  expect(journalNewsWeightReading(newsBiasOf([], now))).toBeUndefined();
});
