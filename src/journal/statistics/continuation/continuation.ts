import type { Bar } from '../../../market-time/types';
import type {
  AverageSeries,
  BiasCase,
  BiasStudy,
  ConfirmedPullback,
  ContinuationOutcome,
  ContinuationResults,
  OutcomeCategory,
} from '../types';

/** What may follow a trend, in the order in which it is shown. */
export const continuationRows: readonly { key: OutcomeCategory; label: string }[] = [
  { key: 'continuation', label: 'Continuation sans repli sur les moyennes suivies' },
  { key: 'light', label: 'Correction légère · 10 / 20' },
  { key: 'medium', label: 'Correction moyenne · 35' },
  { key: 'deep', label: 'Correction importante · 50' },
  { key: 'reversal', label: 'Revirement du biais' },
  { key: 'other', label: 'Neutre ou autre recul' },
];

/** Fewest comparable cases from which shares are shown, and fewest corrections for the share that bounced. */
export const minimumContinuationCases = 25;
export const minimumDipCases = 15;

/** The averages that a correction may reach, the deepest first. */
const correctionDepths = [
  ['deep', [50]],
  ['medium', [35]],
  ['light', [10, 20]],
] as const;

/**
 * What the bar after a biased one did. `next` may also be several bars read as one. A correction is as deep as the
 * slowest average that it reached.
 */
export function continuationOutcome(
  averages: readonly AverageSeries[],
  index: number,
  bar: Pick<Bar, 'c'>,
  next: Pick<Bar, 'h' | 'l' | 'c'>,
  direction: number,
  nextDirection: number | undefined,
): ContinuationOutcome {
  if (nextDirection === -direction) return { category: 'reversal' };
  const reached = direction > 0 ? next.l : next.h;
  for (const [category, periods] of correctionDepths) {
    let level: number | undefined;
    for (const { period, values } of averages) {
      const value = values[index];
      if (value === undefined || !(periods as readonly number[]).includes(period)) continue;
      if (!((bar.c - value) * direction > 0 && (value - reached) * direction >= 0)) continue;
      if (level === undefined || (level - value) * direction > 0) level = value;
    }
    if (level !== undefined) return { category, bounced: (next.c - level) * direction > 0, level };
  }
  return { category: (next.c - bar.c) * direction > 0 ? 'continuation' : 'other' };
}

/** The pullback that the last bar of a study ended: it touched an average and closed on with the trend. */
export function confirmedPullback(study: BiasStudy): ConfirmedPullback | undefined {
  const { pending, bars, directions, averages, maximumGap = Infinity } = study;
  const last = bars.length - 1;
  const direction = directions[last];
  if (pending || last < 1 || !direction || direction !== directions[last - 1]) return undefined;
  const bar = bars[last];
  const previous = bars[last - 1];
  const gap = bar.time - previous.time;
  if (!(gap > 0 && gap <= maximumGap)) return undefined;
  if (!((bar.c - bar.o) * direction > 0 && (bar.c - previous.c) * direction > 0)) return undefined;
  const { bounced, level } = continuationOutcome(averages, last - 1, previous, bar, direction, direction);
  return bounced ? { direction, level: level!, bar } : undefined;
}

/** The cases of a study whose trend resembles that of its last bar. */
export function matchingCases({ regime, cases }: BiasStudy): readonly BiasCase[] {
  if (!regime) return [];
  const { direction, group, alignment } = regime;
  return cases.filter(
    ({ regime: past }) =>
      past?.direction === direction && past.group === group && past.alignment === alignment,
  );
}

/** Counts what the next bar did after trends like the present one; nothing while the study runs or has no trend. */
export function continuationResults(study: BiasStudy): ContinuationResults | undefined {
  if (study.pending || !study.regime) return undefined;
  const matching = matchingCases(study);
  const counts = { continuation: 0, light: 0, medium: 0, deep: 0, reversal: 0, other: 0 };
  let continued = 0;
  let corrections = 0;
  let bounced = 0;
  for (const each of matching) {
    counts[each.outcome.category]++;
    if (each.continued) continued++;
    if (each.outcome.bounced !== undefined) corrections++;
    if (each.outcome.bounced) bounced++;
  }
  return { total: matching.length, counts, continued, corrections, bounced };
}
