import { failureOf } from '../../../feeds/relays/relay-error';
import { withLock } from '../../../shell/locks';
import { steadyNow } from '../../../shell/steady-clock';
import { after } from '../../../shell/worker-clock';
import type { AccountKey } from '../../../trading/accounts/account-key';
import type { Dangers } from '../../../trading/dangers/dangers';
import { afterEffect } from '../../../trading/dangers/unanswered';
import type { Lanes } from '../../lane/lanes';
import { unansweredOrder } from '../../lane/unanswered';
import { type RithmicAction, type RithmicOrderRequest, rithmicExpiry } from '../rows';
import { rithmicEvery, rithmicLate, rithmicPromise } from '../times';
import { hasArrived } from './arrival';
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

/** A request that has no answer yet. */
interface Unanswered {
  key: AccountKey;
  action: RithmicAction;
  body: Request;
  sentAt: number;
  /** A read shows it, so that it can do nothing more. */
  isShown: boolean;
  /** Looks for it in the last read. */
  look(): boolean;
  /** A close or a cancel has left since. */
  isPassed: boolean;
  /** It has lost the account's turn, and may still take effect. */
  isLate: boolean;
  /** When it ended, and whether the relay said what became of it. */
  endedAt: number;
  isAnswered: boolean;
  giveUp(): void;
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

  function warnOf(row: Unanswered, wait = 0): void {
    const { key, action, body, sentAt } = row;
    const { symbol, side, quantity, protect, trigger } = body;
    if (action !== 'order' && action !== 'reverse') return;
    const protects = protect ? (trigger ? 'SL' : 'TP') : undefined;
    const danger = {
      account: key,
      name: `unanswered ${sentAt}`,
      text: unansweredOrder({ about: aboutOf(key, symbol), side, quantity, protects }),
      stands() {
        if (steadyNow() >= row.endedAt + afterEffect) return false;
        if (!row.isPassed) return !row.isAnswered && !row.look();
        // An empty account says nothing of an order that the relay may still be holding.
        return !row.isAnswered || isOccupied(key, symbol);
      },
    };
    dangers.watch(danger, wait);
  }

  /** Another window has a late request on this account. */
  const isElsewhere = (key: AccountKey): Promise<boolean> =>
    has(key) ? Promise.resolve(false) : withLock(lockOf(key), () => false, { whenTaken: () => true });

  async function warnOfOthers(key: AccountKey, symbol: string | undefined): Promise<void> {
    if (!(await isElsewhere(key))) return;
    let endedAt = Number.POSITIVE_INFINITY;
    const danger = {
      account: key,
      name: `overdue ${rithmicExpiry(symbol)}`,
      text: unansweredOrder({ about: aboutOf(key, symbol) }),
      stands: () => steadyNow() < endedAt + afterEffect && (endedAt > steadyNow() || isOccupied(key, symbol)),
    };
    dangers.watch(danger, 0);
    await withLock(lockOf(key), () => {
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
      for (const row of waiting) {
        if (row.key !== key) continue;
        if (!row.isShown) {
          row.isPassed = true;
          warnOf(row);
        }
        row.giveUp();
      }
    },
    /**
     * The relay's answer. Unless a close passes it, an order's is awaited to the end: a slow order is not an unknown
     * one. A close that has no answer in time is repeated instead.
     */
    answer<Reply>(key: AccountKey, action: RithmicAction, body: Request, request: Promise<Reply>) {
      const giveBack = lanes.giveBack(key);
      const passAt = steadyNow() + rithmicPromise.answer;
      const held = () => holding(state.fresh(key), rithmicExpiry(body.symbol));
      const before = holding(state.read(key), rithmicExpiry(body.symbol));
      return new Promise<Reply>((resolve, reject) => {
        const row: Unanswered = {
          key,
          action,
          body,
          sentAt: steadyNow(),
          isShown: false,
          isPassed: false,
          look() {
            const now = state.fresh(key) && held();
            const hasTurned = () => now?.position?.quantity === -(before.position?.quantity ?? Number.NaN);
            row.isShown ||=
              now !== undefined && (action === 'reverse' ? hasTurned() : hasArrived(body, before, now));
            return row.isShown;
          },
          isLate: false,
          endedAt: Number.POSITIVE_INFINITY,
          isAnswered: false,
          giveUp: () => reject(new Overdue()),
        };
        let stop = after(rithmicLate.order, look);
        function look(): void {
          if (!(action === 'order' && row.look()) && (steadyNow() < passAt || isAgainst(key, action, body))) {
            stop = after(rithmicEvery.answerLook, look);
            return;
          }
          row.isLate = !row.isShown;
          // The other windows see the lock before they get the account's turn.
          if (row.isLate) void withLock(lockOf(key), () => request.then(end, end));
          giveBack();
          if (action === 'flat' || action === 'flat-protected') row.giveUp();
        }
        const end = () => {};
        function ended(isAnswered: boolean): void {
          stop();
          waiting.delete(row);
          Object.assign(row, { endedAt: steadyNow(), isAnswered });
          if (row.isLate) void state.wrote(key);
        }
        waiting.add(row);
        warnOf(row, rithmicPromise.answer);
        request.then(
          reply => {
            ended(true);
            resolve(reply);
          },
          error => {
            ended(failureOf(error).rejected === true);
            reject(error);
          },
        );
      });
    },
  };
}

/** The unanswered requests of the Rithmic accounts. */
export type OverdueRequests = ReturnType<typeof createOverdue>;
