import { unansweredText } from '../../trading/dangers/unanswered';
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

/** What the trader must know of an order that has left and has no answer. */
export function unansweredOrder({ about, side, quantity, protects }: SentOrder): string {
  const order = [protects, side && `${sideWord({ side })} ${quantity}`].filter(Boolean).join(' ');
  return unansweredText(about, order);
}
