import { decimal, moment } from '../shell/formats';

const twoDecimals = { minimumFractionDigits: 2, maximumFractionDigits: 2 };

/** A number with exactly two decimals. */
export const amount = decimal(twoDecimals);

/** Like `amount`, with a sign except for zero. */
export const signed = decimal({ ...twoDecimals, signDisplay: 'exceptZero' });

/** Short date and time in New York, without the name of the zone. */
export const shortMoment = moment({ dateStyle: 'short', timeStyle: 'short' });

/** Short date and time, marked as New York's. */
export const newYork = (time: number | undefined): string => `${shortMoment(time)} NY`;

/** What `data-direction` says of a signed value. */
export const toneOf = (value: number) => (value > 0 ? 'bull' : value < 0 ? 'bear' : 'neutral');
