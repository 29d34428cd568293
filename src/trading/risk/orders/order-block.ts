import type { BiasReview } from '../types';
import type { OrderVerdict } from './check-order';

/** The trader declined an order of which the bias filter warned. */
export const biasCancellation = 'Ordre annulé à la confirmation du biais.';

/** What the trader confirmed is no longer what would be sent. */
export const biasChanged =
  'Le biais ou le contexte de l’ordre a changé. Vérifie les données puis relance l’ordre.';

/** An order that a rule of the account refuses; with a review, it was the bias filter. */
export class RiskOrderBlock extends Error {
  readonly biasReview?: BiasReview;

  constructor(message: string, biasReview?: BiasReview) {
    super(message);
    this.biasReview = biasReview;
  }
}

/** A bias warning that the trader has yet to read. */
export class ReviewNeeded extends Error {
  readonly warning: NonNullable<OrderVerdict['warning']>;

  constructor(warning: ReviewNeeded['warning']) {
    super(warning.message);
    this.warning = warning;
  }
}
