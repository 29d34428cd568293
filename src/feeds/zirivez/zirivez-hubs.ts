import { globexSession } from '../../market-time/time/clock';
import { endpoints } from '../../shell/endpoints';
import { guard } from '../../shell/guard';
import { after, every } from '../../shell/worker-clock';
import { exchangeNow } from '../market-clock';
import type { Contract, DepthLevel, QuotePrint, TradePrint } from '../types';
import { readFrame, splitFrames, writeFrame } from './hub-frames';
import type { ZirivezAccount, ZirivezOrder, ZirivezPosition, ZirivezTrade } from './records';
import { createSilenceWatch, lookInterval } from './silence';

const startLimit = 12_000;
const pingInterval = 10_000;
const silenceLimit = 35_000;
const noNetwork = 'Pas de connexion à Internet';

/** What a hub is asked to send. The hub is ready once every awaited subscription is confirmed. */
export interface HubSubscription {
  id: string;
  target: string;
  arguments: unknown[];
  awaited: boolean;
}

/** What a hub connection tells its owner. */
export interface HubHandlers {
  ready(): void;
  /** An event; `target` is in lower case. */
  receive(target: string, parameters: unknown[]): void;
  subscribed?(id: string): void;
  /** A subscription that isn't awaited was refused. */
  subscriptionError?(id: string): void;
  /** Since when, on the monotonic clock, a ready hub answers nothing; nothing once it speaks again. */
  silent?(since: number | undefined): void;
  /** The connection has ended, whoever ended it; told once, maybe after a successor was opened. */
  closed(reason: string): void;
}

/**
 * Opens one real-time hub. It never reconnects: the owner closes the socket that it gets, or hears of the end. The
 * address holds the session token, so it must not reach any log or message.
 */
export function openHub(
  name: 'market' | 'user',
  token: string,
  subscriptions: HubSubscription[],
  handlers: HubHandlers,
): WebSocket {
  let socket: WebSocket;
  try {
    socket = new WebSocket(`${endpoints.vevozuduHubs.url}/${name}?access_token=${encodeURIComponent(token)}`);
  } catch {
    throw new Error('Impossible d’ouvrir la connexion WebSocket VevozudU.');
  }
  const pending = new Set(subscriptions.filter(({ awaited }) => awaited).map(({ id }) => id));
  let opened = false;
  let greeted = false;
  let refused = false;
  let hasEnded = false;
  let reason = '';
  let lastMessageAt = Date.now();

  function finish(): void {
    if (hasEnded) return;
    hasEnded = true;
    stopStartLimit();
    stopPings();
    stopLooks?.();
    silence.end();
    globalThis.removeEventListener?.('offline', loseNetwork);
    const interrupted = opened
      ? 'Flux VevozudU interrompu'
      : 'Connexion WebSocket VevozudU interrompue avant l’ouverture';
    handlers.closed(reason || interrupted);
  }
  /** Tells the owner at once: for a far end that can't be reached the browser closes a socket only after a minute. */
  const end = (text: string) => {
    reason ||= text;
    socket.close();
    finish();
  };
  /** For answers that make the connection useless: they say more than whatever was noted before. */
  const refuse = (text: string) => {
    refused = true;
    reason = text;
    end(text);
  };

  const stopStartLimit = after(startLimit, () => {
    if (!opened) end('Délai d’ouverture du WebSocket VevozudU dépassé');
    else if (!greeted) end('Négociation SignalR de VevozudU trop longue');
    else end('Confirmation de l’abonnement VevozudU trop longue');
  });
  const stopPings = every(pingInterval, () => {
    if (Date.now() - lastMessageAt > silenceLimit) end('Aucune réponse du flux VevozudU depuis plus de 35 s');
    else if (greeted && socket.readyState === WebSocket.OPEN) socket.send(writeFrame({ type: 6 }));
  });

  // Asking again for what is sent already changes nothing, and is always answered.
  const silence = createSilenceWatch(
    () => subscribeTo({ ...subscriptions[0], id: 'alive' }),
    since => handlers.silent?.(since),
  );
  const isTrading = () => greeted && !pending.size && globexSession(exchangeNow(0)).open;
  const stopLooks = handlers.silent && every(lookInterval, () => isTrading() && silence.look());

  // A socket without a network says nothing for half a minute, as in a quiet market.
  const loseNetwork = () => end(noNetwork);
  globalThis.addEventListener?.('offline', loseNetwork);

  const subscribeTo = ({ id, target, arguments: parameters }: HubSubscription) => {
    // One that its owner has closed may take a while to end.
    if (socket.readyState === WebSocket.OPEN)
      socket.send(writeFrame({ type: 1, invocationId: id, target, arguments: parameters }));
  };
  const greet = (error: unknown) => {
    if (error) return refuse('Négociation SignalR refusée par VevozudU');
    greeted = true;
    for (const subscription of subscriptions) subscribeTo(subscription);
  };
  const complete = (id: string, error: unknown) => {
    if (!error) handlers.subscribed?.(id);
    if (!pending.has(id)) {
      if (error) handlers.subscriptionError?.(id);
      return;
    }
    if (error) return refuse('Abonnement au flux refusé par VevozudU');
    pending.delete(id);
    if (pending.size) return;
    stopStartLimit();
    handlers.ready();
  };

  socket.addEventListener('open', () => {
    opened = true;
    socket.send(writeFrame({ protocol: 'json', version: 1 }));
  });
  socket.addEventListener('message', ({ data }) => {
    lastMessageAt = Date.now();
    silence.hear();
    if (typeof data !== 'string') return refuse('Réponse du flux VevozudU illisible');
    for (const text of splitFrames(data)) {
      if (refused) return;
      const frame = readFrame(text);
      if (!frame) return refuse('Réponse du flux VevozudU illisible');
      if (!greeted) greet(frame.error);
      else if (frame.type === 7) return end('Le serveur VevozudU a fermé le flux');
      // A failing owner must not cost the frames that follow in the same message.
      else if (frame.type === 3)
        guard('hub subscription', () => complete(String(frame.invocationId), frame.error));
      else if (frame.type === 1 && typeof frame.target === 'string') {
        const target = frame.target.toLowerCase();
        const parameters = Array.isArray(frame.arguments) ? frame.arguments : [];
        guard(`hub ${target}`, () => handlers.receive(target, parameters));
      }
    }
  });
  socket.addEventListener('error', () => {
    reason ||= globalThis.navigator?.onLine === false ? noNetwork : 'Erreur de transport WebSocket VevozudU';
  });
  socket.addEventListener('close', finish);
  return socket;
}

