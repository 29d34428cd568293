import type { ExtremesReading } from '../readings/extremes';
import type { VoteStrength } from '../types';

/** The tone in which the reading of a unit is written: "neutral", or its side and strength as in "bull-strong". */
export function textTone(direction: number | undefined, strength?: VoteStrength): string {
  if (!direction) return 'neutral';
  const force = strength === 'forte' ? 'strong' : strength === 'faible' ? 'weak' : 'normal';
  return `${direction > 0 ? 'bull' : 'bear'}-${force}`;
}

/** The tone of an RSI and a price beyond their bounds: strong where both agree, neutral where they disagree. */
export function extremesTone(extremes: Pick<ExtremesReading, 'rsiSide' | 'bandSide'> | undefined): string {
  const { rsiSide, bandSide } = extremes ?? {};
  if (!rsiSide || !bandSide) return textTone(rsiSide || bandSide);
  return rsiSide === bandSide ? textTone(rsiSide, 'forte') : 'neutral';
}
