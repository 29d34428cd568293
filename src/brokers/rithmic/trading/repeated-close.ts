import { newTicket } from '../relay';
import { rithmicExpiry } from '../rows';
import { closes } from './bare-position';
import type { Mutate } from './mutate';
import { holding, type RithmicState } from './state';

/** For how many ms a relay may still be at a close that it hasn't answered. */
const workLimit = 60_000;

/**
 * Repeats a close that got no answer under the ticket of the first. A relay that reads the position and then trades
 * against it may still be at it: to a known ticket it gives its first answer, and closes nothing twice.
 */
export function repeatingCloses(mutate: Mutate, state: RithmicState): Mutate {
  /** By the position that was to be closed: another one, also of the same size, gets a close of its own. */
  const unanswered = new Map<string, { ticket: string; until: number }>();
  return async (key, action, body) => {
    const { position } = holding(state.read(key), rithmicExpiry(body.symbol));
    if (!position || !closes.includes(action)) return mutate(key, action, body);
    const { conId, quantity, openedAt } = position;
    const name = [key, action, conId, quantity, openedAt].join();
    const last = unanswered.get(name);
    unanswered.delete(name);
    const before = last && Date.now() < last.until ? last.ticket : undefined;
    const ticket = before ?? newTicket();
    const result = await mutate(key, action, { ...body, ticket });
    // A relay that is silent twice may hang on this very ticket.
    if (result.unanswered && !before) unanswered.set(name, { ticket, until: Date.now() + workLimit });
    return result;
  };
}