/** Hands on each row of an event by itself: one that can't be used never costs the others. */
function eachRow<Row extends object>(target: string, payload: unknown, use: (row: Row) => void): void {
  for (const row of Array.isArray(payload) ? payload : [payload])
    if (row && typeof row === 'object') guard(`hub ${target} row`, () => use(row));
}

const isPositive = (value: number | undefined) => Number.isFinite(value) && value! > 0;

/** What the market hub tells its owner. */
export interface MarketHandlers {
  ready(): void;
  closed(reason: string): void;
  /** Since when, on the monotonic clock, trades may be missed in silence; nothing once the hub speaks again. */
  silent(since: number | undefined): void;
  quote(quote: QuotePrint): void;
  trade(trade: TradePrint): void;
  /** Its presence asks for the order book. */
  depth?(level: DepthLevel): void;
  depthUnavailable?(): void;
}

/** Opens the live quotes, trades and order book of one contract. */
export function openMarket(token: string, { id }: Pick<Contract, 'id'>, handlers: MarketHandlers): WebSocket {
  const subscriptions = [
    { id: '1', target: 'SubscribeContractQuotes', arguments: [id], awaited: true },
    { id: '2', target: 'SubscribeContractTrades', arguments: [id], awaited: true },
  ];
  if (handlers.depth)
    subscriptions.push({ id: '3', target: 'SubscribeContractMarketDepth', arguments: [id], awaited: false });
  return openHub('market', token, subscriptions, {
    ready: handlers.ready,
    closed: handlers.closed,
    silent: handlers.silent,
    subscriptionError(subscription) {
      if (subscription === '3') handlers.depthUnavailable?.();
    },
    receive(target, [contractId, payload]) {
      if (contractId !== id) return;
      if (target === 'gatewaytrade')
        eachRow<TradePrint>(target, payload, trade => {
          if (isPositive(trade.price) && isPositive(trade.volume)) handlers.trade(trade);
        });
      else if (target === 'gatewaydepth')
        eachRow<DepthLevel>(target, payload, level => handlers.depth?.(level));
      else if (target === 'gatewayquote') {
        const quote = payload as QuotePrint | null | undefined;
        if (isPositive(quote?.lastPrice)) handlers.quote(quote!);
      }
    },
  });
}

/** What the user hub tells its owner about one account. */
export interface AccountHandlers {
  ready(): void;
  closed(reason: string): void;
  trade(trade: ZirivezTrade): void;
  account(account: ZirivezAccount): void;
  order?(order: ZirivezOrder): void;
  /** An order that is filled, wholly or in part. */
  fill?(order: ZirivezOrder): void;
  position?(position: ZirivezPosition): void;
  /** Orders and positions are both confirmed: from now on no change is missed. */
  inventoryReady?(): void;
}

/** Opens the live balance, executions, orders and positions of one account. */
export function openAccountFeed(token: string, accountId: number, handlers: AccountHandlers): WebSocket {
  const subscriptions: HubSubscription[] = [
    { id: '1', target: 'SubscribeAccounts', arguments: [], awaited: false },
    { id: '2', target: 'SubscribeTrades', arguments: [accountId], awaited: true },
  ];
  if (handlers.order || handlers.fill)
    subscriptions.push({ id: '3', target: 'SubscribeOrders', arguments: [accountId], awaited: false });
  if (handlers.position)
    subscriptions.push({ id: '4', target: 'SubscribePositions', arguments: [accountId], awaited: false });
  const inventory = new Set(['3', '4']);
  return openHub('user', token, subscriptions, {
    ready: handlers.ready,
    closed: handlers.closed,
    subscribed(subscription) {
      if (inventory.delete(subscription) && !inventory.size) handlers.inventoryReady?.();
    },
    receive(target, [payload]) {
      if (target === 'gatewayusertrade')
        eachRow<ZirivezTrade>(target, payload, trade => {
          if (trade.accountId === accountId) handlers.trade(trade);
        });
      else if (target === 'gatewayuseraccount')
        eachRow<ZirivezAccount>(target, payload, account => {
          if (account.id === accountId) handlers.account(account);
        });
      else if (target === 'gatewayuserposition')
        eachRow<ZirivezPosition>(target, payload, position => {
          if (position.accountId === accountId) handlers.position?.(position);
        });
      else if (target === 'gatewayuserorder')
        eachRow<ZirivezOrder>(target, payload, order => {
          if (order.accountId !== accountId) return;
          guard('hub order', () => handlers.order?.(order));
          if (order.status === 2 || (order.fillVolume ?? 0) > 0) handlers.fill?.(order);
        });
    },
  });
}
