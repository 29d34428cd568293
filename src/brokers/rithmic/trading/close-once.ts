import { pause } from '../../../shell/abortable';
import { steadyNow } from '../../../shell/steady-clock';
import type { AccountKey } from '../../../trading/accounts/account-key';
import { accepted, refused } from '../../../trading/action-result';
import { newTicket } from '../relay';
import { rithmicExpiry, rithmicStatus } from '../rows';
import { rithmicEvery, rithmicLate } from '../times';
import type { Mutate } from './mutate';
import { orderInHistory } from './reads';
import { createSentCloses, hasEnded, type SentClose } from './sent-closes';
import { holding, type RithmicSnapshot, type RithmicState, type TradingConnection } from './state';
import { closes } from './watched-closes';

/** Why nothing else takes from a position that is being closed. */
export const closingText = 'Cette position vient d’être fermée ou inversée. Vérifie-la avant de recommencer.';

const alreadySent =
  'Fermeture déjà transmise à Rithmic, qui ne l’a pas encore exécutée. Si la position reste ouverte, ferme-la dans Rithmic Trader Pro.';

/** Whether a close may still trade. `shown` are the reads begun since it left; `isKnown` tells that its relay still runs. */
function isUnderWay(
  { sentAt, answeredAt, tries, body }: SentClose,
  shown: readonly RithmicSnapshot[],
  isKnown: boolean,
): boolean {
  const positions = shown.map(snapshot => holding(snapshot, rithmicExpiry(body.symbol)).position);
  const [first] = positions;
  // A smaller position at the same price is what the close has left of it so far.
  const side = Math.sign(body.positionQuantity ?? first?.quantity ?? 0);
  const isSame = positions.every(
    now => now && Math.sign(now.quantity) === side && now.entryPrice === first!.entryPrice,
  );
  // An answered one ends by time, or no close would leave for as long as nothing can be read.
  if (answeredAt !== undefined) return isSame && steadyNow() < answeredAt + rithmicLate.close;
  const limit = tries < 2 && isKnown ? rithmicLate.unansweredClose : rithmicLate.close;
  return isSame && !shown.some(({ begun }) => begun >= sentAt + limit);
}

/**
 * Whether an automatic close leaves a position to an earlier one that a click would take for over. Nobody watches its
 * repetitions, and a second close turns the position: while the relay lasts, time ends no automatic one. What a click has
 * sent, or an earlier start of the relay has taken, gets the longest time that a close may need.
 */
function isLeftTo({ action, body, isTaken, answeredAt = 0 }: SentClose, isKnown: boolean): boolean {
  if (action === 'reverse') return false;
  if (isKnown && body.auto) return true;
  return isTaken === true && steadyNow() < answeredAt + rithmicLate.unansweredClose;
}

/**
 * Closes a position once, from however many windows. The relay reads the position and then trades against it, so a
 * second close beside the first would open the other side. A repeated one therefore leaves under the first ticket: a
 * relay that knows it gives its first answer, and does nothing more. One that has started since knows no ticket.
 */
