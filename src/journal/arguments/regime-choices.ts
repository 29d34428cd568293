/*
 * Words a break of regime in price and volume as a single chart argument, or gives an empty list
 * when there is none. The event may be passed in; otherwise the row's own is used, and the event's
 * label goes before the row's.
 */
import { number } from '../../shell/formats';
import { chartChoice, visualCue } from '../analysis/visual-cues';
import type { RegimeShift } from '../readings/regime';
import type { ChartChoice, CueLine, JournalRow } from '../types';
import { directionLabel } from '../words';
import { formatRatio } from './texts';

const phases: Readonly<Record<RegimeShift['phase'], string>> = {
  forming: 'en formation, clôture à confirmer',
  testing: 'en retest, seuil à maintenir',
  invalidated: 'invalidée, retour dans le range',
  confirmed: 'confirmée',
};

function thresholdColor({ active, direction }: RegimeShift): string {
  // An inactive break is drawn in a neutral colour whatever its direction, in step with the
  // direction 0 that its choice gets.
  if (!active) return '#e7c477';
  return direction > 0 ? '#91e2b6' : '#ff9eab';
}

/** The break of regime of a unit as an argument; only an active one speaks for a side. */
export function regimeChoices(
  row: JournalRow | undefined,
  event: RegimeShift | undefined = row?.regimeShift,
): readonly ChartChoice[] {
  if (!event) return [];
  const { direction, phase, active, bar, level, high, low, rangeRatio, volumeRatio } = event;
  // The speech is derived from this text by replacing its separators with full stops and "×" with
  // "fois", so a change of separator here must be made there too.
  const text = [
    `Rupture prix-volume ${directionLabel(direction).toLowerCase()} ${phases[phase]}`,
    event.label ?? row?.label,
    `seuil ${number(level)}`,
    `amplitude ${formatRatio(rangeRatio)}`,
    `volume ${formatRatio(volumeRatio)}`,
  ].join(' · ');
  const boundColor = '#8fa6c2';
  const lines: CueLine[] = [
    { price: level, label: 'Seuil du nouveau régime', color: thresholdColor(event) },
    { price: high, label: 'Ancienne borne haute', color: boundColor },
    { price: low, label: 'Ancienne borne basse', color: boundColor },
  ];
  const visual = visualCue(row, text, { candle: bar, lines });
  return [
    {
      ...chartChoice('regime-shift', text, visual, active ? direction : 0),
      speech: text.replaceAll(' · ', '. ').replaceAll('×', ' fois'),
    },
  ];
}
