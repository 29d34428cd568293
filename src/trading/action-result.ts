/**
 * What became of an order operation: the broker took it, it was refused (here or there) and nothing stands, it left
 * and nobody knows, or it never left because the trader or a change of scope withdrew it.
 */
export type Outcome = 'accepted' | 'refused' | 'unknown' | 'unsent';

/** The answer of every order operation at every broker. None answers nothing: that is how an order gets lost. */
export interface ActionResult {
  outcome: Outcome;
  /** The French sentence for the trader; never empty. */
  text: string;
  orderId?: number | string;
  /** Automations and groups must not go on sending. */
  disarm?: boolean;
  /** The trader has already read the reason in a review. */
  reviewed?: boolean;
  /** Words on how long the operation took. */
  timing?: string;
  /** The connection or a quote failed: no rule refused the order. */
  technical?: boolean;
  /** Something was transmitted before it went wrong. */
  completed?: boolean;
  /** The broker was seen to hold the change; absent where it can't tell. */
  confirmed?: boolean;
}

const resultOf =
  (outcome: Outcome, always?: Partial<ActionResult>) =>
  (text: string, more?: Partial<ActionResult>): ActionResult => ({ ...more, ...always, outcome, text });

/** The broker holds the order, or has done what was asked. */
export const accepted = resultOf('accepted');

/** A rule or the broker said no, and nothing stands. */
export const refused = resultOf('refused');

/** The request has left and may stand. Nothing sends again by itself after this. */
export const unknown = resultOf('unknown', { disarm: true });

/** Nothing has left. */
export const unsent = resultOf('unsent');
