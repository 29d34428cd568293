/*
 * Describes how the latest bar of a unit stands to the bounds of its range, as a status with a
 * French text. A price inside the range can only yield a return after a wick. Outside it, the
 * checks run from weakest to strongest evidence: the close and contact with the bound, then
 * whether the bar has ended, then its volume. The first check that fails names the status, so
 * their order matters.
 */
import { number } from '../../shell/formats';
import { unusualRatio } from '../analysis/history-analysis';
import { reachOf } from '../measures';
import { isKnownBy } from '../readings/observed-bar';
import type { RangeBar, RangeBreakout, RangeLocation, VolumeReading } from './types';

interface BreakoutOptions {
  now: number;
  tickSize?: number;
  /** Name of the unit, which every text ends with. */
  unit?: string;
}

function returnText(pierced: { high: boolean; low: boolean }, { high, low }: RangeLocation): string {
  if (pierced.high && pierced.low) return 'après des mèches au-delà des deux bornes';
  return pierced.high
    ? `après une mèche au-dessus de ${number(high)}`
    : `après une mèche au-dessous de ${number(low)}`;
}

/** What the current bar of a unit does at the bounds of its range. */
export function rangeBreakout(
  position: RangeLocation,
  candle: RangeBar | undefined,
  { volumeRatio, volumePartial }: VolumeReading,
  { now, tickSize, unit }: BreakoutOptions,
): RangeBreakout | undefined {
  if (!candle || candle.partial) return undefined;
  const { bar, end, forming } = candle;
  const { o, h, l, c } = bar;
  // A NaN in any of the four prices fails one of these comparisons, so such a bar gives no
  // reading.
  const isSound = Number.isFinite(o) && h >= Math.max(o, c) && l <= Math.min(o, c);
  if (bar.synthetic || bar.empty || !isSound || !isKnownBy(bar, Math.min(now, end))) return undefined;

  const { zone, high, low, price } = position;
  // With a tick size, a crossing takes about one whole tick; without one, any excess counts.
  const hasCrossed = (distance: number) => (tickSize! > 0 ? distance >= reachOf(tickSize!) : distance > 0);
  const named = (text: string) => (unit ? `${text} · ${unit}` : text);
  if (zone !== 'above' && zone !== 'below') {
    const pierced = { high: hasCrossed(h - high), low: hasCrossed(low - l) };
    if (!pierced.high && !pierced.low) return undefined;
    // Wicks beyond both bounds cancel out to direction 0.
    return {
      direction: Number(pierced.high) - Number(pierced.low),
      status: 'reentered',
      text: named(`Réintégration du range ${returnText(pierced, position)}`),
    };
  }

  const direction = zone === 'above' ? 1 : -1;
  const boundary = direction > 0 ? high : low;
  if (!hasCrossed((price - boundary) * direction)) return undefined;
  const level = number(boundary);
  const breakout = (status: RangeBreakout['status'], text: string): RangeBreakout => ({
    direction,
    boundary,
    status,
    text: named(text),
  });
  // The bar must have touched the bound itself. One that opened beyond 100 with a low of 100.25
  // shows no crossing and stays unconfirmed.
  const hasTraded = direction > 0 ? l <= boundary : h >= boundary;
  if (!hasCrossed((c - boundary) * direction) || !hasTraded)
    return breakout('unconfirmed', `Prix hors du range · seuil ${level} à confirmer`);
  // This comes before the volume checks because the close can still change.
  if (forming) {
    const tested = direction > 0 ? 'de la résistance' : 'du support';
    return breakout('forming', `Test ${tested} à ${level} · clôture à confirmer`);
  }
  if (volumeRatio === undefined || volumePartial) {
    const state = volumePartial ? 'partiel' : 'indisponible';
    return breakout('missing-volume', `Clôture hors du range · seuil ${level} · volume ${state}`);
  }
  if (volumeRatio < unusualRatio)
    return breakout('weak-volume', `Clôture hors du range · seuil ${level} · volume sous 2×`);
  const side = direction > 0 ? 'haussière' : 'baissière';
  // Only a confirmed breakout carries its bar and the time of confirmation, which is the end of
  // that bar.
  return {
    ...breakout('confirmed', `Cassure ${side} à ${level} · confirmée en clôture avec le volume`),
    bar,
    confirmedAt: end,
  };
}
