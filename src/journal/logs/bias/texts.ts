import { tradesPerTickBar } from '../../../market-time/candles/bars';
import { signed } from '../../formats';
import type { FormingCandle } from '../types';

const strengthNames: Partial<Record<string, string>> = { normale: 'modéré', forte: 'fort' };

/** A bias in French; a neutral one has no strength. */
export function biasCaption(direction: number, strength?: string): string {
  if (!direction) return 'Neutre / range';
  const side = direction > 0 ? 'Haussier' : 'Baissier';
  return strength ? `${side} ${strengthNames[strength] ?? strength}` : side;
}

/** What the candle that forms does, in French; empty without one. */
export function formingText(forming: FormingCandle | undefined): string {
  if (!forming) return '';
  const { move, count } = forming;
  const trades = count === undefined ? '' : ` · ${count}/${tradesPerTickBar} ticks`;
  return `Bougie en cours · ${signed(move)} pts${trades}`;
}
