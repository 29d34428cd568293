import { pause } from '../../../shell/abortable';
import { createPastMoments } from '../../../shell/past-moments';
import { steadyNow } from '../../../shell/steady-clock';
import { isRecord } from '../../../shell/values/records';
import type { AccountKey } from '../../../trading/accounts/account-key';
import { refused } from '../../../trading/action-result';
import { newTicket } from '../relay';
import { type RithmicAction, rithmicExpiry } from '../rows';
import { rithmicEvery, rithmicLate, rithmicPromise } from '../times';
import type { ActionBody, Mutate } from './mutate';
import { holding, type RithmicSnapshot, type RithmicState, type TradingConnection } from './state';
import { closes } from './watched-closes';

/** Why nothing else takes from a position that is being closed. */
export const closingText = 'Cette position vient d’être fermée ou inversée. Vérifie-la avant de recommencer.';

const alreadySent =
  'Fermeture déjà transmise à Rithmic, qui ne l’a pas encore exécutée. Si la position reste ouverte, ferme-la dans Rithmic Trader Pro.';

/** A request against a whole position, as all windows know it. */
interface SentClose {
  action: RithmicAction;
  body: ActionBody;
  /** When it left first, and when the relay answered it, by the steady clock. */
  sentAt: number;
  answeredAt?: number;
  /** The relay has taken it: what it answers from then on is that same answer. */
  isTaken?: boolean;
  orderId?: number | string;
  tries: number;
  /** The code of the relay that got it: each start brings another. */
  relay?: string;
}

const prefix = 'rithmicClose:';

const isClose = (stored: unknown): stored is SentClose =>
  isRecord(stored) &&
  isRecord(stored.body) &&
  Number.isFinite(stored.sentAt) &&
  Number.isFinite(stored.tries);

/** The last close of each contract, kept where all windows of the session find it. */
function createSentCloses({ session }: Pick<TradingConnection, 'session'>) {
  /** What this window knows, and whether the storage has it too. */
  const own = new Map<string, { sent?: SentClose; isSaved: boolean }>();
  const nameOf = (key: AccountKey, symbol: string | undefined) => `${prefix}${key}:${rithmicExpiry(symbol)}`;
  const past = createPastMoments();
  function parse(stored: unknown): SentClose | undefined {
    if (!isClose(stored)) return undefined;
    const { sentAt, answeredAt } = stored;
    return { ...stored, sentAt: past(sentAt), answeredAt: answeredAt && past(answeredAt) };
  }
  // What lies ahead is found now, not by the click that it would then hold back.
  void session.get(null).then(
    all => {
      for (const [name, stored] of Object.entries(all)) if (name.startsWith(prefix)) parse(stored);
    },
    () => {},
  );

  return {
    async note(key: AccountKey, symbol: string | undefined, sent: SentClose | undefined): Promise<void> {
      const name = nameOf(key, symbol);
      const record = { sent, isSaved: false };
      own.set(name, record);
      const saved = session.set({ [name]: sent ?? null }).then(
        () => void (record.isSaved = true),
        () => {},
      );
      await Promise.race([saved, pause(rithmicPromise.storage)]);
    },
    async last(key: AccountKey, symbol: string | undefined): Promise<SentClose | undefined> {
      const name = nameOf(key, symbol);
      const known = own.get(name);
      if (known && !known.isSaved) return known.sent;
      const stored = session.get(name).then(
        values => parse(values[name]),
        () => known?.sent,
      );
      return Promise.race([stored, pause(rithmicPromise.storage).then(() => known?.sent)]);
    },
  };
}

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
 * Closes a position once, from however many windows. The relay reads the position and then trades against it, so a
 * second close beside the first would open the other side. A repeated one therefore leaves under the first ticket: a
 * relay that knows it gives its first answer, and does nothing more. One that has started since knows no ticket.
 */
export function closingOnce(
  mutate: Mutate,
  state: Pick<RithmicState, 'account' | 'since' | 'refresh'>,
  connection: Pick<TradingConnection, 'session' | 'relays'>,
) {
  const { note, last } = createSentCloses(connection);
  const relayOf = (key: AccountKey) =>
    connection.relays().find(({ port }) => port === state.account(key)?.port)?.code;
  const isKnown = (key: AccountKey, { relay }: SentClose) => relay === relayOf(key);

  /** The last close of a contract, while it may still trade. Once a read shows its end, no window holds to it. */
  async function current(key: AccountKey, symbol: string | undefined): Promise<SentClose | undefined> {
    const sent = await last(key, symbol);
    if (!sent || isUnderWay(sent, state.since(key, sent.sentAt), isKnown(key, sent))) return sent;
    await note(key, symbol, undefined);
    return undefined;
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
    const { symbol } = body;
    let before = await current(key, symbol);
    if (before && action === 'reverse' && before.action !== action) return refused(closingText);
    const isAfterReversal = before?.action === 'reverse' && action !== 'reverse';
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
          sentAt: steadyNow(),
          tries: 1,
          relay: relayOf(key),
        };
    await note(key, symbol, sent);
    const { isVerdict, ...result } = await mutate(key, sent.action, sent.body, left);
    if (result.outcome === 'refused') {
      // A full or a restarted relay refuses the repetition while the first request may still trade.
      if (before && (before.answeredAt || !isVerdict)) return result;
      await note(key, symbol, undefined);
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
    /** A close or a reversal of the contract's position may still trade. */
    isClosing: async (key: AccountKey, symbol: string): Promise<boolean> =>
      (await current(key, symbol)) !== undefined,
  };
}
