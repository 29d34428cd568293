import type { BiasReview } from '../types';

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
