/** How old in ms each reading may be and still decide an order or a limit. */
export const maxAge = {
  /** What was read from a VevozudU page. */
  pageReading: 4000,
  bestQuote: 5000,
  inventory: 15_000,
  price: 30_000,
  /** The balance and the day's result. */
  account: 30_000,
  bias: 90_000,
} as const;
