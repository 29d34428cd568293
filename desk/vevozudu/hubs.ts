/*
 * Pushes market data and account events to pages in the JSON frames of SignalR. An upgrade request
 * passes find(), which checks address and token; connect() then makes a Connection, which waits
 * for the handshake and collects the page's subscriptions. A single timer drives the telling: on
 * each beat a connection reads the tape from where it last stopped, and after the market come the
 * account events that are due. Faults are read from the world while this runs, so a change works
 * on open connections. The timers run until stop() is called.
 */
import { type IncomingMessage, type Server, STATUS_CODES } from 'node:http';
import { WebSocketServer } from 'ws';
import { type DepthLevel, followDepth } from '../market/depth';
import { type Instrument, type TapeTrade, tick } from '../market/tape';
import type { ServiceWorld } from '../world';
import { followUserEvents, type UserEvent } from './user-events';

const separator = '\x1e';
/**
 * In real ms, unlike the two times below: at tenfold speed one beat covers 200 ms of trading.
 */
const beat = 20;
/** In ms of the played time. */
const pingEvery = 15_000;

/** After a sleep of this machine only so much of the missed trading is told. */
const longestStall = 60_000;

/** What the hubs need of a web socket. */
export interface HubSocket {
  send(text: string): void;
  close(): void;
  /** Ends the connection without a word. */
  terminate(): void;
}

/** A page's subscriptions to one contract. */
interface Subscription {
  contractId: string;
  instrument: Instrument;
  quotes?: boolean;
  trades?: boolean;
  /** A quote was told. */
  quoted?: boolean;
  depth?: (time: number) => DepthLevel[];
  /** Trades up to here were told. */
  told: number;
}

const marketMethods: Record<string, (subscription: Subscription, world: ServiceWorld) => void> = {
  SubscribeContractQuotes: subscription => {
    subscription.quotes = true;
  },
  SubscribeContractTrades: subscription => {
    subscription.trades = true;
  },
  SubscribeContractMarketDepth: (subscription, { tape }) => {
    const { instrument } = subscription;
    // Each page gets a follower of its own, and subscribing again starts a new one.
    subscription.depth = followDepth(instrument.tape ?? tape, instrument);
  },
};

const userMethods = ['SubscribeAccounts', 'SubscribeTrades', 'SubscribeOrders', 'SubscribePositions'];

/**
 * A single row goes out bare and several as an array, so a page has to understand both.
 */
const oneOrAll = <Row>(rows: Row[]) => (rows.length === 1 ? rows[0] : rows);

/** A trade as the hub reports it. */
export const tradeRow = ({ time, price, volume, bought }: TapeTrade) => ({
  timestamp: new Date(time).toISOString(),
  price,
  volume,
  type: bought ? 0 : 1,
});

/**
 * Derives bid and ask from the side of the trade: a buy took the ask, a sale hit the bid. At 4
 * ticks a point, a buy at 20,000.25 is tick 80,001, which gives a bid of 20,000 and an ask of
 * 20,000.25; a sale there gives 20,000.25 and 20,000.50. Counting in whole ticks keeps rounding
 * errors out of the prices.
 */
function quoteRow({ time, price, bought }: TapeTrade, { perPoint = 1 / tick }: Instrument) {
  const bid = Math.round(price * perPoint) - (bought ? 1 : 0);
  const timestamp = new Date(time).toISOString();
  const [bestBid, bestAsk] = [bid / perPoint, (bid + 1) / perPoint];
  return { lastPrice: price, bestBid, bestAsk, timestamp, lastUpdated: timestamp };
}

/** One page on one hub. */
export class Connection {
  private shaken = false;
  private readonly subscriptions = new Map<string, Subscription>();
  /**
   * Holds the method alone or the method and an id, as in 'SubscribeOrders 4101'. Events are
   * matched by this exact text, so both sides must build it alike.
   */
  private readonly userSubscriptions = new Set<string>();

  constructor(
    private readonly socket: HubSocket,
    private readonly hub: string,
    private readonly world: ServiceWorld,
  ) {}

