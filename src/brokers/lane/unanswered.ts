import { sideWord } from '../venue/order-rules';
import type { VenueOrder } from '../venue/types';

/** An order as its request names it. */
export interface SentOrder {
  /** The account and the contract in words. */
  about: string;
  /** Absent where the request doesn't say it. */
  side?: VenueOrder['side'];
  quantity?: number;
  protects?: 'TP' | 'SL';
}

/** For how long in ms a request that ended without an answer may still take effect at the broker. */
export const afterEffect = 30_000;

/** What the trader must know of an order that has left and has no answer. */
export function unansweredText({ about, side, quantity, protects }: SentOrder): string {
  const order = [protects, side && `${sideWord({ side })} ${quantity}`].filter(Boolean).join(' ');
  return `${about}${order && ` · ${order}`} · Sans réponse : cet ordre peut s’exécuter même après une fermeture. Vérifie les ordres et la position.`;
}