export function closingOnce(
  mutate: Mutate,
  state: Pick<RithmicState, 'account' | 'fresh' | 'since' | 'refresh'>,
  connection: Pick<TradingConnection, 'session' | 'relays' | 'orders'>,
) {
  const { note, last, open } = createSentCloses(connection);
  const relayOf = (key: AccountKey) =>
    connection.relays().find(({ port }) => port === state.account(key)?.port)?.code;
  const isKnown = (key: AccountKey, { relay }: SentClose) => relay === relayOf(key);

  /** The last close of a contract that no read has ended: once one does, no window holds to it. */
  async function standing(key: AccountKey, symbol: string | undefined): Promise<SentClose | undefined> {
    const sent = await last(key, symbol);
    if (!sent || !hasEnded(sent, state.since(key, sent.sentAt))) return sent;
    await note(key, symbol, undefined);
    return undefined;
  }

  const mayTrade = (key: AccountKey, sent: SentClose) =>
    isUnderWay(sent, state.since(key, sent.sentAt), isKnown(key, sent));

  /** The last close of a contract, while a click may not send another. */
  async function current(key: AccountKey, symbol: string | undefined): Promise<SentClose | undefined> {
    const sent = await standing(key, symbol);
    return sent && mayTrade(key, sent) ? sent : undefined;
  }

  /** Rithmic has refused or cancelled the order of a close after its relay had taken it. */
  async function isCalledOff(key: AccountKey, { isTaken, orderId, sentAt }: SentClose): Promise<boolean> {
    if (!isTaken || orderId === undefined) return false;
    const created = Date.now() - (steadyNow() - sentAt);
    const order = await orderInHistory(connection, key, String(orderId), created, rithmicLate.answerDate);
    return ['refused', 'cancelled'].includes(rithmicStatus(order?.status) ?? '');
  }

  /** Waits for the read that shows its end. Gives what may still trade when there is none in time. */
  async function afterLast(key: AccountKey, symbol: string | undefined, until: number) {
    let sent = await current(key, symbol);
    while (sent && steadyNow() < until) {
      await Promise.all([
        Promise.race([state.refresh(key), pause(2 * rithmicEvery.endLook)]),
        pause(rithmicEvery.endLook),
      ]);
      sent = await current(key, symbol);
    }
    return sent;
  }

  const close: Mutate = async (key, action, body, left) => {
    const { symbol, auto } = body;
    const earlier = await standing(key, symbol);
    let before = earlier && mayTrade(key, earlier) ? earlier : undefined;
    if (auto && earlier && isLeftTo(earlier, isKnown(key, earlier))) before = earlier;
    if (auto && before && (await isCalledOff(key, before))) before = undefined;
    if (before && action === 'reverse' && before.action !== action) return refused(closingText);
    const isAfterReversal = before?.action === 'reverse' && action !== 'reverse';
    // A relay that has started again would trade anew, perhaps beside the order that it had sent before. The next attempt
    // looks again: a click must not wait for this one.
    if (before?.isTaken && auto && !isAfterReversal && !isKnown(key, before))
      return accepted(alreadySent, { orderId: before.orderId });
    if (before && (isAfterReversal || !isKnown(key, before))) {
      // To repeat a reversal would not close what it opens, and a relay that is gone can't be asked again. A read shows
      // the end of an answered one, or time does.
      if (before.answeredAt || !isAfterReversal)
        await afterLast(key, symbol, (before.answeredAt ?? before.sentAt) + rithmicLate.close);
      before = undefined;
    }

    const sent: SentClose = before
      ? { ...before, tries: before.tries + 1 }
      : {
          action,
          body: { ...body, ticket: newTicket() },
          held: auto ? holding(state.fresh(key), rithmicExpiry(symbol)).position : undefined,
          sentAt: steadyNow(),
          tries: 1,
          relay: relayOf(key),
        };
    await note(key, symbol, sent);
    const { isVerdict, ...result } = await mutate(key, sent.action, sent.body, left);
    if (result.outcome === 'refused') {
      // A full or a restarted relay refuses the repetition while the first request may still trade.
      if (before && (before.answeredAt || !isVerdict)) return result;
      // This one did nothing, but what it was to replace may still trade.
      await note(key, symbol, before ? undefined : earlier);
      // What the first close asked for no longer fits, so it never traded.
      return before ? close(key, action, body, left) : result;
    }
    const isNewest = async () => (await last(key, symbol))?.body.ticket === sent.body.ticket;
    const isTaken = result.outcome === 'accepted';
    if (!result.unanswered && !sent.isTaken && (await isNewest()))
      await note(key, symbol, { ...sent, answeredAt: steadyNow(), isTaken, orderId: result.orderId });
    return before?.isTaken && isTaken ? { ...result, text: alreadySent } : result;
  };

  const once: Mutate = async (key, action, body, left) => {
    if (closes.includes(action)) return close(key, action, body, left);
    if (action !== 'order') return mutate(key, action, body, left);
    // The reads ahead of an order show whether a close has ended: what the order opens can be left at once.
    const [result] = await Promise.all([mutate(key, action, body, left), current(key, body.symbol)]);
    return result;
  };

  return {
    mutate: once,
    /** Rithmic has refused this close after all, so the next one is no repetition. */
    async forget(key: AccountKey, symbol: string | undefined, id: string): Promise<void> {
      if (String((await last(key, symbol))?.orderId) === id) await note(key, symbol, undefined);
    },
    /** Looks whether the last reads show the end of a close, before they are forgotten. */
    follow(): void {
      for (const [key, expiry] of open()) void standing(key, expiry);
    },
    /** A close or a reversal of the contract's position may still trade. */
    isClosing: async (key: AccountKey, symbol: string): Promise<boolean> =>
      (await current(key, symbol)) !== undefined,
  };
}
