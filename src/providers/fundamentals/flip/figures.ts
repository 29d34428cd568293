import { decimal, moment } from '../../../shell/formats';

const twoDecimals = { minimumFractionDigits: 2, maximumFractionDigits: 2 };

/** A figure of the score: 5,00. */
export const plain = decimal(twoDecimals);

/** Points of the score, with a sign except for zero. */
export const signed = decimal({ ...twoDecimals, signDisplay: 'exceptZero' });

/** A fraction in per cent: 7,25 %. */
export const percent = (fraction: number): string => `${plain(fraction * 100)} %`;

/** Short date and minute in New York. */
export const dated = moment({ dateStyle: 'short', timeStyle: 'short' });
