import { marketNewsBias, type NewsBiasInputs } from '../evidence/gather';
import type { NewsTone } from '../types';

/** The tone of a direction. */
export const toneOfDirection = (direction = 0): NewsTone =>
  direction > 0 ? 'bull' : direction < 0 ? 'bear' : 'neutral';

/** Which way one release or one result weighs on the Nasdaq-100, taken alone. */
export function surpriseTone(alone: NewsBiasInputs, now: number): NewsTone {
  return toneOfDirection(marketNewsBias(alone, now).items[0]?.direction);
}
