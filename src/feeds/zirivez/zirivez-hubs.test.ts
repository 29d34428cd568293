/*
 * Drives `openMarket` and `openAccountFeed` from the far end of their socket. The first two tests
 * run on real time against a local WebSocket server, which shows what reaches the owner and in
 * which order. The others put a fake socket in place of the global one and move a fake clock,
 * since they wait for limits of many seconds. Both ways speak the same frames, and a connection
 * has to be greeted and have its awaited subscriptions confirmed before it counts as ready.
 */
import type { AddressInfo } from 'node:net';
import { afterEach, expect, test, vi } from 'vitest';
import { WebSocket as NodeSocket, type WebSocket as ServerSocket, WebSocketServer } from 'ws';
import { setEndpoints } from '../../shell/endpoints';
import { openAccountFeed, openMarket } from './zirivez-hubs';

/**
 * SignalR ends each JSON frame with the record separator, so several frames fit in one message.
 */
const end = '\x1e';
const frames = (...list: object[]) => list.map(frame => JSON.stringify(frame) + end).join('');

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** A hub that confirms what it is asked for, except the subscriptions in `refuse`. */
async function hub(refuse: string[], ready: (socket: ServerSocket) => void) {
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  await new Promise(done => server.once('listening', done));
  setEndpoints({ vevozuduHubs: `ws://127.0.0.1:${(server.address() as AddressInfo).port}/hubs` });
  vi.stubGlobal('WebSocket', NodeSocket);
  const asked: { url?: string; targets: string[] } = { targets: [] };
  server.on('connection', (socket, { url }) => {
    let quiet: ReturnType<typeof setTimeout> | undefined;
    asked.url = url;
    socket.on('message', data => {
      for (const text of String(data).split(end).filter(Boolean)) {
        const frame = JSON.parse(text);
        // The first frame that a client reads must be the answer to its handshake; an empty object
        // means accepted.
        if (frame.protocol) socket.send(frames({}));
        if (frame.type !== 1) continue;
        clearTimeout(quiet);
        // Each subscription starts the wait again, so `ready` runs 30 ms after the last one, when
        // all the confirmations have been sent.
        quiet = setTimeout(() => ready(socket), 30);
        asked.targets.push(frame.target);
        // A refusal is a completion with an `error`; spreading `false` adds no field, which makes
        // the others confirmations.
        const refused = refuse.includes(frame.target);
        socket.send(
          frames({ type: 3, invocationId: frame.invocationId, ...(refused && { error: 'refused' }) }),
        );
      }
    });
  });
  return { asked, close: () => server.close() };
}

test('the market hub hands on sound quotes and trades of its contract, also without an order book', async () => {
  const seen: string[] = [];
  const event = (target: string, ...parameters: unknown[]) => ({ type: 1, target, arguments: parameters });
  const { asked, close } = await hub(['SubscribeContractMarketDepth'], socket => {
    socket.send(
      frames(
        event('GatewayQuote', 'C1', { lastPrice: null }),
        event('GatewayQuote', 'C1', null),
        event('GatewayQuote', 'C2', { lastPrice: 1 }),
        event('GatewayQuote', 'C1', { lastPrice: 0 }),
        { type: 1 },
        event('gatewayquote', 'C1', { lastPrice: 5 }),
        event('GatewayTrade', 'C1', [
          { price: 6, volume: 1 },
          null,
          { price: 7, volume: 0 },
          { price: 0, volume: 1 },
          { price: -5, volume: 1 },
          { price: 8, volume: 2 },
        ]),
        { type: 7 },
      ),
    );
  });
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // `closed` resolves the promise, so the test goes on only when the frame of type 7 has ended the
  // connection.
  const reason = await new Promise<string>(closed => {
    openMarket(
      'a b',
      { id: 'C1' },
      {
        ready: () => seen.push('ready'),
        silent() {},
        closed,
        quote: quote => seen.push(`quote ${quote.lastPrice}`),
        trade: trade => {
          seen.push(`trade ${trade.price}`);
          // Thrown for trade 6 as well, yet trade 8 of the same event must still arrive, because
          // each row is guarded by itself.
          throw new Error('a broken observer');
        },
        depth: () => seen.push('depth'),
        depthUnavailable: () => seen.push('no depth'),
      },
    );
  });
  close();
  expect(asked.url).toBe('/hubs/market?access_token=a%20b');
  expect(asked.targets).toHaveLength(3);
  // Subscriptions are answered in the order 1, 2, 3: the second makes the hub ready, and the
  // refused third, which isn't awaited, only costs the order book. A quote or trade without a
  // positive price, a trade without volume and a quote for C2 leave no trace.
  expect(seen).toEqual(['ready', 'no depth', 'quote 5', 'trade 6', 'trade 8']);
  expect(reason).toBe('Le serveur VevozudU a fermé le flux');
});

