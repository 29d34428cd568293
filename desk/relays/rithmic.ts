import type { ServiceWorld } from '../world';
import type { RelayAnswer } from './ibkr';
import { createInstruments } from './instruments';
import { type RelayState, relayPorts } from './state';
import { RelayStream } from './stream';

const minute = 60_000;
const accounts = [
  { id: 'LT-50K-7781', name: 'Eval 50K', currency: 'USD' },
  { id: 'LT-25K-7790', name: 'Flex 25K', currency: 'USD' },
];

/** A local Rithmic relay, signed in to one system. */
export function createRithmicRelay(world: ServiceWorld, state: RelayState) {
  const { clock, faults, contracts } = world;
  const find = createInstruments(world);
  const streams = new Map<string, RelayStream>();
  faults.onAction(action => {
    if (action === 'restream') for (const stream of streams.values()) stream.restart();
  });

  function chart(query: URLSearchParams): RelayAnswer {
    const symbol = query.get('symbol') ?? '';
    const instrument = find(symbol);
    if (!instrument) return { status: 400, body: { error: `Échéance ${symbol} inconnue.` } };
    let stream = streams.get(symbol);
    if (!stream) streams.set(symbol, (stream = new RelayStream(instrument, false, clock.now())));
    const told = stream.read(Number(query.get('since')), query.get('history') === '1', clock.now());
    return {
      body: { schema: 1, provider: 'rithmic', symbol, connected: true, mode: 'realtime', ...told },
    };
  }

  function history(query: URLSearchParams): RelayAnswer {
    const symbol = query.get('symbol') ?? '';
    const [start, end] = ['start', 'end'].map(name => Number(query.get(name)));
    if (faults.relays.longWindows && end - start > 1440 * minute)
      return { status: 504, body: { error: 'Rithmic n’a pas répondu à temps.' } };
    const bars = find(symbol)?.bars({ ms: minute }, start, Math.min(end, clock.now()), 20_000);
    return bars
      ? { body: { symbol, bars } }
      : { status: 400, body: { error: `Échéance ${symbol} inconnue.` } };
  }

  return (path: string, query: URLSearchParams, code: string): RelayAnswer | undefined => {
    const relay = state.running.get(relayPorts.rithmic);
    if (!relay || faults.relays.down) return undefined;
    if (code !== relay.code) return { status: 401, body: { error: 'Code du relais Rithmic refusé.' } };
    const about = { system: 'LucidTrading', ordersEnabled: relay.orders, relayVersion: '1.8.12' };
    switch (path) {
      case '/rithmic-accounts':
        return { body: { ...about, accounts, tradingSchema: 2 } };
      case '/rithmic-relay-status':
        return { body: { ...about, provider: 'rithmic', ready: true } };
      case '/rithmic-chart-contracts':
        return { body: { contracts: contracts.available.map(({ name }) => ({ symbol: name })) } };
      case '/rithmic-chart':
        return chart(query);
      case '/rithmic-history':
        return history(query);
      case '/rithmic-snapshot':
        return { body: { positions: [], orders: [], balances: { balance: 50_412.5, daily: 0, open: 0 } } };
      case '/rithmic-order-history':
        return { body: { orders: [] } };
      case '/rithmic-fills':
        return { body: { fills: [] } };
      default:
        return { status: 404, body: {} };
    }
  };
}
