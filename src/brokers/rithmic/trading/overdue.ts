import { failureOf } from '../../../feeds/relays/relay-error';
import { after } from '../../../shell/worker-clock';
import type { AccountKey } from '../../../trading/accounts/account-key';
import type { Dangers } from '../../lane/dangers';
import { type RithmicAction, type RithmicOrderRequest, rithmicExpiry } from '../rows';
import { hasArrived } from './arrival';
import { holding, type RithmicSnapshot, type RithmicState } from './state';

/** How long a close may take to show before it counts as lost. */
export const closePatience = 12_000;
/** How long an order that opens or adds may keep the account's closes waiting. */
const entryPatience = 5000;
/** After this a close that waits looks whether a read shows the order: what has arrived can't follow the close. */
const answerPatience = 2000;
const lookEvery = 250;
/** For how long after its request has ended an order is named as the possible cause of what the account holds. */
const afterEffect = 30_000;

/** Why nothing but a close or a cancel leaves. */
export const overdueText =
  'Une demande Rithmic attend encore sa réponse. Vérifie le compte avant un nouvel ordre.';

/** A request is still on the wire, but a close no longer waits for it. */
export class Overdue extends Error {}

/** As much of a request as tells what it may do to a position. */
export type Request = Partial<Pick<RithmicOrderRequest, 'symbol' | 'side' | 'quantity' | 'protect'>>;

/**
 * Lets a close pass a request that the relay doesn't answer. Until that request has ended the account takes no new
 * order, and a line says that it may still fill.
 */
export function createOverdue(
  state: RithmicState,
  isExiting: (key: AccountKey) => boolean,
  dangers: Pick<Dangers, 'watch'>,
) {
  const passed = new Map<Promise<unknown>, AccountKey>();

  /** Endless for a plain order against the position: filled after the close, it would open the other side. */
  function patienceFor(key: AccountKey, action: RithmicAction, { symbol, side, protect }: Request) {
    if (action !== 'order' || protect) return closePatience;
    const held = holding(state.read(key), rithmicExpiry(symbol)).position?.quantity ?? 0;
    return held * (side === 'BUY' ? 1 : -1) < 0 ? Number.POSITIVE_INFINITY : entryPatience;
  }

  function pass(
    key: AccountKey,
    action: RithmicAction,
    { symbol }: Request,
    request: Promise<unknown>,
  ): void {
    let endedAt = Number.POSITIVE_INFINITY;
    let isAnswered = false;
    function ended(answered: boolean): void {
      isAnswered = answered;
      endedAt = Date.now();
      passed.delete(request);
      void state.wrote(key);
    }
    function mayFill(): boolean {
      // An empty account says nothing of an order that the relay may still be holding.
      if (!isAnswered) return true;
      const snapshot = state.fresh(key);
      const { position, orders } = holding(snapshot, rithmicExpiry(symbol));
      return !snapshot || position !== undefined || orders.length > 0;
    }
    passed.set(request, key);
    request.then(
      () => ended(true),
      error => ended(failureOf(error).rejected === true),
    );
    if (action !== 'order' && action !== 'reverse') return;
    const danger = {
      account: key,
      name: `overdue ${rithmicExpiry(symbol)}`,
      text: `${state.account(key)?.label} · ${symbol} · Un ordre resté sans réponse peut s’exécuter après la fermeture ou l’annulation. Vérifie la position et les ordres.`,
      stands: () => passed.has(request) || (Date.now() < endedAt + afterEffect && mayFill()),
    };
    dangers.watch(danger, 0);
  }

  return {
    /** A request that a close has passed is still on the wire. */
    has: (key: AccountKey): boolean => [...passed.values()].includes(key),
    /** The relay's answer. Without a close that waits it is awaited to the end: a slow order is not an unknown one. */
    answer<Reply>(key: AccountKey, action: RithmicAction, body: Request, request: Promise<Reply>) {
      const passAt = Date.now() + patienceFor(key, action, body);
      const held = (snapshot: RithmicSnapshot | undefined) => holding(snapshot, rithmicExpiry(body.symbol));
      const before = held(state.read(key));
      return new Promise<Reply>((resolve, reject) => {
        let stop = after(answerPatience, look);
        function look(): void {
          const now = state.fresh(key);
          const isShown = action === 'order' && now !== undefined && hasArrived(body, before, held(now));
          if (!isExiting(key) || (!isShown && Date.now() < passAt)) {
            stop = after(lookEvery, look);
            return;
          }
          if (!isShown) pass(key, action, body, request);
          reject(new Overdue());
        }
        request.then(resolve, reject).finally(() => stop());
      });
    },
  };
}

/** The unanswered requests of the Rithmic accounts. */
export type OverdueRequests = ReturnType<typeof createOverdue>;
