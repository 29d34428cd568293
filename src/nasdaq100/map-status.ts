/*
 * Builds one status line from two parts: how many companies have a change for the period and how
 * recent the latest is, then the first reason that explains gaps or old values.
 */
import type { NasdaqRow } from '../market-time/nasdaq-roster';
import type { NasdaqFeed } from './feed/feed';
import { fullTime } from './formats';
import type { PeriodKey } from './periods';
import { nasdaqPeriodPerformance } from './quotes/quote';

/** Says from what the changes over some minutes are made, and why some of them are missing. */
export function describeMapStatus(
  feed: Pick<NasdaqFeed, 'quotes' | 'minutes' | 'ready' | 'paused' | 'hasAccess' | 'allowed'>,
  rows: readonly NasdaqRow[],
  period: PeriodKey,
  trading: boolean,
): string {
  // Companies without a change vanish here, so the length of `returns` is the coverage.
  const returns = rows.flatMap(([symbol]) => nasdaqPeriodPerformance(feed.quotes.get(symbol), period) ?? []);
  // On an empty list this is true and the maximum below is −Infinity; neither shows, because
  // `coverage` checks the length first.
  const isHistorical = returns.every(found => 'historical' in found && found.historical);
  const last = Math.max(...returns.map(({ end = 0 }) => end));
  const source = isHistorical ? 'Dernière bougie clôturée' : 'Dernier relevé utilisé';
  const coverage = returns.length
    ? `${returns.length}/${rows.length} titres · ${source} ${fullTime(last)} NY`
    : `Aucune variation calculable sur ${period} min.`;

  // The order is the priority: missing access hides a pause, a pause hides loading, and loading
  // hides an earlier failure.
  function reason(): string {
    const { loading, failure } = feed.minutes;
    if (!feed.hasAccess || !feed.allowed) return 'En attente de l’accès Finviz Elite.';
    if (feed.paused) return 'Cotations Finviz en pause.';
    if (loading) return 'Chargement des bougies 1 min Finviz Elite…';
    if (failure === 'quota') return 'Limite Finviz Elite. Reprise automatique.';
    if (failure) return 'Bougies Finviz Elite temporairement indisponibles.';
    return !trading && returns.length ? 'Dernière séance régulière.' : '';
  }
  return [coverage, reason()].filter(Boolean).join(' · ');
}
