import { SteeredTape } from '../../desk/broker/steered-tape';
import { newYorkTime } from '../../desk/clock';
import { createLocalPrograms } from '../../desk/relays/relays';
import { createWorld } from '../../desk/world';
import { sharedArea } from '../browser';
import { type Owner, playTime } from '../played-time';
import type { Arrival, Intent } from '../types';

const tape = new SteeredTape();
const trades = /^(send|direct|bracket|add-protected|flat|flat-protected|reverse|order)$/;

/** The simulated relays with the price held, and the way to them. */
export function openWorld(at: string) {
  const time = playTime(newYorkTime(at));
  tape.straighten();
  const world = createWorld({ at, tape, news: false });
  const programs = createLocalPrograms(world);
  world.broker.hold(20_000);
  const intents: Intent[] = [];
  const arrivals: Arrival[] = [];
  const line = { roundTrip: 10 };

  /** A request leaves while its operation runs, and each account's operations run one by one. */
  function intentOf(owner: Owner, order: string): Intent | undefined {
    return intents.find(
      intent =>
        intent.window.owner === owner && intent.order === order && intent.results.length < intent.tries,
    );
  }
  function arrive(owner: Owner, path: string, body: Record<string, unknown>): void {
    const { action = path.replace('/rithmic-', ''), ticket, quantity, side, account, ...rest } = body;
    const isTrade = trades.test(String(action));
    const known = arrivals.find(({ tag }) => ticket !== undefined && tag === ticket);
    const intent = known?.intent ?? (isTrade ? intentOf(owner, `${side} ${quantity}`) : undefined);
    arrivals.push({
      ...{ time: time.now(), intent, tag: ticket, size: Number(quantity), account: String(account) },
      what: `${path} ${JSON.stringify({ action, side, quantity, ticket: String(ticket).slice(0, 4), ...rest })}`,
      isAutomatic:
        isTrade && !known && !intent && (action === 'order' ? rest.auto === true : rest.intent === 'open'),
      exits: /^flat/.test(String(action)) || rest.intent === 'close' || intent?.kind === 'exit',
    });
  }

  function fetch(address: string, { body, headers, signal }: RequestInit = {}): Promise<Partial<Response>> {
    const owner = time.owner();
    const { port, pathname: path, searchParams: query } = new URL(address);
    const { Authorization = '' } = headers as Record<string, string>;
    const call = { port: Number(port), path, query, code: Authorization.replace(/^Bearer /, '') };
    const given = body ? JSON.parse(String(body)) : undefined;
    return time.request(signal, async () => {
      if (line.roundTrip) await new Promise(done => void setTimeout(done, line.roundTrip));
      if (given && given.action !== 'preview') arrive(owner, path, given);
      const outcome = await programs.respond({ ...call, body: given });
      return outcome === 'absent' ? 'cut' : outcome;
    });
  }

  return {
    startedAt: time.now(),
    ...{ time, world, line, programs, intents, arrivals, fetch },
    session: sharedArea(time),
    storage: sharedArea(time),
  };
}

/** The relays and the browser. */
export type RelayWorld = ReturnType<typeof openWorld>;
