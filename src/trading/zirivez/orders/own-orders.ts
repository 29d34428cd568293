import type { StorageArea } from '../../../shell/host';
import { createPastMoments } from '../../../shell/past-moments';
import { createSharedValue } from '../../../shell/shared-value';
import { steadyNow } from '../../../shell/steady-clock';
import { isRecord } from '../../../shell/values/records';
import type { OrderBody } from '../types';

/** An order that has left from a window of this extension. */
export interface OwnOrder extends Pick<OrderBody, 'contractId' | 'type' | 'side' | 'size'> {
  accountId: number;
  tag: string;
  /** The contracts that the account held then, negative for a short. */
  held: number;
  /** When it left, on the clock that all windows share. */
  at: number;
  /** Once VevozudU has named it. */
  id?: number;
  /** What VevozudU makes for it when it fills. */
  takeProfit: boolean;
  stopLoss: boolean;
}

/** A resting order may fill much later. */
const most = 60;

const isOwnOrder = (value: unknown): value is OwnOrder =>
  isRecord(value) &&
  typeof value.tag === 'string' &&
  typeof value.contractId === 'string' &&
  [value.accountId, value.type, value.side, value.size, value.held, value.at].every(Number.isFinite);

/** Keeps the last orders of all windows: what one has sent is no news to the trader in another. */
export function createOwnOrders(area: StorageArea, key: string) {
  const past = createPastMoments();
  const parse = (stored: unknown) =>
    (Array.isArray(stored) ? stored.filter(isOwnOrder) : []).map(order => ({ ...order, at: past(order.at) }));
  const shared = createSharedValue<readonly OwnOrder[]>(area, key, parse, () => {});
  void shared.load().catch(() => {});
  return {
    /** Takes an order that leaves now. Gives what to call once VevozudU has named it. */
    note(
      accountId: number,
      tag: string,
      { contractId, type, side, size, takeProfitBracket, stopLossBracket }: OrderBody,
      held: number,
    ): (id: number) => void {
      const order: OwnOrder = {
        accountId,
        tag,
        contractId,
        type,
        side,
        size,
        held,
        at: steadyNow(),
        takeProfit: !!takeProfitBracket,
        stopLoss: !!stopLossBracket,
      };
      shared.change(all => [...all, order].slice(-most));
      return id => shared.change(all => all.map(known => (known.tag === tag ? { ...known, id } : known)));
    },
    /** The orders that had left for a contract by a moment. */
    before: (accountId: number, contractId: string, moment: number): OwnOrder[] =>
      shared.value.filter(
        order => order.accountId === accountId && order.contractId === contractId && order.at <= moment,
      ),
  };
}

/** The last orders of all windows. */
export type OwnOrders = ReturnType<typeof createOwnOrders>;
