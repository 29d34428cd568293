import { failureOf } from '../../../feeds/relays/relay-error';
import { withLock } from '../../../shell/locks';
import { steadyNow } from '../../../shell/steady-clock';
import { after } from '../../../shell/worker-clock';
import type { AccountKey } from '../../../trading/accounts/account-key';
import type { ContractHolding, HeldOrder } from '../../../trading/dangers/contract-holding';
import type { Dangers } from '../../../trading/dangers/dangers';
import { afterEffect } from '../../../trading/dangers/unanswered';
import type { Lanes } from '../../lane/lanes';
import { unansweredOrder } from '../../lane/unanswered';
import { type RithmicAction, type RithmicOrderRequest, rithmicExpiry } from '../rows';
import { rithmicEvery, rithmicLate, rithmicPromise } from '../times';
import { holding, type RithmicState } from './state';

/** Why nothing but a close or a cancel leaves. */
export const overdueText =
  'Une demande Rithmic attend encore sa réponse. Vérifie le compte avant un nouvel ordre.';

/** A request is still on the wire, but nothing waits for it any more. */
export class Overdue extends Error {}

/** As much of a request as tells what it may do to a position. */
export type Request = Partial<
  Pick<RithmicOrderRequest, 'symbol' | 'side' | 'type' | 'quantity' | 'protect' | 'trigger'>
>;

/**
 * Whether an order that hasn't been answered shows in what the account holds: it rests, or it has filled. A position
 * that changed while an earlier order left the list proves nothing.
 */
function hasArrived(
  { side, quantity = 0 }: Partial<Pick<RithmicOrderRequest, 'side' | 'quantity'>>,
  before: ContractHolding,
  now: ContractHolding,
): boolean {
  const isListed = (id: HeldOrder['id'], { orders }: ContractHolding) =>
    orders.some(order => order.id === id);
  if (
    now.orders.some(
      order => !isListed(order.id, before) && order.side === side && order.quantity === quantity,
    )
  )
    return true;
  const change = (now.position?.quantity ?? 0) - (before.position?.quantity ?? 0);
  const isFilled = change !== 0 && change === (side === 'BUY' ? quantity : -quantity);
  return isFilled && before.orders.every(({ id }) => isListed(id, now));
}

/** A request that has no answer yet. */
interface Unanswered {
  key: AccountKey;
  /** It has lost the account's turn, and may still take effect. */
  isLate: boolean;
  /** A close or a cancel leaves now. */
  pass(): void;
}

/**
 * Lets closes pass a request that the relay doesn't answer: it soon gives the account's turn back. Until it has ended
 * the account takes no new order in any window, and a line says that it may still fill.
 */
