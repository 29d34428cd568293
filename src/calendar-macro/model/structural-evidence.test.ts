/*
 * Checks that year-on-year inflation survives a month without a figure, both when that month would
 * be the previous period and when it is the level of a year before. The level grows by a constant
 * 0.25 % a month, so the expected rate is the same in each case and only the wording of the basis
 * differs.
 */
import { expect, test } from 'vitest';
import type { MacroSeriesRecord } from '../series/definitions';
import { structuralEvidence } from './structural-evidence';

/** Rising prices of every month but October 2025, whose figure was never published. */
function prices(until: string, fetchedAt: number): MacroSeriesRecord {
  const observations: { date: string; value: number }[] = [];
  let value = 300;
  for (let month = new Date('2023-01-01T00:00Z'); ; month.setUTCMonth(month.getUTCMonth() + 1)) {
    const date = month.toISOString().slice(0, 10);
    if (date > until) break;
    value *= 1.0025;
    // The level grows in the omitted month too, so its neighbours lie two steps apart and their
    // geometric mean is exactly the missing level.
    if (date !== '2025-10-01') observations.push({ date, value });
  }
  const series = { country: 'US', key: 'inflation', function: 'CPI', interval: 'monthly' } as const;
  return { ...series, source: 'Test', observations, fetchedAt };
}

test.each([
  ['medium', '2025-12-20', '2025-11-01', /contre la dernière période publiée \(2025-09\)/],
  ['medium', '2026-11-20', '2026-10-01', /2025-10, jamais publié, est comblé/],
  ['long', '2026-11-20', '2026-10-01', /2025-10, jamais publié, est comblé/],
  ['medium', '2026-12-20', '2026-11-01', /la période précédente .* 2025-10, jamais publié, est comblé/],
  ['medium', '2026-09-20', '2026-08-01', /contre la période précédente ; dates/],
] as const)('%s on %s: inflation goes on over a month without a figure', (horizon, day, until, basis) => {
  const now = Date.parse(`${day}T15:00Z`);
  const evidence = structuralEvidence(prices(until, now), horizon, now);
  // 1.0025 to the power of 12 is 1.0304, hence 3.04 % whether or not the earlier level was
  // bridged.
  expect(evidence?.actual).toBe('3,04 %');
  expect(evidence?.basis).toMatch(basis);
});