  /** Takes a message of the page. */
  receive(message: string): void {
    // One message may carry several frames, such as the handshake and the first call. The
    // separator at its end leaves an empty piece, which is skipped.
    for (const text of message.split(separator)) if (text) this.read(text);
  }

  send(frame: object): void {
    // Silence swallows handshake replies, results and pings as well, while the socket stays open.
    if (!this.world.faults.hubs.silent) this.socket.send(JSON.stringify(frame) + separator);
  }

  ping(): void {
    if (this.shaken) this.send({ type: 6 });
  }

  /** Tells an event of an account, if the page asked for it. */
  tellUser({ subscription, target, row }: UserEvent): void {
    if (this.userSubscriptions.has(subscription)) this.send({ type: 1, target, arguments: [row] });
  }

  private event(target: string, contractId: string, payload: unknown): void {
    this.send({ type: 1, target, arguments: [contractId, payload] });
  }

  private read(text: string): void {
    let frame: { type?: number; invocationId?: string; target?: string; arguments?: unknown[] };
    try {
      frame = JSON.parse(text);
    } catch {
      this.socket.close();
      return;
    }
    // The first readable frame counts as the handshake, whatever it says, and isn't run as a call.
    if (!this.shaken) {
      this.shake();
      return;
    }
    // Only calls are answered; pings and other frames of the page are passed over.
    if (frame.type !== 1) return;
    const error = this.subscribe(String(frame.target), frame.arguments?.[0]);
    this.send({ type: 3, invocationId: frame.invocationId, ...(error ? { error } : { result: null }) });
  }

  private shake(): void {
    if (this.world.faults.hubs.refuseHandshake) {
      this.send({ error: 'The handshake was refused.' });
      this.socket.close();
    } else {
      this.shaken = true;
      // In SignalR an empty object accepts the handshake.
      this.send({});
    }
  }

  /** Gives the reason when the subscription is refused. */
  private subscribe(method: string, id: unknown): string | undefined {
    const { faults, contracts, clock } = this.world;
    // Asked before the hub is looked at, so a fault can refuse methods of either hub.
    if (faults.hubs.refuse.includes(method)) return 'The subscription was refused.';
    if (this.hub === 'user') {
      if (!userMethods.includes(method)) return 'Unknown method.';
      this.userSubscriptions.add(id === undefined ? method : `${method} ${id}`);
      return undefined;
    }
    const start = marketMethods[method];
    const instrument = contracts.instrument(id);
    if (!start || !instrument) return 'Unknown method or contract.';
    const contractId = String(id);
    let subscription = this.subscriptions.get(contractId);
    if (!subscription) {
      // Starts at the present, so the page gets no trades from before it asked. Later methods for
      // the same contract share this record and leave its mark where it is.
      subscription = { contractId, instrument, told: clock.now() };
      this.subscriptions.set(contractId, subscription);
    }
    start(subscription, this.world);
    return undefined;
  }

  /** Tells what happened on the market since the last beat. */
  tell(now: number): void {
    const { tape, faults } = this.world;
    // The marks stay put meanwhile, so when the silence ends the missed trades follow, as far back
    // as longestStall allows.
    if (faults.hubs.silent) return;
    for (const subscription of this.subscriptions.values()) {
      const { contractId, instrument, told } = subscription;
      const depth = subscription.depth?.(now);
      if (depth?.length) this.event('GatewayDepth', contractId, oneOrAll(depth));

      const until = now - faults.hubs.lateTrades;
      // When the delay grows, until can fall behind what was told; waiting then keeps trades from
      // being told twice. Reordering waits for a full second of trading, as a batch of one trade
      // has no order to turn round. Depth was sent before this and isn't held up.
      if (until <= told || (faults.hubs.reorderTrades && until < told + 1000)) continue;
      // Moved before the check for lost trades, so that those are gone for good and not told on a
      // later beat.
      subscription.told = until;
      if (faults.hubs.loseTrades) continue;
      const market = instrument.tape ?? tape;
      const trades = market.trades(instrument, Math.max(told, until - longestStall), until);
      // Whoever subscribes learns the price at once, also when nobody trades.
      const last = trades.at(-1) ?? (subscription.quoted ? undefined : market.last(instrument, until));
      // Turns the array round in place, so last had to be taken before: the quote still shows the
      // newest trade.
      if (faults.hubs.reorderTrades) trades.reverse();
      if (subscription.trades && trades.length)
        this.event('GatewayTrade', contractId, oneOrAll(trades.map(tradeRow)));
      if (subscription.quotes && last) {
        this.event('GatewayQuote', contractId, quoteRow(last, instrument));
        subscription.quoted = true;
      }
    }
  }
}

