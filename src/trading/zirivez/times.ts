/*
 * The times on which the trading at VevozudU rests, in ms. The first ones are what is known of VevozudU, the others are
 * what the trader is promised whatever VevozudU does.
 */

/**
 * Its lists may go on showing for so long how things were, while its hub, its answers and its executions have told the
 * change.
 */
export const listLag = 15_000;
/** After so long they have caught up for certain: what they don't show by then is over, and no line tells of it any more. */
export const surelyListed = 30_000;
/** A new balance and the executions behind it may come so far apart. */
export const balanceLag = 1000;
/** An accepted Market order may take so long to fill. */
export const fillTime = 3000;
/** The same for a close, after which the next may leave. */
export const closeFillTime = 4500;
/** A close without an answer has come to nothing, or shows, so long after it was sent. */
export const closeEffect = 4000;
/** The account is read every 3 s. When no read has begun for so long, nobody knows what it holds by now. */
export const readTime = 5000;

/**
 * The limits believe the executions more than a list for so long: what is closed has its result among them, and counts
 * once. Longer they don't sleep.
 */
export const limitSleep = 8000;
/** Within so long an exit leaves, on what was last known if need be. */
export const exitTime = 4200;
/** After so long the trader hears of one that hasn't. */
export const lateTime = 4700;
/** The same for the exit of a level that was touched. */
export const touchTime = 1000;
/** For so long an operation may keep an account from all others: in any window an exit may be waiting for it. */
export const holdLimit = 4000;
/** An entry waits for the other windows for so long, then it doesn't leave: the trader has seen another price since. */
export const entryPatience = 5000;
/** So long after it was asked for, an order no longer leaves: its page has slept, and doesn't know what it would meet. */
export const longestDelay = 15_000;
/** An automatic exit is tried again after so long. */
export const exitRetryDelay = 3000;
/** Within so long a filled position has the local levels that were asked for, or the trader hears that it lacks them. */
export const armingTime = 4000;
