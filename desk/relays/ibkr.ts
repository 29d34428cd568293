/*
 * Plays an IBKR relay: it takes one request, with its port, path, query and code, and builds the
 * answer from the tape, the contracts and the broker of the world. The handler returned at the end
 * checks the port and the code before it picks a path. Charts and history look their symbol up
 * through one function, so that both see the same instrument. Streams and the times of first
 * requests live as long as the factory's closure and are shared by its ports. Faults are read as
 * requests come in, so a change shows in the next answer.
 */
import { deliverySuffix, indexDeliveries } from '../../src/replay/data/replay-contract';
import { followDepth } from '../market/depth';
import type { ServiceWorld } from '../world';
import { historyPage } from './history';
import { createInstruments, type RelayInstrument, stockHours } from './instruments';
import { marketContext } from './market-context';
import { createMiniCharts } from './mini-charts';
import { createOptionsChain } from './options-chain';
import { nasdaqQuotesWithHistory } from './quotes';
import type { RelayCall } from './relays';
import { type RelayState, relayPorts, relayVersion } from './state';
import { RelayStream } from './stream';
import type { RelayAnswer } from './trading/requests';
import { createWshCalendar } from './wsh';

/** How long TWS takes for a page of history that it is asked for the first time, in ms of the played time. */
const twsDelay = 600;
const refusedTicks = 'Erreur IBKR 10089 · market data subscription refused';
const unknown = { status: 400, body: { error: 'Instrument ou unité d’historique IBKR invalide.' } };

