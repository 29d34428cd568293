import { BookRefusal } from '../../broker/book';

/** The fields of a body or of an answer. */
export type Fields = Record<string, unknown>;

/** What a relay answers to one request. */
export interface RelayAnswer {
  status?: number;
  body: object;
}

/** One write as it arrived, whatever became of it. */
export interface RelayWrite {
  time: number;
  path: string;
  body: Fields;
  /** What the relay made of it, even when a fault then spoiled the answer; nothing when it never got so far. */
  reply?: Fields;
  /** 200, or the status of its refusal. */
  status?: number;
}

/** The relay says no, and nothing has happened. */
export class RelayRefusal extends Error {
  constructor(
    message: string,
    readonly status = 409,
  ) {
    super(message);
  }
}

/** Refuses unless something holds. */
export function demand(holds: unknown, message: string, status?: number): asserts holds {
  if (!holds) throw new RelayRefusal(message, status);
}

const bookTexts: Record<BookRefusal['reason'], string> = {
  account: 'Compte inconnu du relais.',
  contract: 'Contrat inconnu du relais.',
  order: 'Cet ordre n’est plus actif.',
  position: 'Aucune position sur ce contrat.',
  invalid: 'Prix ou quantité invalide.',
};

/**
 * Carries out writes. A browser repeats a request by itself when a kept connection ends without an answer, so a ticket
 * that was accepted gets its first answer again and does nothing more.
 */
export function createTicketGuard() {
  const accepted = new Map<string, Fields>();
  return (ticket: string | undefined, act: () => Fields): RelayAnswer => {
    try {
      const body = (ticket && accepted.get(ticket)) || act();
      if (ticket) accepted.set(ticket, body);
      return { body };
    } catch (error) {
      if (error instanceof RelayRefusal) return { status: error.status, body: { error: error.message } };
      if (error instanceof BookRefusal) return { status: 400, body: { error: bookTexts[error.reason] } };
      throw error;
    }
  };
}
