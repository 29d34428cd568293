import { SteeredTape } from '../../desk/broker/steered-tape';
import { newYorkTime } from '../../desk/clock';
import { createInstruments } from '../../desk/relays/instruments';
import { createLocalPrograms } from '../../desk/relays/relays';
import { createWorld } from '../../desk/world';
import { sharedArea } from '../browser';
import { type Owner, playTime } from '../played-time';
import { createTabs } from '../restart';
import type { Arrival, Intent } from '../types';

const tape = new SteeredTape();
const trades = /^(send|direct|bracket|add-protected|flat|flat-protected|reverse|order)$/;

/** What happens in another contract than the judged one happens to another account, as far as the judge knows. */
export const elsewhere = (account: string): string => `${account} in another contract`;

/** An order as a click and its request both name it: the relays' own words for a type begin alike. */
export const orderName = (side: unknown, quantity: unknown, type: unknown): string =>
  `${side} ${quantity} ${String(type)[0]}`;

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

  const { mnq } = world.relayBrokers.ibkr;
  const { conId: leadId } = createInstruments(world)(mnq)!;

  /** A request leaves while its operation runs, and each account's operations run one by one. */
  function intentOf(owner: Owner, account: string, order: string, closes: boolean): Intent | undefined {
    const running = intents.filter(
      ({ window, results, tries }) => window.owner === owner && results.length < tries,
    );
    // A close goes ahead of an order that would sell as much.
    if (closes && running.some(({ kind, order }) => kind === 'exit' && !order)) return undefined;
    const asked = running.filter(intent => intent.order === order);
    const own = asked.filter(intent => intent.account === account);
    const exit = closes ? own.find(({ kind }) => kind === 'exit') : undefined;
    const waiting = own.find(intent => !arrivals.some(arrival => arrival.intent === intent));
    return exit ?? waiting ?? own[0] ?? asked[0];
  }
  function arrive(owner: Owner, path: string, body: Record<string, unknown>): void {
    const { action = path.replace('/rithmic-', ''), ticket, quantity, side, ...rest } = body;
    const isLead = (rest.symbol ?? mnq) === mnq && (rest.conId ?? leadId) === leadId;
    const account = isLead ? String(body.account) : elsewhere(String(body.account));
    const isTrade = trades.test(String(action));
    const known = arrivals.find(({ tag }) => ticket !== undefined && tag === ticket);
    const closes = /^flat/.test(String(action)) || rest.intent === 'close';
    // The stop that is placed for a position may be worded like an order that was asked for.
    const found =
      isTrade && !rest.protect
        ? intentOf(owner, account, orderName(side, quantity, rest.type), closes)
        : undefined;
    const intent = known?.intent ?? found;
    arrivals.push({
      time: time.now(),
      intent,
      tag: ticket,
      size: Number(quantity),
      account,
      what: `${path} ${JSON.stringify({ action, side, quantity, ticket: String(ticket).slice(0, 4), ...rest })}`,
      isAutomatic:
        isTrade && !known && !intent && (action === 'order' ? rest.auto === true : rest.intent === 'open'),
      exits: closes || intent?.kind === 'exit',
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
    time,
    world,
    line,
    programs,
    intents,
    arrivals,
    fetch,
    session: sharedArea(time),
    tab: createTabs(),
    storage: sharedArea(time),
  };
}

/** The relays and the browser. */
export type RelayWorld = ReturnType<typeof openWorld>;
