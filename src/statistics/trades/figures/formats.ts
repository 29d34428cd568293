import { decimal, missing, moment } from '../../../shell/formats';
import type { TradeUnit } from '../types';

/** A number with at most two decimals. */
export const figure = decimal({ maximumFractionDigits: 2 });

/** US dollars with the currency code; what rounds to zero has no sign. */
export const usd = decimal({
  style: 'currency',
  currency: 'USD',
  currencyDisplay: 'code',
  signDisplay: 'negative',
});

/** A share of 1 in per cent. */
export const percent = decimal({ style: 'percent', maximumFractionDigits: 1 });

/** A share of 1 in per cent, with exactly two decimals. */
export const geometricPercent = decimal({
  style: 'percent',
  minimumFractionDigits: 2,
  maximumFractionDigits: 2,
});

/** Date, hours and minutes in New York. */
export const dateAndClock = moment({ dateStyle: 'short', timeStyle: 'short' });

/** A result in its unit. */
export function amount(value: number | undefined, unit: TradeUnit): string {
  if (!Number.isFinite(value)) return missing;
  return unit === 'usd' ? usd(value) : `${figure(value)} pts × ct`;
}

/** An excursion in points, and in dollars where they are known. */
export function excursion(points: number | undefined, cash: number | undefined): string {
  if (!Number.isFinite(points)) return missing;
  return `${figure(points)} pts${Number.isFinite(cash) ? ` · ${usd(cash)}` : ''}`;
}

function clockParts(ms: number): number[] {
  const seconds = Math.max(0, Math.floor(ms / 1000));
  return [Math.floor(seconds / 3600), Math.floor((seconds % 3600) / 60), seconds % 60];
}

/** A held time in words: 0 h 2 min 5 s. */
export function elapsed(ms: number | undefined): string {
  if (!Number.isFinite(ms)) return missing;
  const [hours, minutes, seconds] = clockParts(ms!);
  return `${hours} h ${minutes} min ${seconds} s`;
}

/** A held time as HH:MM:SS; the hours go past 24. */
export function heldClock(ms: number): string {
  if (!Number.isFinite(ms)) return missing;
  return clockParts(ms)
    .map(part => String(part).padStart(2, '0'))
    .join(':');
}
