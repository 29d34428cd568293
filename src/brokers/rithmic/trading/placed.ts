import type { AccountKey } from '../../../trading/accounts/account-key';
import type { ActionResult } from '../../../trading/action-result';
import type { Dangers } from '../../lane/dangers';
import { type LateRefusal, tellLateRefusal } from '../../lane/refused-later';
import { steadyNow } from '../../lane/steady-clock';
import { type RithmicAction, rithmicExpiry } from '../rows';
import { closes } from './bare-position';
import type { Mutate } from './mutate';
import { holding, type RithmicSnapshot, type RithmicState, type TradingConnection } from './state';

/** How far from its answer the history may date an order, in ms. */
const dateSpread = 600_000;
/** How long the history may take to tell of an order, in ms. */
const historyLag = 30_000;

/** What places an order at Rithmic. */
const placing: readonly RithmicAction[] = ['order', ...closes];

/** An order that the relay has accepted. */
export interface Placed {
  key: AccountKey;
  id: string;
  action: RithmicAction;
  symbol?: string;
  protects?: LateRefusal['protects'];
  /** By this computer's clock, and by the steady one. */
  time: number;
  answeredAt: number;
  /** When the last read began that it was looked for in. */
  soughtAt: number;
}

/** Who hears of a refusal. */
interface PlacedListeners {
  report(result: ActionResult): void;
  refused(order: Placed): void;
}

const isClose = ({ action }: Placed) => action === 'flat' || action === 'flat-protected';
const isFlat = (read: RithmicSnapshot | undefined, { symbol }: Placed) =>
  read !== undefined && !holding(read, rithmicExpiry(symbol)).position;

/**
 * Follows the orders that the relay has accepted until a read lists them: Rithmic may refuse them behind it. One that
 * isn't among the open orders has filled or ended, which only the history tells.
 */
export function followingPlaced(
  mutate: Mutate,
  { account, since }: Pick<RithmicState, 'account' | 'since'>,
  connection: Pick<TradingConnection, 'orders'>,
  dangers: Pick<Dangers, 'watch'>,
  { report, refused }: PlacedListeners,
) {
  /** By the account and the id: a repeated close is one order. */
  const placed = new Map<string, Placed>();
  const forget = ({ key, id }: Placed) => placed.delete(`${key} ${id}`);

  async function seek(order: Placed): Promise<void> {
    const { key, id, symbol, protects, time } = order;
    const { orders } = await connection.orders(key, time - dateSpread, time + dateSpread);
    const row = orders?.find(row => row.id === id);
    const isRefused = /reject|rejet|refus/i.test(row?.status ?? '');
    if ((row?.filled || isRefused) && !forget(order)) return;
    if (row?.filled || !isRefused) return;
    refused(order);
    const about = `${account(key)?.label} · ${symbol}`;
    tellLateRefusal(dangers, report, {
      account: key,
      id,
      about,
      reason: 'refusé par Rithmic.',
      protects,
      closes: isClose(order),
    });
  }

  const following: Mutate = async (key, action, body, left) => {
    const begun = steadyNow();
    const result = await mutate(key, action, body, left);
    const { outcome, orderId, responseMs = 0 } = result;
    if (placing.includes(action) && outcome === 'accepted' && orderId) {
      const answeredAt = begun + responseMs;
      const { symbol, protect, trigger } = body;
      const protects = protect ? (trigger ? 'SL' : 'TP') : undefined;
      const about = { key, id: String(orderId), action, symbol, protects } as const;
      placed.set(`${key} ${orderId}`, { ...about, time: Date.now(), answeredAt, soughtAt: answeredAt });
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
        if (isListed || isClosed || steadyNow() > order.answeredAt + historyLag) forget(order);
        else if (read?.ordersReady) {
          order.soughtAt = read.begun;
          seek(order).catch(() => {});
        }
      }
    },
  };
}
