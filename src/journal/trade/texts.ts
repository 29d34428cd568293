import { decimal, moment } from '../../shell/formats';

/** The name of a side: "LONG" or "SHORT". */
export const sideName = (side: number): string => (side > 0 ? 'LONG' : 'SHORT');

/** Prices and points in the reasons of an entry. */
export const entryPrice = decimal({ maximumFractionDigits: 6 });

/** The time of a forecast, in New York. */
export const forecastTime = moment({
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
});
