import { decimal } from '../../shell/formats';

/** A price in the text of a refusal. */
export const rulePrice = decimal({ minimumFractionDigits: 2, maximumFractionDigits: 5 });
