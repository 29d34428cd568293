import type { Bar } from '../../market-time/types';
import { number } from '../../shell/formats';
import { journalPercent } from '../formats';

/** How wide a bar is, in points and in per cent of its open; empty for a bar that can't tell. */
export function barVolatilityLabel(bar: Pick<Bar, 'o' | 'h' | 'l'> | undefined, spoken = false): string {
  if (!bar?.o || !Number.isFinite(bar.o) || !(bar.h >= bar.l) || !Number.isFinite(bar.h - bar.l)) return '';
  const range = bar.h - bar.l;
  const share = journalPercent(range / Math.abs(bar.o));
  if (!spoken) return `Volatilité H–L · ${number(range)} pts · ${share}`;
  return `Volatilité du haut au bas, ${number(range)} points, soit ${share.replace(/\s*%/, ' pour cent')}.`;
}
