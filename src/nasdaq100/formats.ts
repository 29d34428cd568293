import { decimal, missing, moment } from '../shell/formats';

type Value = number | null | undefined;

const exact = { minimumFractionDigits: 2, maximumFractionDigits: 2 };

/** A number with two decimals. */
export const amount = decimal(exact);

/** A number with two decimals and a sign, except for zero. */
export const signedAmount = decimal({ ...exact, signDisplay: 'exceptZero' });

/** A number followed by its unit, such as a share of the index in per cent. */
export function withUnit(value: Value, format: (value: Value) => string, unit = ' %'): string {
  return Number.isFinite(value) ? format(value) + unit : missing;
}

/** Numeric date and clock in New York, to the minute. */
export const shortTime = moment({ dateStyle: 'short', timeStyle: 'short', hourCycle: 'h23' });

/** Numeric date and clock in New York, to the second. */
export const fullTime = moment({ dateStyle: 'short', timeStyle: 'medium', hourCycle: 'h23' });
