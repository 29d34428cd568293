/*
 * Reduces the observations to one per country and indicator and renders them as text lines in the
 * page's list. A replay time first passes them through the replay filter, so the choice of the
 * newest sees only what that filter gives back.
 */
import { html, render } from 'lit-html';
import { $ } from '../../../shell/lookup';
import { replayMacroReleases } from '../../model/replay-releases';
import type { FxObservation } from '../series/observations';

/**
 * Only a missing previous value or consensus reads as not supplied; a zero would still be shown.
 */
function line(one: FxObservation): string {
  const timing = one.timingVerified ? 'heure confirmée' : 'heure non confirmée';
  const context = one.contextOnly ? ' · contexte, sans sens actions déterminé' : '';
  return `${one.country} · ${one.title} · période ${one.period} · résultat ${one.actual} · précédent ${one.previous ?? 'non fourni'} · consensus ${one.forecast ?? 'non fourni'} · ${timing}${context}`;
}

/** Lists the newest value of each series of some countries; in a replay, as it was known then. */
export function drawReceived(
  observations: readonly FxObservation[],
  countries: readonly string[],
  replayTime: number | undefined,
): void {
  const newest = new Map<string, FxObservation>();
  for (const one of replayTime === undefined ? observations : replayMacroReleases(observations, replayTime)) {
    if (!countries.includes(one.country)) continue;
    const key = `${one.country}:${one.indicator}`;
    const kept = newest.get(key);
    // The period decides first, and the time it became known counts only between equal periods:
    // 2000 against 1000 gives 1000, so the later one replaces the kept one. On a full tie the
    // first stays.
    if (!kept || (one.period.localeCompare(kept.period) || one.knownAt - kept.knownAt) > 0)
      newest.set(key, one);
  }
  // A replaced entry keeps its place in the map, so lines follow the order in which each series
  // was first met.
  const lines = newest.size
    ? [...newest.values()].map(line)
    : ['Aucune donnée FXMacroData chargée pour les pays cochés.'];
  render(
    lines.map(text => html`<li>${text}</li>`),
    $('market-fxmacro-observations')!,
  );
}
