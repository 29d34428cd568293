/*
 * Decides whether a side may be entered at a price, from readings made elsewhere. Each guard
 * returns a block with its code and French reason, or undefined when it has nothing against the
 * entry. They are asked in a fixed order and the first block wins: background units, stretched
 * price, opposing reversal, middle of the range, daily level. A permission may carry a reason too,
 * when a confirmed break opens the middle of a range. The time is passed in, and a reading that is
 * missing doesn't block.
 */
import { counted } from '../../../shell/french';
import { audioNumber } from '../../formats';
import type { EntryConfluence, EntryRange } from '../../outlook/types';
import type { DailyFibonacciReaction } from '../../readings/daily-fibonacci';
import type { FastAverageExtension } from '../../readings/fast-average-extension';
import { sideName } from '../texts';
import type { EntryBlock, EntryGuardResult, EntryReadings, TradeSide } from '../types';

/**
 * With fewer closes than this the threshold is not used, and the extension blocks nothing.
 */
const leastSamples = 100;

const isSide = (side: number): side is TradeSide => side === 1 || side === -1;

/** Blocks an entry that the background units don't bear out. */
export function journalConfluenceEntryBlock(
  confluence: EntryConfluence | undefined,
  side: number,
): EntryBlock | undefined {
  if (!confluence) return undefined;
  const { label: unit, direction, aligned, total, required } = confluence;
  const block = (label: string, reason: string): EntryBlock => ({
    allowed: false,
    code: 'timeframe-confluence',
    label,
    reason,
  });
  // Comes before any look at the side, so a neutral or unknown bias blocks even a question asked
  // with side 0. Zero reads as neutral, any other value as unavailable.
  if (direction !== 1 && direction !== -1) {
    const state = direction === 0 ? 'neutre' : 'indisponible';
    return block(
      `Biais ${unit} ${state}`,
      `Le biais ${unit} est ${state}. Attendre une direction sur cette unité.`,
    );
  }
  const bias = sideName(direction);
  // Too little support blocks both sides, the one that the bias favours included.
  if (aligned < required)
    return block(
      `Confluence ${bias} ${aligned}/${total}`,
      `Biais ${unit} ${bias}. Appui de ${counted(aligned, 'unité')} de fond sur ${total}, minimum ${required}. Attendre.`,
    );
  // A side of 0 names no trade yet and can't oppose the bias.
  if (isSide(side) && side !== direction)
    return block(
      `Confluence ${bias}`,
      `La confluence ${unit} appuie le sens ${bias}. Attendre un signal dans ce sens.`,
    );
  return undefined;
}

/** Blocks an entry far beyond the fast averages, where few closes have ever been. */
function extensionBlock(
  extension: FastAverageExtension | undefined,
  side: number,
  price: number,
): EntryBlock | undefined {
  // The reading bars entries in the direction of the stretch; a trade the other way passes.
  if (!extension || extension.side !== side) return undefined;
  const { rsi, band, edge, atr, threshold, mean, samples, source, unit } = extension;
  const isExtreme = side > 0 ? rsi > 70 : rsi < 30;
  // Written as a negated comparison so that a NaN lets the entry pass instead of blocking it.
  if (!isExtreme || !((price - band) * side > 0)) return undefined;
  // A positive ATR is also what the division below needs.
  if (!(atr > 0 && threshold >= 0 && threshold < Infinity && samples >= leastSamples)) return undefined;
  // Counts positive away from the averages on both sides: with an edge of 200 and an ATR of 10, a
  // long at 219 and a short at 181 are both 1.9 away.
  const distance = ((price - edge) * side) / atr;
  if (!(distance > threshold)) return undefined;

  const isLong = side > 0;
  const excess = isLong
    ? 'au-dessus de 70 et prix au-dessus de la bande haute'
    : 'sous 30 et prix sous la bande basse';
  // A mean that isn't finite leaves false in the list, which the filter removes before joining.
  const parts = [
    `${sideName(side)} en attente`,
    unit,
    `RSI ${audioNumber(rsi)} ${excess} de Bollinger. Écart aux EMA/SMA 9/10 de ${audioNumber(distance)} ATR`,
    Number.isFinite(mean) && `moyenne historique ${audioNumber(mean)} ATR`,
    `P95 ${audioNumber(threshold)} ATR (${audioNumber(samples)} bougies, ${source ?? 'historique chargé'}).`,
  ];
  return {
    allowed: false,
    code: 'fast-average-extension',
    label: isLong ? 'LONG · surachat étendu' : 'SHORT · survente étendue',
    reason: parts.filter(Boolean).join(' · '),
  };
}

