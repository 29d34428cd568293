import type { Book } from '../../desk/broker/book';
import type { BookPosition } from '../../desk/broker/types';
import { createLocks, installBrowser } from '../browser';
import type { Stage } from '../types';
import { lists, weather } from './weather';
import { openWindow } from './window';
import { account, openWorld } from './world';

/** Opens the world at a New York moment, with the price held at 20,000. */
export function openVevozudu(at: string): Stage {
  const world = openWorld(at);
  const { time, world: desk, line, intents, arrivals, broker } = world;
  const locks = createLocks(time);
  const uninstall = installBrowser({
    fetch: line.fetch,
    WebSocket: line.WebSocket,
    navigator: { locks },
  });
  const isFailing = (path: string) =>
    desk.faults.answers.some(fault => fault.path === path && fault.times === undefined && !fault.delay);
  /** The position that the lists hold, and the one that they or the hub told of last. */
  let held: BookPosition | undefined;
  let listed: BookPosition | undefined;
  return {
    time,
    intents,
    arrivals,
    book: broker.book as Book,
    account: String(account),
    symbol: broker.mnq,
    closesBlindly: true,
    settle: () => broker.book.advance(),
    isUnreadable: () => lists.some(isFailing),
    isListed: id => broker.lists().orders.has(id),
    listed() {
      const { hubs, broker: book } = desk.faults;
      const isTold = !hubs.silent && !line.faults.hubsDown && !book.loseEvents;
      const before = held;
      held = [...broker.lists().positions.values()].find(
        position => position.account === String(account) && position.symbol === broker.mnq,
      );
      // Without a read there is only the hub, which tells each change once.
      if (!lists.some(isFailing) || (isTold && held !== before)) listed = held;
      // The one before it tells nothing of a position that has come while all were silent.
      const { id } = broker.position(account) ?? {};
      return listed && listed.id === id ? listed.quantity : 0;
    },
    openWindow: (owner, name) => openWindow(world, owner, name),
    closed(owner) {
      line.closed(owner);
      locks.release(owner);
    },
    weather: Object.fromEntries(
      Object.entries(weather).map(([name, change]) => [name, (words: string[]) => change(world, words)]),
    ),
    end() {
      uninstall();
      time.end();
    },
  };
}