/** The local IBKR relay with its read-only twins for charts and replays. */
export function createIbkrRelay(world: ServiceWorld, state: RelayState) {
  const { tape, clock, faults, contracts } = world;
  const broker = world.relayBrokers.ibkr;
  const instrumentOf = createInstruments(world);
  // The symbol named by the barless fault keeps its contract data but loses its trades and bars.
  // The fault is read at each lookup, yet a stream holds on to the instrument it was made with,
  // which is why the key in the chart repeats the same test.
  function find(symbol: string): RelayInstrument | undefined {
    const instrument = instrumentOf(symbol);
    const isBarless = instrument && symbol === faults.miniCharts.barless;
    return isBarless ? { ...instrument, trades: () => [], bars: () => [] } : instrument;
  }
  const miniCharts = createMiniCharts(world, find);
  const readContext = marketContext(world);
  const optionsChain = createOptionsChain(world);
  const wshCalendar = createWshCalendar(world);
  const streams = new Map<string, RelayStream>();
  const asked = new Map<string, number>();
  faults.onAction(action => {
    if (action === 'restream') for (const stream of streams.values()) stream.restart();
  });
  const version = () => (faults.relays.old ? relayVersion.old : relayVersion.current);

  /** The order book of an index future, as a list of prices a side. */
  function book({ contract, kind }: RelayInstrument, now: number) {
    // Contracts are listed with one digit for the year: NQZ25 is looked up as NQZ5, while NQZ5 has
    // no second digit to drop and stays as it is.
    const listed = contracts.available.find(({ name }) => name === contract.replace(/\d(\d)$/, '$1'));
    const instrument = kind === 'index' && listed && contracts.instrument(listed.id);
    // Stocks, micros and contracts that aren't listed get empty sides instead of an error.
    if (!instrument) return { bid: [], ask: [], observedAt: now };
    const levels = followDepth(tape, instrument)(now);
    const side = (type: number) =>
      levels.filter(row => row.type === type).map(({ price, currentVolume: size }) => ({ price, size }));
    return { bid: side(2), ask: side(1), observedAt: now };
  }

  function chart(query: URLSearchParams): RelayAnswer {
    const symbol = query.get('symbol') ?? '';
    const instrument = find(symbol);
    if (!instrument) return unknown;
    const now = clock.now();
    const isStock = instrument.kind === 'stock';
    const extended = query.get('hours') === 'extended' && !faults.relays.old;
    const key = `${symbol} ${extended} ${symbol === faults.miniCharts.barless}`;
    let stream = streams.get(key);
    if (!stream) streams.set(key, (stream = new RelayStream(instrument, extended, now)));
    const denied = isStock && faults.relays.denyTicks;
    // A missing "since" counts as 0. The stream is read even when ticks are refused; the refusal
    // is spread last in the body, so it replaces the events and leaves the rest of what was read.
    const told = stream.read(Number(query.get('since')), query.get('history') === '1', now);
    const { conId, tickSize, exchange, multiplier, contract, kind } = instrument;
    return {
      body: {
        schema: 1,
        provider: 'ibkr',
        symbol,
        connected: !faults.relays.twsClosed,
        mode: 'realtime',
        relayVersion: version(),
        secType: isStock ? 'STK' : 'FUT',
        currency: 'USD',
        exchange,
        conId,
        tickSize,
        ...(kind === 'micro' && { contractSymbol: contract, multiplier, readOnly: true }),
        ...(isStock && stockHours(now)),
        ...(extended && { hours: 'extended' }),
        ...(query.has('depth') && { depth: book(instrument, now) }),
        ...told,
        ...(denied && { events: [], tickPermissionDenied: true, tickError: refusedTicks }),
      },
    };
  }

  function refuseReplay(symbol: string, time: number) {
    const { replayRefusal } = faults.relays;
    if (replayRefusal === 'pacing')
      return { error: 'Historique IBKR · 162 · Trop de requêtes.', brokerCode: 162, retryAfterMs: 10_000 };
    // The contract fault refuses only a symbol with the suffix of the first delivery at the page's
    // time, so other deliveries still load. Pacing, above, refuses whatever the symbol.
    const isLeading = symbol.endsWith(deliverySuffix(indexDeliveries(time)[0]));
    if (replayRefusal !== 'contract' || !isLeading) return undefined;
    return { error: 'Historique IBKR · 200 · Contrat inconnu.', brokerCode: 200 };
  }

  function history(query: URLSearchParams): RelayAnswer {
    if (faults.miniCharts.noHistory) return { status: 404, body: {} };
    const symbol = query.get('symbol') ?? '';
    const instrument = find(symbol);
    const now = clock.now();
    const page = instrument && historyPage(instrument, query, now, faults.relays.shortStocks);
    if (!page) return unknown;
    // The page has to be worked out first, because its time decides which contract is refused. An
    // invalid query therefore gets its 400 even while a refusal is set, and requests without
    // source=replay never meet one.
    const refusal = query.get('source') === 'replay' && refuseReplay(symbol, page.before);
    if (refusal) return { status: 502, body: refusal };
    const { conId, contract, kind, tickSize, multiplier, exchange } = instrument;
    const about = {
      conId,
      contract,
      relayVersion: version(),
      ...(kind === 'micro' && {
        contractSymbol: contract,
        secType: 'FUT',
        currency: 'USD',
        exchange,
        tickSize,
        multiplier,
        readOnly: true,
      }),
    };
    // The whole query is the key, so one changed parameter makes a new request. The time of the
    // first request is kept: asked at 0 ms the page is pending, at 400 ms it still is, and at 600
    // ms it comes with its bars. No page has bars the first time.
    const key = query.toString();
    const first = asked.get(key) ?? now;
    asked.set(key, first);
    if (now - first < twsDelay || (kind === 'stock' && faults.miniCharts.pendingPages))
      return { body: { ...page, ...about, pending: true, bars: [] } };
    return { body: { ...page, ...about } };
  }

  return ({ port, path, query, code, body, rejected = false }: RelayCall): RelayAnswer | undefined => {
    const relay = state.running.get(port);
    if (!relay || faults.relays.down) return undefined;
    if (code !== relay.code) return { status: 401, body: { error: 'Code refusé.' } };
    if (path === '/ibkr-chart' && port !== relayPorts.replay) return chart(query);
    if (path === '/ibkr-history') return history(query);
    // Past this test only the main port is served. The replay port gets history alone, since the
    // chart test above leaves it out.
    if (port !== relayPorts.ibkr) return { status: 404, body: {} };
    if (path === '/ibkr-account')
      return { body: { ...broker.snapshot(relay, query), relayVersion: version() } };
    // Without a body an order matches none of the paths below and ends in the 404 of the last
    // line.
    if (path === '/ibkr-order' && body) return broker.act(relay, body, rejected);
    if (path === '/ibkr-executions')
      return faults.relays.old ? { status: 404, body: {} } : { body: broker.executions(relay) };
    if (path === '/ibkr-mini-charts') return miniCharts(query, version());
    if (path === '/ibkr-options') return optionsChain(query);
    if (path === '/ibkr-wsh') return { body: wshCalendar(query) };
    if (path === '/nasdaq100-quotes')
      return {
        body: { connected: !faults.relays.twsClosed, ...nasdaqQuotesWithHistory(clock.now(), query, find) },
      };
    // This request still gets its answer. The next one to the port finds no relay and gets
    // undefined, as long as the port isn't put back in the map.
    if (path === '/ibkr-stop') {
      state.running.delete(port);
      return { body: { stopping: true } };
    }
    const context = readContext(path);
    return context ? { body: context } : { status: 404, body: {} };
  };
}
