import { decimal } from '../../shell/formats';

/** A price or a move of the NQ, whatever the tick of the shown contract. */
export const pointsText = decimal({ maximumFractionDigits: 2 });

/** A share of cases, in per cent. */
export const shareText = decimal({ style: 'percent', maximumFractionDigits: 1 });