export function createOverdue(
  state: RithmicState,
  lanes: Pick<Lanes, 'giveBack'>,
  dangers: Pick<Dangers, 'watch'>,
) {
  const waiting = new Set<Unanswered>();
  const lockOf = (key: AccountKey) => `rithmic unanswered:${key}`;
  /** Held beside it for what may still open a position: a close that comes late opens none. */
  const entryLockOf = (key: AccountKey) => `${lockOf(key)}:entry`;
  const has = (key: AccountKey): boolean => [...waiting].some(row => row.key === key && row.isLate);

  /** Filled after a close, a plain order against the position would open the other side: no close passes it. */
  function isAgainst(key: AccountKey, action: RithmicAction, { symbol, side, protect }: Request): boolean {
    if (action !== 'order' || protect) return false;
    const held = holding(state.read(key), rithmicExpiry(symbol)).position?.quantity ?? 0;
    return held * (side === 'BUY' ? 1 : -1) < 0;
  }

  const aboutOf = (key: AccountKey, symbol: string | undefined) => `${state.account(key)?.label} · ${symbol}`;

  /** The account holds something that an order may have brought, or nobody knows. */
  function isOccupied(key: AccountKey, symbol: string | undefined): boolean {
    const snapshot = state.fresh(key);
    const { position, orders } = holding(snapshot, rithmicExpiry(symbol));
    return !snapshot || position !== undefined || orders.length > 0;
  }

  /** Another window has a late request on this account. */
  const isElsewhere = (key: AccountKey, lock = lockOf(key)): Promise<boolean> =>
    has(key) ? Promise.resolve(false) : withLock(lock, () => false, { whenTaken: () => true });

  async function warnOfOthers(key: AccountKey, symbol: string | undefined): Promise<void> {
    if (!(await isElsewhere(key, entryLockOf(key)))) return;
    let endedAt = Number.POSITIVE_INFINITY;
    const danger = {
      account: key,
      name: `overdue ${rithmicExpiry(symbol)}`,
      text: unansweredOrder({ about: aboutOf(key, symbol) }),
      stands: () => steadyNow() < endedAt + afterEffect && (endedAt > steadyNow() || isOccupied(key, symbol)),
    };
    dangers.watch(danger, 0);
    await withLock(entryLockOf(key), () => {
      endedAt = steadyNow();
    });
  }

  return {
    /** A request of this window has lost the account's turn and is still on the wire. */
    has,
    isElsewhere,
    /** A close or a cancel leaves now: whatever still waits for its answer has been passed. */
    pass(key: AccountKey, symbol: string | undefined): void {
      void warnOfOthers(key, symbol);
      for (const row of waiting) if (row.key === key) row.pass();
    },
    /**
     * The relay's answer. Unless a close passes it, an order's is awaited to the end: a slow order is not an unknown
     * one. A close that has no answer in time is repeated instead.
     */
    answer<Reply>(key: AccountKey, action: RithmicAction, body: Request, request: Promise<Reply>) {
      const { symbol, side, quantity, protect, trigger } = body;
      const giveBack = lanes.giveBack(key);
      const sentAt = steadyNow();
      const before = holding(state.read(key), rithmicExpiry(symbol));
      /** A read shows it, so that it can do nothing more. */
      let isShown = false;
      let isPassed = false;
      /** When it ended, and whether the relay said what became of it. */
      let endedAt = Number.POSITIVE_INFINITY;
      let isAnswered = false;

      function seek(): boolean {
        const snapshot = state.fresh(key);
        const now = holding(snapshot, rithmicExpiry(symbol));
        const hasTurned = () => now.position?.quantity === -(before.position?.quantity ?? Number.NaN);
        isShown ||=
          snapshot !== undefined && (action === 'reverse' ? hasTurned() : hasArrived(body, before, now));
        return isShown;
      }

      function warn(wait = 0): void {
        if (action !== 'order' && action !== 'reverse') return;
        const protects = protect ? (trigger ? 'SL' : 'TP') : undefined;
        const danger = {
          account: key,
          name: `unanswered ${sentAt}`,
          text: unansweredOrder({ about: aboutOf(key, symbol), side, quantity, protects }),
          stands() {
            if (steadyNow() >= endedAt + afterEffect) return false;
            if (!isPassed) return !isAnswered && !seek();
            // An empty account says nothing of an order that the relay may still be holding.
            return !isAnswered || isOccupied(key, symbol);
          },
        };
        dangers.watch(danger, wait);
      }

      return new Promise<Reply>((resolve, reject) => {
        const giveUp = () => reject(new Overdue());
        const row: Unanswered = {
          key,
          isLate: false,
          pass() {
            if (!isShown) {
              isPassed = true;
              warn();
            }
            giveUp();
          },
        };
        let stop = after(rithmicLate.order, look);
        function look(): void {
          const isWaiting = steadyNow() < sentAt + rithmicPromise.answer || isAgainst(key, action, body);
          if (!(action === 'order' && seek()) && isWaiting) {
            stop = after(rithmicEvery.answerLook, look);
            return;
          }
          row.isLate = !isShown;
          // The other windows see the lock before they get the account's turn.
          const isClose = action === 'flat' || action === 'flat-protected';
          const locks = isClose ? [lockOf(key)] : [lockOf(key), entryLockOf(key)];
          if (row.isLate) for (const lock of locks) void withLock(lock, () => request.then(end, end));
          giveBack();
          if (isClose) giveUp();
        }
        const end = () => {};
        function ended(isKnown: boolean): void {
          stop();
          waiting.delete(row);
          endedAt = steadyNow();
          isAnswered = isKnown;
          if (row.isLate) void state.wrote(key);
        }
        waiting.add(row);
        warn(rithmicPromise.answer);
        request.then(
          () => ended(true),
          error => ended(failureOf(error).rejected === true),
        );
        request.then(resolve, reject);
      });
    },
  };
}

/** The unanswered requests of the Rithmic accounts. */
export type OverdueRequests = ReturnType<typeof createOverdue>;
