import { decimal } from '../../../shell/formats';

const exact = { minimumFractionDigits: 2, maximumFractionDigits: 2 };
const signed = { signDisplay: 'exceptZero' } as const;

/** A price or a distance with exactly two decimals. */
export const fixedNumber = decimal(exact);
/** The same with a sign, except for zero. */
export const fixedChange = decimal({ ...exact, ...signed });
/** A price with at most two decimals. */
export const shortNumber = decimal({ maximumFractionDigits: 2 });
/** Points with at most two decimals and a sign, except for zero. */
export const shortChange = decimal({ maximumFractionDigits: 2, ...signed });
/** Per cents with at most three decimals and a sign, except for zero. */
export const shortPercent = decimal({ maximumFractionDigits: 3, ...signed });
