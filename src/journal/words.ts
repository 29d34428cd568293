import type { BiasStrength, VoteStrength } from './types';

/** Names of the strengths of a bias; in lower case after its side. */
export const biasStrengthLabels: Readonly<Record<BiasStrength, string>> = {
  weak: 'Faible',
  normal: 'Modéré',
  strong: 'Fort',
};

/** The word for a direction that goes with a trend. */
export function directionLabel(direction: number): string {
  return direction > 0 ? 'Haussière' : direction < 0 ? 'Baissière' : 'Range';
}

/** The word for the zone of an RSI. */
export function rsiZoneName(side: number | undefined): string {
  return side! > 0 ? 'surachat' : side! < 0 ? 'survente' : 'zone neutre';
}

/** The word for a direction that goes with a bias. */
export function realtimeTrend(direction: number | undefined): string {
  return direction! > 0 ? 'haussier' : direction! < 0 ? 'baissier' : 'mixte';
}

/** The word for the strength of a unit or of a horizon. */
export function realtimeStrength(strength: BiasStrength | VoteStrength): string {
  if (strength === 'faible' || strength === 'weak') return 'faible';
  return strength === 'forte' || strength === 'strong' ? 'fort' : 'modéré';
}
