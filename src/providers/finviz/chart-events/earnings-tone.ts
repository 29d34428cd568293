import type { FinvizEvent } from '../events/event';

/** How earnings compare with what was expected. */
export type EarningsTone = 'bull' | 'bear' | 'neutral' | 'mixed' | 'unknown';

/** One figure beside its estimate. */
export interface EarningsMetric {
  kind: 'eps' | 'revenue';
  actual: number;
  estimate: number;
  delta: number;
  /** The difference in per cent of the estimate; none of an estimate of 0. */
  percent?: number;
  tone: EarningsTone;
}

/** What the page calls each tone. */
export const earningsToneLabels: Record<EarningsTone, string> = {
  bull: 'Bull',
  bear: 'Bear',
  mixed: 'Mixte',
  neutral: 'Conforme',
  unknown: 'Comparaison indisponible',
};

/** One tone for several: what is as expected or unknown gives way, and opposites are mixed. */
function combine(tones: readonly EarningsTone[]): EarningsTone {
  const has = (tone: EarningsTone) => tones.includes(tone);
  if (has('mixed') || (has('bull') && has('bear'))) return 'mixed';
  return (['bull', 'bear', 'neutral'] as const).find(has) ?? 'unknown';
}

function metric(kind: EarningsMetric['kind'], actual?: number, estimate?: number): EarningsMetric[] {
  if (!Number.isFinite(actual) || !Number.isFinite(estimate)) return [];
  const delta = actual! - estimate!;
  const percent = (delta / Math.abs(estimate!)) * 100;
  return [
    {
      kind,
      actual: actual!,
      estimate: estimate!,
      delta,
      ...(Number.isFinite(percent) && { percent }),
      tone: delta > 0 ? 'bull' : delta < 0 ? 'bear' : 'neutral',
    },
  ];
}

/** Compares the published figures of an event with the expected ones. */
export function finvizEarningsSurprise(event: FinvizEvent): {
  tone: EarningsTone;
  metrics: EarningsMetric[];
} {
  if (event.kind !== 'earnings') return { tone: 'unknown', metrics: [] };
  const metrics = [
    ...metric('eps', event.epsActual, event.epsEstimate),
    ...metric('revenue', event.revenueActual, event.revenueEstimate),
  ];
  return { tone: combine(metrics.map(({ tone }) => tone)), metrics };
}

/** The tone of several publications together. */
export function finvizEarningsGroupTone(events: readonly FinvizEvent[]): EarningsTone {
  return combine(events.map(event => finvizEarningsSurprise(event).tone));
}