/** The real-time hubs: every `pace` ms they tell all connected pages what happens on the market. */
export function createHubs(world: ServiceWorld, pace = beat) {
  const { faults, clock, tokens } = world;
  const connections = new Map<HubSocket, Connection>();
  faults.onAction(action => {
    for (const [socket, connection] of connections) {
      if (action === 'cut') socket.terminate();
      else if (action === 'junk') socket.send(`{"type":1,${separator}`);
      else if (action === 'close') {
        connection.send({ type: 7 });
        socket.close();
      }
    }
  });

  const userEvents = followUserEvents(world);
  const pump = setInterval(() => {
    // One time for all connections, so that a beat ends at the same trade for each page.
    const now = clock.now();
    for (const connection of connections.values()) connection.tell(now);
    // Due events are fetched once a beat and offered to each connection, which passes on only
    // those it subscribed to.
    for (const event of userEvents.due(now))
      for (const connection of connections.values()) connection.tellUser(event);
  }, pace);
  // The interval is in real ms: at tenfold speed, 15 seconds of played time are 1,500 ms.
  const pings = setInterval(() => {
    for (const connection of connections.values()) connection.ping();
  }, pingEvery / clock.played.speed);

  return {
    /** The hub that an address names, or the HTTP status with which it is refused. */
    find(address: string): string | 401 | 404 {
      // The base only makes a relative address readable. The token comes in the query because a
      // browser can't set headers on a web socket.
      const { pathname, searchParams } = new URL(address, 'http://desk');
      const hub = pathname.match(/^\/hubs\/(market|user)$/)?.[1];
      if (!hub) return 404;
      return tokens.userOf(searchParams.get('access_token') ?? '') ? hub : 401;
    },
    connect(socket: HubSocket, hub: string): Connection {
      const connection = new Connection(socket, hub, world);
      connections.set(socket, connection);
      return connection;
    },
    disconnect(socket: HubSocket): void {
      connections.delete(socket);
    },
    stop(): void {
      clearInterval(pump);
      userEvents.stop();
      clearInterval(pings);
      for (const socket of connections.keys()) socket.terminate();
    },
  };
}

/** Runs the hubs on the web sockets of a server. Returns what stops them. */
export function serveHubs(server: Server, world: ServiceWorld): () => void {
  // Without a server of its own it answers no upgrade by itself, which leaves the choice to the
  // listener below.
  const sockets = new WebSocketServer({ noServer: true });
  const hubs = createHubs(world);
  server.on('upgrade', (request: IncomingMessage, socket, head) => {
    // The press and the providers serve their own sockets.
    if (/^\/(press|providers)\//.test(request.url ?? '')) return;
    const hub = hubs.find(request.url ?? '/');
    if (typeof hub === 'number') {
      // An upgrade has no response object, so the refusal is written as raw HTTP, for example
      // 'HTTP/1.1 401 Unauthorized'.
      socket.end(`HTTP/1.1 ${hub} ${STATUS_CODES[hub]}\r\nConnection: close\r\n\r\n`);
      return;
    }
    sockets.handleUpgrade(request, socket, head, page => {
      const connection = hubs.connect(page, hub);
      page.on('message', data => connection.receive(data.toString()));
      // An error event without a listener would be thrown and could end the process. Terminating
      // leads to the close event, which removes the connection.
      page.on('error', () => page.terminate());
      page.on('close', () => hubs.disconnect(page));
    });
  });
  return hubs.stop;
}
