import { steadyNow } from '../../../shell/steady-clock';
import type { AccountKey } from '../../../trading/accounts/account-key';
import type { ActionResult } from '../../../trading/action-result';
import type { Dangers } from '../../../trading/dangers/dangers';
import {
  type EntryFates,
  type Fate,
  followEntryStops,
  type StoppedEntry,
} from '../../../trading/dangers/entry-stop';
import { reducingOrder } from '../../../trading/risk/orders/order-rules';
import { fromRelaySide } from '../../../trading/sides';
import { type LateRefusal, tellLateRefusal } from '../../lane/refused-later';
import {
  type RithmicAction,
  type RithmicOrderRequest,
  type RithmicOrderRow,
  rithmicExpiry,
  rithmicStatus,
  toOrder,
} from '../rows';
import { rithmicEvery, rithmicLate } from '../times';
import type { ActionBody, Mutate } from './mutate';
import { holding, type RithmicSnapshot, type RithmicState, type TradingConnection } from './state';
import { closes } from './watched-closes';

/** What places an order at Rithmic. */
const placing: readonly RithmicAction[] = ['order', ...closes];

/** An order that the relay has accepted. */
export interface Placed {
  key: AccountKey;
  id: string;
  action: RithmicAction;
  symbol?: string;
  protects?: LateRefusal['protects'];
  /** It was to take contracts off a position, of which this tells whether something is left. */
  isOpen?(): boolean;
  /** By this computer's clock, and by the steady one. */
  time: number;
  answeredAt: number;
  /** When the last read began that it was looked for in. */
  soughtAt: number;
  /** The history is being asked: a relay that doesn't answer must not hold the connections that a close needs. */
  isSought?: boolean;
}

/** Who hears of a refusal. */
interface PlacedListeners {
  report(result: ActionResult): void;
  refused(order: Placed): void;
}

const isClose = ({ action }: Pick<Placed, 'action'>) => action === 'flat' || action === 'flat-protected';
const isFlat = (read: RithmicSnapshot | undefined, { symbol }: Placed) =>
  read !== undefined && !holding(read, rithmicExpiry(symbol)).position;

function fateOf({ filled, status }: RithmicOrderRow): Fate {
  const told = rithmicStatus(status);
  if (filled) return 'filled';
  return told === 'refused' ? told : told ? 'cancelled' : 'works';
}

/** Asks the history what has become of an entry and of the stops behind it. */
async function entryFates(
  { orders }: Pick<TradingConnection, 'orders'>,
  { account, contract, side, id, at }: StoppedEntry,
): Promise<EntryFates> {
  const now = Date.now();
  const start = now - (steadyNow() - at) - rithmicLate.answerDate;
  const { orders: rows = [] } = await orders(account, start, now + rithmicLate.answerDate);
  const entry = rows.find(row => row.id === id);
  if (!entry) return { stops: [] };
  const stops = rows.filter(row => {
    const order = toOrder(account, row);
    const isStop = order.type !== 'LMT' && order.type !== 'MKT';
    const isLater = (row.time ?? 0) >= (entry.time ?? 0);
    return isStop && isLater && order.conId === contract && order.side === (side > 0 ? 'SELL' : 'BUY');
  });
  return { entry: fateOf(entry), stops: stops.map(fateOf) };
}

/** The order is to bring a stop. */
function bringsStop(body: ActionBody): boolean {
  const { stopTicks, entryBrackets = [] }: Partial<RithmicOrderRequest> = body;
  return [{ stopTicks }, ...entryBrackets].some(lot => lot.stopTicks);
}

/**
 * Follows the orders that the relay has accepted until a read lists them: Rithmic may refuse them behind it. One that
 * isn't among the open orders has filled or ended, which only the history tells. `mutate` is the whole way of an order: a
 * refusal that is told before the order's answer would be taken back by it.
 */
