import { SteeredTape } from '../../desk/broker/steered-tape';
import { newYorkTime } from '../../desk/clock';
import { createWorld } from '../../desk/world';
import { sharedArea } from '../browser';
import { playTime } from '../played-time';
import type { Arrival, Intent } from '../types';
import { connectVevozudu } from './network';
import { createTabs } from './restart';

/** The account on which every window starts. */
export const account = 4101;

const tape = new SteeredTape();

/** The simulated VevozudU and the browser of the trader. */
export function openWorld(at: string) {
  const time = playTime(newYorkTime(at));
  tape.straighten();
  const world = createWorld({ at, tokenMinutes: 6000, tape, news: false });
  world.broker.hold(20_000);
  const intents: Intent[] = [];
  const arrivals: Arrival[] = [];
  const line = connectVevozudu(world, time, (path, body) => {
    if (!/place|modify|cancel|close/.test(path)) return;
    const { intent: id, contractId: _, accountId, customTag, ...rest } = body;
    const intent = intents[Number(id) - 1];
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
  };
}

/** What the windows and the weather work with. */
export type VevozuduWorld = ReturnType<typeof openWorld>;
