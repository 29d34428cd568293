import { audioNumber } from '../../../journal/formats';

/** The order and the position of a side. */
export const sideLabel = (side: number): string => (side > 0 ? 'BUY / Long' : 'SELL / Short');

/** A rate from 0 to 1 in per cent. */
export const percent = (rate = Number.NaN): string => `${audioNumber(100 * rate)} %`;
