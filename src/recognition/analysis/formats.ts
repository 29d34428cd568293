import { decimal, missing, moment, replaySignedNumber, whole } from '../../shell/formats';

type Value = number | undefined;

const plain = (format: (value: Value) => string) => (value: Value) => format(value).replace(/\s/g, ' ');

/** Two decimals. */
export const fixed = plain(decimal({ minimumFractionDigits: 2, maximumFractionDigits: 2 }));

/** Two decimals, with a sign except for zero. */
export const signed = plain(replaySignedNumber);

/** No decimals. */
export const count = plain(whole);

/** Date and clock in New York. */
export const dateTime = moment({
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
});

/** A value with its unit; a missing one has none. */
export const withUnit = (value: Value, unit: string, format = fixed): string =>
  Number.isFinite(value) ? `${format(value)} ${unit}` : missing;

/** A value in points. */
export const points = (value: Value): string => withUnit(value, 'pts');

/** A share from 0 to 1, in per cent. */
export const share = (value: Value): string => withUnit(value! * 100, '%');
