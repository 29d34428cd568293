/** A future with one digit for its year: the chart's NQZ25 and a relay's NQZ5 are one contract. */
const shortName = (name: string): string => name.toUpperCase().replace(/\d(\d)$/, '$1');

/** Whether a position or an order is in the contract of this name. */
export const isInContract = (name: string, { symbol }: { symbol: string }): boolean =>
  shortName(name) === shortName(symbol);
