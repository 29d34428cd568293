/*
 * Answers the calls made to the simulated Rithmic relays. The returned function first decides
 * whether a relay is there at all, then checks the code, the account and the right to trade. A
 * call with a body is a write and goes to the broker; a call without one is a read, routed by its
 * path. Chart polls share streams that live on between calls, while snapshots, fills and order
 * history are asked of the broker anew.
 */
import { sessionClock } from '../../src/market-time/time/clock';
import type { ServiceWorld } from '../world';
import { createInstruments } from './instruments';
import type { RelayCall } from './relays';
import type { RelayState } from './state';
import { RelayStream } from './stream';
import type { RelayAnswer } from './trading/requests';
import { rithmicSystems } from './trading/rithmic';

const minute = 60_000;

/**
 * Drops the bars of minutes 660 to 689 of the session clock; 659 and 690 stay.
 */
function outsideHole({ time }: { time: number }): boolean {
  const since = sessionClock(time).minute - 11 * 60;
  return since < 0 || since >= 30;
}

/** Whether a Rithmic relay listens at a port. */
export const isRithmicPort = (port: number): port is keyof typeof rithmicSystems => port in rithmicSystems;

/** The local Rithmic relays, each signed in to one system. */
export function createRithmicRelay(world: ServiceWorld, state: RelayState) {
  const { clock, faults, contracts } = world;
  const broker = world.relayBrokers.rithmic;
  const find = createInstruments(world);
  // Keyed by symbol alone, so the ports served here share one stream, and one numbering, for a
  // symbol.
  const streams = new Map<string, RelayStream>();
  faults.onAction(action => {
    if (action === 'restream') for (const stream of streams.values()) stream.restart();
  });

  function chart(query: URLSearchParams): RelayAnswer {
    const symbol = query.get('symbol') ?? '';
    const instrument = find(symbol);
    if (!instrument) return { status: 400, body: { error: `Échéance ${symbol} inconnue.` } };
    let stream = streams.get(symbol);
    // The first poll of a symbol creates its stream, which then collects from the start of that
    // minute; later polls must reuse it or their `since` would mean nothing.
    if (!stream) streams.set(symbol, (stream = new RelayStream(instrument, false, clock.now())));
    // A missing `since` becomes 0, which the stream reads as a first poll.
    const told = stream.read(Number(query.get('since')), query.get('history') === '1', clock.now());
    return {
      body: { schema: 1, provider: 'rithmic', symbol, connected: true, mode: 'realtime', ...told },
    };
  }

  function history(query: URLSearchParams): RelayAnswer {
    const symbol = query.get('symbol') ?? '';
    const [start, end] = ['start', 'end'].map(name => Number(query.get(name)));
    // A window of exactly one day still passes; one millisecond more gets the 504.
    if (faults.relays.longWindows && end - start > 1440 * minute)
      return { status: 504, body: { error: 'Rithmic n’a pas répondu à temps.' } };
    const bars = find(symbol)?.bars({ ms: minute }, start, Math.min(end, clock.now()), 20_000);
    return bars
      ? { body: { symbol, bars: faults.relays.historyHole ? bars.filter(outsideHole) : bars } }
      : { status: 400, body: { error: `Échéance ${symbol} inconnue.` } };
  }

  return ({ port, path, query, code, body, rejected = false }: RelayCall): RelayAnswer | undefined => {
    const relay = state.running.get(port);
    // Comes before the code check: a relay that is down can't refuse a code, it gives no answer.
    // The port test also narrows `port` for the lookup below.
    if (!relay || faults.relays.down || !isRithmicPort(port)) return undefined;
    if (code !== relay.code) return { status: 401, body: { error: 'Code du relais Rithmic refusé.' } };
    const { system, accounts: rows } = rithmicSystems[port];
    // With `unlisted` true the slice starts at 1, so the first account is neither listed nor
    // accepted below.
    const accounts = rows
      .slice(Number(faults.relays.unlisted))
      .map(({ id, name, currency }) => ({ id, name, currency }));
    const account = String(body?.account ?? query.get('account'));
    // A write must name a listed account; a read is checked only when it names one, as the status
    // and chart routes need none.
    if ((body || query.has('account')) && !accounts.some(({ id }) => id === account))
      return { status: 400, body: { error: 'Compte Rithmic inconnu.' } };
    if (body && !relay.orders) return { status: 403, body: { error: 'Relais Rithmic en lecture seule.' } };
    // The rest of the path names the action. Writes end here and never reach the routes below.
    if (body) return broker.act(relay, path.replace('/rithmic-', ''), account, body, rejected);
    const [start, end] = ['start', 'end'].map(name => Number(query.get(name)));
    const about = { system, ordersEnabled: relay.orders, relayVersion: '1.8.12' };
    switch (path) {
      case '/rithmic-accounts':
        return { body: { ...about, accounts, tradingSchema: faults.relayOrders.oldSchema ? 1 : 2 } };
      case '/rithmic-relay-status':
        return { body: { ...about, provider: 'rithmic', ready: true } };
      case '/rithmic-chart-contracts':
        return { body: { contracts: contracts.available.map(({ name }) => ({ symbol: name })) } };
      case '/rithmic-chart':
        return chart(query);
      case '/rithmic-history':
        return history(query);
      case '/rithmic-snapshot':
        return { body: broker.snapshot(account) };
      case '/rithmic-order-history':
        return { body: { orders: broker.history(account, start, end) } };
      case '/rithmic-fills':
        return { body: { fills: broker.fills(account, start, end) } };
      default:
        return { status: 404, body: {} };
    }
  };
}
