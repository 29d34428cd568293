/*
 * Turns detected chart figures into French text for the journal, on screen or for the voice. One
 * function writes a single figure, as forming or as a confirmed break; the other joins a unit's
 * figures into one line, or says why there are none to show.
 */
import type { ChartPattern } from '../../chart/detectors/chart-pattern-analysis';
import { number } from '../../shell/formats';
import { ratioFormat, spokenPrice } from '../formats';
import type { JournalRow } from '../types';

/** A chart figure in a sentence; `spoken` writes its prices for the voice. */
export function patternText(pattern: ChartPattern, spoken = false): string {
  const price = spoken ? spokenPrice : number;
  const { name, direction, level, neckline, upper, lower, volumeRatio } = pattern;
  // No direction, or 0, means that nothing has broken yet, so only the limits to watch are given.
  if (!direction) {
    // A finite neckline takes precedence over the two bounds.
    const bounds = Number.isFinite(neckline)
      ? `Ligne du cou à ${price(neckline)}.`
      : `Borne basse ${price(lower)}. Borne haute ${price(upper)}.`;
    return `${name} en formation. ${bounds}`;
  }
  const side = direction > 0 ? 'haussière' : 'baissière';
  // The parts carry no full stop, because the final join adds them.
  const sentences = [name, `Cassure ${side} confirmée en clôture`, `Niveau franchi, ${price(level)}`];
  if (Number.isFinite(volumeRatio)) sentences.push(`Volume à ${ratioFormat(volumeRatio)} fois la moyenne`);
  if (pattern.formation === 'cup-handle') sentences.push(volumeVerdict(pattern));
  return `${sentences.join('. ')}.`;
}

/**
 * An unknown volume is told apart from one that failed to confirm.
 */
function volumeVerdict({ volumeConfirmed }: ChartPattern): string {
  if (volumeConfirmed === undefined) return 'Volume indisponible, confirmation de volume non vérifiée';
  return volumeConfirmed ? 'Expansion du volume confirmée' : 'Cassure de prix sans confirmation du volume';
}

/** The chart figures of a unit in one line. */
export function patternStatus(row: Pick<JournalRow, 'patterns' | 'patternHistoryReady'> | undefined): string {
  if (!row) return 'Figures chartistes · unité désactivée';
  // This check precedes the list, so a short history is not reported as an absence of figures.
  if (!row.patternHistoryReady) return 'Figures chartistes · historique insuffisant';
  const { patterns = [] } = row;
  if (!patterns.length) return 'Aucune figure chartiste détectée';
  const heading = patterns.length > 1 ? 'Figures chartistes détectées' : 'Figure chartiste détectée';
  return `${heading} · ${patterns.map(pattern => patternText(pattern)).join(' ')}`;
}
