/** How old in ms each reading of the IBKR relay may be. */
export const ibkrAge = {
  /** A snapshot on which a direct order is judged without a new read. */
  directSnapshot: 3500,
  /** A snapshot with which an account can trade. */
  snapshot: 10_000,
  /** A liquidation's close, before another may follow. */
  close: 12_000,
  /** A reference quote: the relay checks it again, and needs time for that. */
  reference: 14_000,
  /** A streamed P&L, and a price that decides a limit. */
  stream: 30_000,
  /** Between the futures cushion and the mark that it is projected from. */
  markGap: 45_000,
  preview: 115_000,
  accountValue: 210_000,
} as const;

/** Whether a time lies within an age of now, on either side. */
export const isWithin = (time: number | undefined, age: number, now: number): boolean =>
  Math.abs(now - (time ?? Number.NaN)) <= age;
