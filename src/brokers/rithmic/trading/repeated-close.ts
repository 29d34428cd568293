import { newTicket } from '../relay';
import { rithmicExpiry } from '../rows';
import { closes } from './bare-position';
import type { Mutate } from './mutate';
import { holding, type RithmicState } from './state';

/**
 * Repeats a close that got no answer under the ticket of the first. A relay that reads the position and then trades
 * against it may still be at it: to a known ticket it gives its first answer, and closes nothing twice.
 */
export function repeatingCloses(mutate: Mutate, state: RithmicState): Mutate {
  /** By the position that was to be closed: another one, also of the same size, gets a close of its own. */
  const unanswered = new Map<string, string>();
  return async (key, action, body) => {
    const { position } = holding(state.read(key), rithmicExpiry(body.symbol));
    if (!position || !closes.includes(action)) return mutate(key, action, body);
    const { conId, quantity, openedAt } = position;
    const name = [key, action, conId, quantity, openedAt].join();
    const before = unanswered.get(name);
    unanswered.delete(name);
    const ticket = before ?? newTicket();
    const result = await mutate(key, action, { ...body, ticket });
    // A relay that is silent twice may hang on this very ticket.
    if (result.unanswered && !before) unanswered.set(name, ticket);
    return result;
  };
}
