import { pause } from '../../../shell/abortable';
import { steadyNow } from '../../../shell/steady-clock';
import type { AccountKey } from '../../../trading/accounts/account-key';
import { accepted, refused } from '../../../trading/action-result';
import { newTicket } from '../relay';
import { type RithmicOrderRow, rithmicExpiry, rithmicStatus } from '../rows';
import { rithmicEvery, rithmicLate } from '../times';
import type { Mutate } from './mutate';
import { createSentCloses, hasEnded, leftOn, ordersOf, type SentClose } from './sent-closes';
import { holding, type RithmicSnapshot, type RithmicState, type TradingConnection } from './state';
import { closes } from './watched-closes';

/** Why nothing else takes from a position that is being closed. */
export const closingText = 'Cette position vient d’être fermée ou inversée. Vérifie-la avant de recommencer.';

const alreadySent =
  'Fermeture déjà transmise à Rithmic, qui ne l’a pas encore exécutée. Si la position reste ouverte, ferme-la dans Rithmic Trader Pro.';

/** Whether a close may still trade. `shown` are the reads begun since it left; `isKnown` tells that its relay still runs. */
function isUnderWay(
  { sentAt, answeredAt, isLost, tries, body }: SentClose,
  shown: readonly RithmicSnapshot[],
  isKnown: boolean,
): boolean {
  if (isLost) return false;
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
 * repetitions, and a second close turns the position: the first gets the longest time that a close may need, from when its
 * order was last listed. What a relay that is gone hasn't taken, nobody has.
 */
function isLeftTo(sent: SentClose, shown: readonly RithmicSnapshot[], isKnown: boolean): boolean {
  const { action, isLost, isTaken, sentAt, answeredAt = sentAt } = sent;
  if (isLost || action === 'reverse' || !(isKnown || isTaken)) return false;
  const rowsOf = ({ orders }: RithmicSnapshot) => orders.map(({ row }) => row);
  const listed = shown.findLast(read => ordersOf(sent, shown, rowsOf(read)).length);
  return steadyNow() < Math.max(answeredAt, listed?.begun ?? 0) + rithmicLate.unansweredClose;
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

  /** Rithmic has refused or cancelled the orders of a close after all, so the next one is no repetition. */
  async function lose(key: AccountKey, { body }: SentClose, ids: string[]): Promise<void> {
    const sent = await last(key, body.symbol);
    if (sent && sent.body.ticket === body.ticket)
      await note(key, body.symbol, { ...sent, isLost: true, lost: [...(sent.lost ?? []), ...ids] });
  }

  /** When the history may be asked again for the order of a contract's last close. */
  const soughtFrom = new Map<string, number>();

  /** Asks the history now and then what has become of a close. No exit waits for that. */
  async function seek(key: AccountKey, expiry: string): Promise<void> {
    const name = `${key} ${expiry}`;
    const sent = await standing(key, expiry);
    const from = Math.max(soughtFrom.get(name) ?? 0, (sent?.sentAt ?? 0) + rithmicEvery.unreadHistory);
    if (!sent || sent.isLost || steadyNow() < from) return;
    soughtFrom.set(name, Number.POSITIVE_INFINITY);
    const [start, end] = [-1, 1].map(way => leftOn(sent) + way * rithmicLate.answerDate);
    const { orders = [] } = await connection.orders(key, start, end).catch(() => ({ orders: [] }));
    soughtFrom.set(name, steadyNow() + rithmicEvery.unreadHistory);
    const own = ordersOf(sent, state.since(key, sent.sentAt), orders);
    const isOff = ({ status }: RithmicOrderRow) =>
      ['refused', 'cancelled'].includes(rithmicStatus(status) ?? '');
    const ids = own.map(({ id }) => id);
    const isOwn = sent.lost !== undefined || ids.includes(String(sent.orderId));
    if (isOwn && ids.length && own.every(isOff)) await lose(key, sent, ids);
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
    if (auto && earlier && isLeftTo(earlier, state.since(key, earlier.sentAt), isKnown(key, earlier)))
      before = earlier;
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
          lost: earlier && !earlier.isLost ? undefined : (earlier?.lost ?? []),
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
    /** Rithmic has refused the order of this id, which may be that of a close. */
    async forget(key: AccountKey, symbol: string | undefined, id: string): Promise<void> {
      const sent = await last(key, symbol);
      if (sent && String(sent.orderId) === id) await lose(key, sent, [id]);
    },
    /** Looks whether the last reads show the end of a close, before they are forgotten, or the history does. */
    follow(): void {
      for (const [key, expiry] of open()) void seek(key, expiry);
    },
    /** A close or a reversal of the contract's position may still trade. */
    isClosing: async (key: AccountKey, symbol: string): Promise<boolean> =>
      (await current(key, symbol)) !== undefined,
  };
}
