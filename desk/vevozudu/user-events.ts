import type { BookEvent } from '../broker/types';
import { Random } from '../random';
import type { ServiceWorld } from '../world';
import { accountRow, executionRow, orderRow, positionRow } from './rows';

/** One event of the user hub, and who gets it. */
export interface UserEvent {
  /** The subscription that asks for it, with the account's id where it takes one. */
  subscription: string;
  target: string;
  row: object;
}

/** Follows the book for the user hub: each call gives the events whose time has come, as the faults delay them. */
export function followUserEvents({ broker, clock, faults }: ServiceWorld) {
  const random = new Random(7);
  let waiting: { due: number; event: UserEvent }[] = [];
  const lastDue = new Map<string, number>();

  function describe({ kind, record }: BookEvent): UserEvent {
    if (kind === 'account') {
      const row = accountRow(broker.account(+record.id), record.balance);
      return { subscription: 'SubscribeAccounts', target: 'GatewayUserAccount', row };
    }
    const [name, row] =
      kind === 'order'
        ? ['Order', orderRow(record)]
        : kind === 'position'
          ? ['Position', positionRow(record)]
          : ['Trade', executionRow(record)];
    return { subscription: `Subscribe${name}s ${record.account}`, target: `GatewayUser${name}`, row };
  }

  const stop = broker.book.listen(change => {
    const { eventDelay, eventSpread, shuffleEvents, repeatEvents, loseEvents } = faults.broker;
    if (loseEvents) return;
    const event = describe(change);
    for (let copies = repeatEvents ? 2 : 1; copies > 0; copies--) {
      let due = clock.now() + eventDelay + random.next() * eventSpread;
      if (!shuffleEvents) due = Math.max(due, lastDue.get(event.target) ?? 0);
      lastDue.set(event.target, due);
      waiting.push({ due, event });
    }
  });

  return {
    due(now: number): UserEvent[] {
      broker.book.advance();
      if (!waiting.length) return [];
      const come = waiting.filter(({ due }) => due <= now).sort((a, b) => a.due - b.due);
      waiting = waiting.filter(({ due }) => due > now);
      return come.map(({ event }) => event);
    },
    stop,
  };
}
