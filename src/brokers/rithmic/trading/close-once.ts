import { pause } from '../../../shell/abortable';
import type { AccountKey } from '../../../trading/accounts/account-key';
import { refused } from '../../../trading/action-result';
import { steadyNow } from '../../lane/steady-clock';
import { newTicket } from '../relay';
import { type RithmicAction, rithmicExpiry } from '../rows';
import { closes } from './bare-position';
import type { ActionBody, Mutate } from './mutate';
import { holding, type RithmicSnapshot, type RithmicState, type TradingConnection } from './state';

/** A request against a whole position, as all windows know it. */
interface SentClose {
  action: RithmicAction;
  body: ActionBody;
  /** When it left first, and when the relay first answered it, by the steady clock. */
  sentAt: number;
  answeredAt?: number;
  tries: number;
}

/** An answered close that a read shows without effect so many ms later has come to nothing. */
const effectLimit = 10_000;
/** A relay that hasn't answered may still be at the close for so long; its first repetition asks for that answer. */
const workLimit = 60_000;

/** Why nothing else takes from a position that is being closed. */
export const closingText = 'Cette position vient d’être fermée ou inversée. Vérifie-la avant de recommencer.';

const alreadySent =
  'Fermeture déjà transmise à Rithmic, qui ne l’a pas encore exécutée. Si la position reste ouverte, ferme-la dans Rithmic Trader Pro.';

/** Whether a close may still trade. `shown` are the reads begun since it left. */
export function isUnderWay(
  { sentAt, answeredAt, tries, body }: SentClose,
  shown: readonly RithmicSnapshot[],
): boolean {
  const positions = shown.map(snapshot => holding(snapshot, rithmicExpiry(body.symbol)).position);
  const [first] = positions;
  // A smaller position at the same price is what the close has left of it so far.
  const side = Math.sign(body.positionQuantity ?? first?.quantity ?? 0);
  const isSame = positions.every(
    now => now && Math.sign(now.quantity) === side && now.entryPrice === first!.entryPrice,
  );
  const limit = answeredAt === undefined && tries < 2 ? workLimit : effectLimit;
  return isSame && !shown.some(({ begun }) => begun >= (answeredAt ?? sentAt) + limit);
}

/**
 * Closes a position once, from however many windows. The relay reads the position and then trades against it, so a
 * second close beside the first would open the other side. A repeated one therefore leaves under the first ticket: a
 * relay that knows it gives its first answer, and does nothing more.
 */
export function closingOnce(
  mutate: Mutate,
  state: Pick<RithmicState, 'since' | 'refresh'>,
  { session }: Pick<TradingConnection, 'session'>,
) {
  /** What this window has sent, should the session's storage fail. */
  const own = new Map<string, SentClose | undefined>();
  const nameOf = (key: AccountKey, symbol: string | undefined) =>
    `rithmicClose:${key}:${rithmicExpiry(symbol)}`;

  async function note(name: string, sent: SentClose | undefined): Promise<void> {
    own.set(name, sent);
    await session.set({ [name]: sent ?? null }).catch(() => {});
  }

  /** The last close of a contract, while it may still trade. */
  async function current(key: AccountKey, symbol: string | undefined): Promise<SentClose | undefined> {
    const name = nameOf(key, symbol);
    const stored = await session.get(name).then(
      values => values[name] as SentClose | null | undefined,
      () => own.get(name),
    );
    return stored && isUnderWay(stored, state.since(key, stored.sentAt)) ? stored : undefined;
  }

  const once: Mutate = async (key, action, body, left) => {
    if (!closes.includes(action)) return mutate(key, action, body, left);
    const name = nameOf(key, body.symbol);
    let last = await current(key, body.symbol);
    if (last && action === 'reverse' && last.action !== action) return refused(closingText);
    // A reversal that the relay has taken must show first: to repeat it would not close what it opens.
    while (last?.action === 'reverse' && last.answeredAt && action !== 'reverse') {
      await Promise.race([state.refresh(key), pause(500)]);
      await pause(100);
      last = await current(key, body.symbol);
    }

    const repeated = last?.action === 'reverse' && action !== 'reverse' ? undefined : last;
    const sent: SentClose = repeated
      ? { ...repeated, tries: repeated.tries + 1 }
      : { action, body: { ...body, ticket: newTicket() }, sentAt: steadyNow(), tries: 1 };
    await note(name, sent);
    const result = await mutate(key, sent.action, sent.body, left);
    if (result.outcome === 'refused') {
      await note(name, undefined);
      // What the first close asked for no longer fits, so it never traded.
      return repeated ? once(key, action, body, left) : result;
    }
    if (!result.unanswered && !sent.answeredAt && own.get(name) === sent)
      await note(name, { ...sent, answeredAt: steadyNow() });
    return repeated?.answeredAt && result.outcome === 'accepted' ? { ...result, text: alreadySent } : result;
  };

  return {
    mutate: once,
    /** A close or a reversal of the contract's position may still trade. */
    isClosing: async (key: AccountKey, symbol: string): Promise<boolean> =>
      (await current(key, symbol)) !== undefined,
  };
}
