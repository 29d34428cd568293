import type { Book } from '../../desk/broker/book';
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
  /** What the lists last told. */
  let listed = 0;
  return {
    ...{ time, intents, arrivals, book: broker.book as Book, account: String(account), symbol: broker.mnq },
    closesBlindly: true,
    settle: () => broker.book.advance(),
    isUnreadable: () => lists.some(isFailing),
    isListed: id => broker.lists().orders.has(id),
    listed() {
      const { hubs, broker: book } = desk.faults;
      const isTold = !hubs.silent && !line.faults.hubsDown && !book.loseEvents;
      const held = [...broker.lists().positions.values()];
      // Neither a read nor the hub tells any news.
      if (isTold || !lists.some(isFailing))
        listed = held.find(position => position.account === String(account))?.quantity ?? 0;
      return listed;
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