export function followingPlaced(
  mutate: Mutate,
  { account, read, since, refresh }: Pick<RithmicState, 'account' | 'read' | 'since' | 'refresh'>,
  connection: Pick<TradingConnection, 'orders' | 'session'>,
  dangers: Pick<Dangers, 'watch' | 'tells'>,
  { report, refused }: PlacedListeners,
) {
  /** By the account and the id: a repeated close is one order. */
  const placed = new Map<string, Placed>();
  const forget = ({ key, id }: Placed) => placed.delete(`${key} ${id}`);
  const entryStops = followEntryStops(connection.session, 'rithmicEntryStops', dangers, {
    held: (key, contract) => holding(since(key, 0).at(-1), contract),
    isReadSince: (key, moment) => since(key, moment).length > 0,
    read: refresh,
    fates: entry => entryFates(connection, entry),
  });

  async function seek(order: Placed): Promise<void> {
    const begun = steadyNow();
    const { key, id, symbol, protects, time, answeredAt, isOpen } = order;
    const { orders } = await connection.orders(
      key,
      time - rithmicLate.answerDate,
      time + rithmicLate.answerDate,
    );
    const row = orders?.find(row => row.id === id);
    const isRefused = rithmicStatus(row?.status) === 'refused';
    const isOver = row?.filled || isRefused || begun > answeredAt + rithmicLate.history;
    if ((isOver && !forget(order)) || row?.filled || !isRefused) return;
    refused(order);
    const about = `${account(key)?.label} · ${symbol}`;
    tellLateRefusal(dangers, report, {
      account: key,
      id,
      about,
      reason: 'refusé par Rithmic.',
      contract: String(rithmicExpiry(symbol)),
      protects,
      exit: isOpen && { answeredAt, isOpen },
    });
  }

  function exitFrom(key: AccountKey, action: RithmicAction, { symbol, type, side, quantity }: ActionBody) {
    const held = () => holding(read(key), rithmicExpiry(symbol)).position?.quantity ?? 0;
    const before = held();
    const takesOff =
      type === 'MARKET' && side && quantity && reducingOrder(before, fromRelaySide(side), quantity);
    if (!takesOff && !isClose({ action })) return undefined;
    return () => (before ? held() * before > 0 : held() !== 0);
  }

  const following: Mutate = async (key, action, body, left) => {
    const isOpen = exitFrom(key, action, body);
    const result = await mutate(key, action, body, left);
    const { outcome, orderId, answeredAt } = result;
    if (placing.includes(action) && outcome === 'accepted' && orderId && answeredAt) {
      const { symbol, protect, trigger } = body;
      const protects = protect ? (trigger ? 'SL' : 'TP') : undefined;
      const about = { key, id: String(orderId), action, symbol, protects, isOpen } as const;
      placed.set(`${key} ${orderId}`, { ...about, time: Date.now(), answeredAt, soughtAt: answeredAt });
      const contract = rithmicExpiry(symbol);
      if (contract && bringsStop(body))
        entryStops.taken({
          account: key,
          contract,
          about: `${account(key)?.label} · ${symbol}`,
          side: body.side === 'BUY' ? 1 : -1,
          id: String(orderId),
          at: answeredAt,
        });
    }
    return result;
  };

  return {
    mutate: following,
    /** Looks for them in what the last reads have shown. */
    follow(): void {
      for (const order of placed.values()) {
        const read = since(order.key, order.soughtAt).at(-1);
        const isListed = read?.orders.some(({ id }) => id === order.id);
        const isClosed = isClose(order) && isFlat(read, order);
        const now = steadyNow();
        if (isListed || isClosed || now > order.answeredAt + rithmicLate.answerDate) forget(order);
        else if (
          !order.isSought &&
          (read?.ordersReady || now > order.soughtAt + rithmicEvery.unreadHistory)
        ) {
          Object.assign(order, { soughtAt: read?.begun ?? now, isSought: true });
          const end = () => {
            order.isSought = false;
          };
          seek(order).then(end, end);
        }
      }
    },
  };
}
