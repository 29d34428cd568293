/** What is known of TWS and its relay: so late, in ms, may they be. */
export const ibkrLate = {
  /** The relay's answer to a request, and to a read that is due. */
  answer: 5000,
  read: 3500,
  /** The cancels of a position's orders: the close behind them has to come before the market closes. */
  cancels: 10_000,
  /** The effect of a close that a reached limit has sent. */
  close: 12_000,
  /** An order that TWS has yet to list. */
  listing: 60_000,
} as const;

/** What the trader is promised: so many ms, and no more, he or his exit waits. */
export const ibkrPromise = {
  /** For the read that tells whether an order is an exit. */
  exitRead: 1000,
  /** For the read ahead of a close, which may leave without one only when no order is open. */
  closeRead: { withoutOrders: 1500, withOrders: 3500 },
  /** For reads that fail behind the cancels of a close: a single lost one must not end it. */
  lostReads: 3000,
  /** For the word on a position that is still open; dangers are looked at each second. */
  word: 3900,
} as const;

/** After how many ms the accounts are read again, and a limit tries again. */
export const ibkrEvery = { trading: 800, watching: 1500, idle: 5000, liquidation: 3000 } as const;

/** How old in ms each reading of the IBKR relay may be. */
export const ibkrAge = {
  /** A snapshot on which a direct order is judged without a new read. */
  directSnapshot: 3500,
  /** A snapshot with which an account can trade. */
  snapshot: 10_000,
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
