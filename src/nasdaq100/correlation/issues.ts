/*
 * Puts into French why the comparison has little or nothing to show, once for a single contract
 * and once for the whole selection. Both functions keep no state and run down a ladder of early
 * returns, so the order of the checks decides which of several true reasons the trader reads.
 */
import { counted } from '../../shell/french';
import type { CorrelationChoice } from './choice';
import { isFreshBar, lastComparisonBar } from './returns';
import type { ComparisonSources, CorrelationContext } from './sources';

/** Why a contract has no fresh candles for the study; nothing when it has. */
export function sourceIssue(
  label: string,
  { study, relay }: ComparisonSources,
  { now, replay }: Pick<CorrelationContext, 'now' | 'replay'>,
): string | undefined {
  if (replay) return 'Étude de corrélation disponible en direct';
  const source = study.find(each => each.label === label);
  // A bar still open when it was read may lack its final close, so the read time counts, and now
  // only where there is none.
  const last = source && lastComparisonBar(source.bars, source.readAt ?? now);
  // A bar that began at 10:00 closes at 10:05 and serves until just before 10:15.
  if (last && isFreshBar(last, now)) return undefined;
  if (last) return 'Dernière bougie comparative reçue il y a plus de 10 min.';
  if (source && !source.loaded) return 'Chargement des bougies comparatives…';
  const row = relay?.rows.find(({ symbol }) => symbol === label);
  // An empty error text falls through to the next one as well.
  return row?.error || relay?.error || 'Bougies comparatives en attente ou indisponibles.';
}

/** How the comparison stands as a whole. */
export function comparisonStatus(
  { enabled, selected }: CorrelationChoice,
  { plot, listed, relay }: ComparisonSources,
  loading: boolean,
): string {
  if (!enabled) return 'Active la corrélation pour charger les contrats cochés.';
  if (!selected.length) return 'Choisis les contrats à comparer.';
  if (!listed.length && !relay?.connected)
    return relay?.error || 'En attente de bougies comparatives VevozudU ou IBKR.';
  // The refresh of every minute isn't worth a word.
  if (loading && plot.some(source => !source.loaded)) return 'Chargement des bougies comparatives…';
  if (!plot.length) return 'Aucun des contrats cochés n’est disponible.';
  const known = plot.filter(({ bars }) => bars.length).length;
  const trouble = plot.some(({ error }) => error) ? ' · certains cours indisponibles' : '';
  return `${known}/${counted(selected.length, 'contrat')} avec données · ${plot[0].span.frame.label}${trouble}`;
}
