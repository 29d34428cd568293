import type { FinvizEvent } from '../events/event';

/** How an analyst's step reads: for the company, against it, or neither; "mixed" for several that disagree. */
export type AnalystTone = 'bull' | 'bear' | 'neutral' | 'mixed';

const bullish = new Set([
  'buy',
  'strong buy',
  'moderate buy',
  'speculative buy',
  'long term buy',
  'outperform',
  'market outperform',
  'sector outperform',
  'overweight',
  'market overweight',
  'sector overweight',
  'accumulate',
  'add',
  'positive',
]);
const bearish = new Set([
  'sell',
  'strong sell',
  'moderate sell',
  'underperform',
  'market underperform',
  'sector underperform',
  'underweight',
  'market underweight',
  'sector underweight',
  'reduce',
  'negative',
]);

const words = (text = '') =>
  text
    .toLowerCase()
    .trim()
    .replace(/[\s-]+/g, ' ');

/** The tone of one rating: the step decides before the grade, so a downgrade to "Buy" is bearish. */
export function finvizAnalystTone({ kind, ratingKind, action, recommendation }: FinvizEvent): AnalystTone {
  if (kind !== 'rating' || ratingKind === 'consensus') return 'neutral';
  const step = words(action);
  if (/^upgraded?$/.test(step)) return 'bull';
  if (/^downgraded?$/.test(step)) return 'bear';
  const grade = words(recommendation);
  if (bullish.has(grade)) return 'bull';
  return bearish.has(grade) ? 'bear' : 'neutral';
}

/** The tone of several ratings together. */
export function finvizAnalystGroupTone(events: readonly FinvizEvent[]): AnalystTone {
  const tones = new Set(events.map(finvizAnalystTone));
  if (tones.has('bull') && tones.has('bear')) return 'mixed';
  if (tones.has('bull')) return 'bull';
  return tones.has('bear') ? 'bear' : 'neutral';
}

/** What the page calls each tone. */
export const analystToneLabels: Record<AnalystTone, string> = {
  bull: 'Haussier',
  bear: 'Baissier',
  neutral: 'Neutre',
  mixed: 'Mixte',
};
