/*
 * Formats a day's sentiment snapshot as one French line, or says that none is recent.
 */
import { hour } from '../../market-time/time/clock';
import type { SentimentSnapshot } from '../types';

const scoreFormat = new Intl.NumberFormat('fr-CA', {
  minimumFractionDigits: 2,
  maximumFractionDigits: 2,
  signDisplay: 'always',
});

/** Whether a day's sentiment was read in the last six hours. */
export const isRecentSentiment = ({ fetchedAt }: SentimentSnapshot, now: number): boolean =>
  fetchedAt <= now && now - fetchedAt <= 6 * hour;

/** The sentiment of the day in one French line. */
export function eodhdSentimentLabel(snapshot: SentimentSnapshot | undefined, now = Date.now()): string {
  // A snapshot dated after now is refused like one older than six hours.
  if (!snapshot || !isRecentSentiment(snapshot, now))
    return 'Sentiment EODHD : aucune agrégation quotidienne récente reçue.';
  const { date, score, coverage, entries, universe } = snapshot;
  // A score of exactly 0.1 or -0.1 is still "neutre".
  const tone = score > 0.1 ? 'positif' : score < -0.1 ? 'négatif' : 'neutre';
  // Coverage is a fraction: 0.873 shows as 87 %.
  return `Sentiment EODHD · ${date} · ${tone} ${scoreFormat.format(score)} / ±1 · moyenne pondérée Nasdaq-100 · couverture ${Math.round(coverage * 100)} % (${entries.length}/${universe} titres). Agrégation quotidienne, pas un flux intraseconde ni une probabilité.`;
}