test('the user hub tells when nothing of the account can be missed, and ends when trades are refused', async () => {
  const seen: string[] = [];
  const handlers = (closed: (reason: string) => void) => ({
    closed,
    ready: () => seen.push('ready'),
    inventoryReady: () => seen.push('inventory'),
    trade: () => {},
    account: () => {},
    position: () => {},
    order: (order: { id: number }) => seen.push(`order ${order.id}`),
    fill: (order: { id: number }) => seen.push(`fill ${order.id}`),
  });
  // The orders and an array that is no frame travel in one message: the orders are handed on
  // first, then the unreadable part ends the feed.
  const good = await hub([], socket =>
    socket.send(
      frames({
        type: 1,
        target: 'GatewayUserOrder',
        arguments: [
          [
            { id: 1, accountId: 7, fillVolume: 1 },
            { id: 2, accountId: 8 },
            { id: 3, accountId: 7 },
          ],
        ],
      }) + frames([]),
    ),
  );
  expect(await new Promise(closed => openAccountFeed('t', 7, handlers(closed)))).toBe(
    'Réponse du flux VevozudU illisible',
  );
  good.close();
  // Order 1 has a fill volume, so it is told twice; order 2 belongs to account 8 and is dropped;
  // order 3 has no fill. The inventory comes after `ready`, since orders and positions are
  // confirmed after trades.
  expect(seen).toEqual(['ready', 'inventory', 'order 1', 'fill 1', 'order 3']);

  // Trades are an awaited subscription, so their refusal ends the connection instead of being
  // passed over.
  const bad = await hub(['SubscribeTrades'], () => {});
  expect(await new Promise(closed => openAccountFeed('t', 7, handlers(closed)))).toBe(
    'Abonnement au flux refusé par VevozudU',
  );
  bad.close();
});

/** A socket whose far end is the test. It never answers a close, for which a browser waits a minute. */
class QuietSocket extends EventTarget {
  /**
   * The hub compares `readyState` with `WebSocket.OPEN`, which is this field once the class is
   * stubbed in.
   */
  static OPEN = 1;
  /**
   * `openMarket` creates its socket itself; this is how a test gets hold of it.
   */
  static last: QuietSocket;
  readyState = 0;
  sent: string[] = [];
  constructor() {
    super();
    QuietSocket.last = this;
  }
  open() {
    this.readyState = 1;
    this.dispatchEvent(new Event('open'));
  }
  say(text: string) {
    this.dispatchEvent(Object.assign(new Event('message'), { data: text }));
  }
  send(text: string) {
    this.sent.push(text);
  }
  close() {
    if (this.readyState === 2) return;
    this.readyState = 2;
    setTimeout(() => this.dispatchEvent(new Event('close')), 60_000);
  }
}

/** Stands for the page, which hears when the network goes. */
const page = new EventTarget();

/**
 * The greeting, then quotes and trades. Without a `depth` handler there is no third subscription.
 */
const confirmed = frames({}, { type: 3, invocationId: '1' }, { type: 3, invocationId: '2' });

// The three stages of the start share one limit of 12 s and differ only in the reason. Silence is
// looked at with each ping, every 10 s: at 30 s it is still under 35 s, so the end comes at 40 s.
test.each([
  ['never opens', 12_000, 'Délai d’ouverture du WebSocket VevozudU dépassé', () => {}],
  ['never answers', 12_000, 'Négociation SignalR de VevozudU trop longue', (hub: QuietSocket) => hub.open()],
  [
    'never confirms',
    12_000,
    'Confirmation de l’abonnement VevozudU trop longue',
    (hub: QuietSocket) => {
      hub.open();
      hub.say(frames({}, { type: 3, invocationId: '1' }));
    },
  ],
  [
    'falls silent',
    40_000,
    'Aucune réponse du flux VevozudU depuis plus de 35 s',
    (hub: QuietSocket) => {
      hub.open();
      hub.say(confirmed);
    },
  ],
  [
    'has lost the network',
    1,
    'Pas de connexion à Internet',
    (hub: QuietSocket) => {
      hub.open();
      hub.say(confirmed);
      page.dispatchEvent(new Event('offline'));
    },
  ],
  [
    'is closed by its owner',
    1,
    'Flux VevozudU interrompu',
    (hub: QuietSocket) => {
      hub.open();
      hub.close();
      // Sent by hand, as the fake's own close event would take a minute. No reason was noted
      // before, so the general one is told.
      hub.dispatchEvent(new Event('close'));
    },
  ],
])('a hub that %s is given up in time', (_, after, reason, start) => {
  vi.useFakeTimers();
  vi.stubGlobal('WebSocket', QuietSocket);
  // The hub calls these on `globalThis`, so they are bound to `page` to keep their `this`.
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page));
  vi.stubGlobal('removeEventListener', page.removeEventListener.bind(page));
  const closed = vi.fn();
  openMarket('t', { id: 'C1' }, { ready() {}, silent() {}, closed, quote() {}, trade() {} });
  start(QuietSocket.last);
  vi.advanceTimersByTime(after - 1);
  // With 1 ms the hub has already ended inside `start`, so there is no earlier moment to check.
  if (after > 1) expect(closed).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(closed.mock.calls).toEqual([[reason]]);
  // The fake's late close event arrives within this minute and must not tell the owner a second
  // time.
  vi.advanceTimersByTime(60_000);
  expect(closed).toHaveBeenCalledTimes(1);
});

test('a quiet hub is asked whether it lives, but not once its owner has closed it', () => {
  // The hour matters: the hub is asked only while `globexSession` says that the market is open.
  vi.useFakeTimers({ now: Date.UTC(2026, 2, 6, 15) });
  vi.stubGlobal('WebSocket', QuietSocket);
  const sent = [false, true].map(isLeft => {
    openMarket('t', { id: 'C1' }, { ready() {}, silent() {}, closed() {}, quote() {}, trade() {} });
    const hub = QuietSocket.last;
    hub.open();
    hub.say(confirmed);
    if (isLeft) hub.close();
    vi.advanceTimersByTime(3000);
    return hub.sent.length;
  });
  // The handshake and two subscriptions make three messages. The question after 1.5 s is the
  // fourth, and its answer isn't overdue within the 3 s; a closing socket is sent nothing more.
  expect(sent).toEqual([4, 3]);
});
