/** The price of a whole number of ticks, free of binary dust: 3 ticks of 0.1 are 0.3, and -0 is 0. */
export function tickPrice(ticks: number, tickSize: number): number {
  const price = ticks * tickSize;
  // Quarters and their like have no dust, and the ladder asks for a thousand of them at each redraw.
  return Number.isInteger(price * 256) ? price + 0 : Number(price.toPrecision(15));
}

/** The nearest price on the contract's grid, an exact half going up; without a tick size the price itself. */
export function roundToTick(price: number, tickSize: number): number {
  return tickSize > 0 ? tickPrice(Math.round(price / tickSize), tickSize) : price;
}

/** The price itself when it is on the contract's grid, else the next one up (1) or down (-1). */
export function tickTowards(price: number, direction: number, tickSize: number): number {
  const ticks = price / tickSize;
  return tickPrice(direction > 0 ? Math.ceil(ticks - 1e-9) : Math.floor(ticks + 1e-9), tickSize);
}

/** Dollars that one point is worth for one contract; nothing when the contract does not tell. */
export function dollarsPerPoint(
  contract: { tickSize?: number; tickValue?: number } | undefined,
): number | undefined {
  const { tickSize = 0, tickValue = 0 } = contract ?? {};
  const known = Number.isFinite(tickSize) && tickSize > 0 && Number.isFinite(tickValue) && tickValue > 0;
  return known ? tickValue / tickSize : undefined;
}
