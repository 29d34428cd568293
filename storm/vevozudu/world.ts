import type { Book } from '../../desk/broker/book';
import { SteeredTape } from '../../desk/broker/steered-tape';
import { newYorkTime } from '../../desk/clock';
import { createWorld } from '../../desk/world';
import { orderTypes } from '../../src/trading/zirivez/orders/wire';
import { sharedArea } from '../browser';
import { type Owner, playTime } from '../played-time';
import { createTabs } from '../restart';
import type { Arrival, Intent } from '../types';
import { connectVevozudu } from './network';

/** The account on which every window starts, and the one that may be linked to it. */
export const [account, linkedAccount] = [4101, 4102];

const typeNames = Object.fromEntries(Object.entries(orderTypes).map(([name, type]) => [type, name]));

/** An order as a click and its request both name it. */
export const orderName = (side: unknown, quantity: unknown, type: unknown): string =>
  `${side} ${quantity} ${String(type)[0].toUpperCase()}`;

const tape = new SteeredTape();

/** The simulated VevozudU and the browser of the trader. */
export function openWorld(at: string) {
  const time = playTime(newYorkTime(at));
  tape.straighten();
  const world = createWorld({ at, tokenMinutes: 6000, tape, news: false });
  world.broker.hold(20_000);
  const intents: Intent[] = [];
  const arrivals: Arrival[] = [];
  /** The requests of a group don't name their intent. Those of an idea have none, and may look the same. */
  function groupedIntent(owner: Owner, { accountId, side, size, type, automatic }: Record<string, unknown>) {
    if (automatic) return undefined;
    const order = orderName(side === 0 ? 'BUY' : 'SELL', size, typeNames[Number(type)]);
    return intents.find(
      intent =>
        intent.isGrouped &&
        intent.window.owner === owner &&
        intent.account === String(accountId) &&
        intent.order === order &&
        // What has its answer may have left as a close.
        !intent.results.length &&
        !arrivals.some(arrival => arrival.intent === intent),
    );
  }
  const line = connectVevozudu(world, time, (path, body, owner) => {
    if (!/place|modify|cancel|close/.test(path)) return;
    const { intent: id, contractId: _, accountId, customTag, ...rest } = body;
    const known = customTag === undefined ? undefined : arrivals.find(({ tag }) => tag === customTag);
    const intent =
      intents[Number(id) - 1] ??
      // What a strategy sends is nobody's click.
      (path === '/Order/place' && !body.automatic
        ? (known?.intent ?? groupedIntent(owner, body))
        : undefined);
    arrivals.push({
      time: time.now(),
      intent,
      tag: customTag,
      account: String(accountId),
      size: Number(rest.size),
      what: `${path} ${JSON.stringify(rest)}`,
      isAutomatic: body.automatic === true,
      exits: path === '/Position/closeContract' || intent?.kind === 'exit',
    });
  });
  return {
    time,
    world,
    line,
    intents,
    arrivals,
    broker: world.broker,
    storage: sharedArea(time),
    tab: createTabs(),
    /** VevozudU's own limit: the account is worth 60 dollars more at first. */
    mll: (world.broker.book as Book).account(String(account)).balance - 60,
  };
}

/** What the windows and the weather work with. */
export type VevozuduWorld = ReturnType<typeof openWorld>;
