/** What is known of Rithmic and its relays: so late, in ms, may they be. */
export const rithmicLate = {
  /** A read. One that hung on would keep a connection from the closes, and hide a relay that is back. */
  read: 10_000,
  /** An order that hasn't been answered, in a read: what has arrived can't follow a close. */
  order: 2000,
  /** The effect of an answered close: without one by then it has come to nothing. */
  close: 10_000,
  /** The effect of a close that hasn't been answered; its first repetition asks for that answer. */
  unansweredClose: 60_000,
  /** The effect of a close that a reached limit has sent. */
  limitClose: 12_000,
  /** An order in the history. */
  history: 30_000,
  /** The history's date of an order may be so far from its answer, and from the one in the list of open orders. */
  answerDate: 600_000,
  listDate: 60_000,
  /** This computer's clock is seldom further from Rithmic's. */
  clock: 5000,
} as const;

/** What the trader is promised: so many ms, and no more, his exits wait. */
export const rithmicPromise = {
  /** For the read that tells whether an order is an exit. */
  exitRead: 1000,
  /** For the read ahead of a liquidation, which then rests on the last one. */
  limitRead: 2000,
  /** An order of a group for a newer read than that of its checks: the other accounts' have left. */
  newerRead: 300,
  /** Behind the read of another operation, in all windows. */
  heldRead: 3500,
  /** Behind a request without an answer: they leave within five seconds. */
  answer: 3500,
  /** Behind a cancel or a move, whose late effect can't open a position. */
  change: 5000,
  /** Behind an answered action, for the read that shows its effect. */
  effect: 1500,
  /** For the session's storage. */
  storage: 300,
  /** For what the history says of an order; this is a word that waits. */
  history: 2000,
} as const;

/** After how many ms something is done again. */
export const rithmicEvery = {
  read: 1800,
  liquidation: 5000,
  /** While the account can't be read, the history is asked for an order. */
  unreadHistory: 4000,
  answerLook: 250,
  endLook: 300,
} as const;

/** How old in ms a snapshot may be for its account to trade, and for how long it is remembered. */
export const rithmicAge = { ready: 8000, memory: 90_000 } as const;