/** Blocks an entry against the day's 61.8 % level while the market tests or defends it. */
export function journalDailyFibonacciEntryBlock(
  reaction: DailyFibonacciReaction | undefined,
  side: number,
  price: number,
  now: number,
): EntryBlock | undefined {
  // The side of the reaction is the one that it bars, not the one that it favours.
  if (!reaction || reaction.side !== side) return undefined;
  const { status, level, low, high, asOf, expiresAt, label, reason } = reaction;
  if (status !== 'testing' && status !== 'held') return undefined;
  // The bounds of the zone belong to it, and both the level and the price must lie within.
  const isThere = level > 0 && level >= low && level <= high && price >= low && price <= high;
  // Valid from asOf on, but no longer at the very moment of expiry.
  if (!isThere || !(asOf <= now && now < expiresAt)) return undefined;
  return { allowed: false, code: 'daily-fibonacci-reaction', label, reason, side };
}

function middleOfRange(
  range: EntryRange | undefined,
  side: number,
  price: number,
  now: number,
): EntryGuardResult {
  // A range without height blocks nothing, which also keeps the division below from dividing by
  // zero.
  if (!range || !(range.high > range.low)) return { allowed: true };
  const { low, high, unit, confirmations } = range;
  const position = (price - low) / (high - low);
  // Both thirds are excluded: in a range from 100 to 190 the prices 130 and 160 pass, and all
  // between them need an exception.
  if (!(position > 1 / 3 && position < 2 / 3)) return { allowed: true };
  // An exception must be for the same side, be in force now and have its level behind the price.
  // For side 0 none can apply.
  const exception = confirmations.find(
    ({ side: confirmed, level, confirmedAt, expiresAt }) =>
      isSide(side) &&
      confirmed === side &&
      confirmedAt <= now &&
      now < expiresAt &&
      (price - level) * side > 0,
  );
  if (exception) return { allowed: true, reason: exception.reason };
  const label = unit ? `Milieu du range · ${unit}` : undefined;
  return {
    allowed: false,
    code: 'middle-range',
    label,
    reason: `${label ?? 'Milieu du range'}. Attendre un test de borne ou une cassure ou un retest confirmé avec un volume d’au moins deux fois sa moyenne.`,
  };
}

/** Whether a side may be entered at a price. Without a price only the background units are asked. */
export function journalEntryGuard(
  { confluence, extension, reversal, dailyFibonacci, range }: EntryReadings,
  side: number,
  price: number | undefined,
  now: number,
): EntryGuardResult {
  const opposed = journalConfluenceEntryBlock(confluence, side);
  if (opposed) return opposed;
  if (price === undefined || !Number.isFinite(price)) return { allowed: true };
  const extended = extensionBlock(extension, side, price);
  if (extended) return extended;
  // The reversal bars its side until the price reaches the invalidation. For a short with an
  // invalidation at 150, a price of 150.25 blocks and 150 passes.
  if (reversal?.side === side && (price - reversal.invalidation) * side < 0) return reversal;
  const inRange = middleOfRange(range, side, price, now);
  if (!inRange.allowed) return inRange;
  // Asked last, so a confirmed break doesn't lift the daily level. If that level is silent, the
  // range's result is returned with the reason of its exception.
  return journalDailyFibonacciEntryBlock(dailyFibonacci, side, price, now) ?? inRange;
}
