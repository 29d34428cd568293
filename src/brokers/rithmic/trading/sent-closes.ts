import { pause } from '../../../shell/abortable';
import { createPastMoments } from '../../../shell/past-moments';
import { steadyNow } from '../../../shell/steady-clock';
import { isRecord } from '../../../shell/values/records';
import type { AccountKey } from '../../../trading/accounts/account-key';
import {
  type RithmicAction,
  type RithmicOrderRow,
  type RithmicPosition,
  rithmicExpiry,
  rithmicOrderType,
  rithmicSide,
} from '../rows';
import { rithmicLate, rithmicPromise } from '../times';
import type { ActionBody } from './mutate';
import { holding, type RithmicSnapshot, type TradingConnection } from './state';

/** A request against a whole position, as all windows know it. */
export interface SentClose {
  action: RithmicAction;
  body: ActionBody;
  /** The position that an automatic one was to close: it leaves on a new read. */
  held?: Pick<RithmicPosition, 'quantity' | 'entryPrice'>;
  /** When it left first, and when the relay answered it, by the steady clock. */
  sentAt: number;
  answeredAt?: number;
  /** The relay has taken it: what it answers from then on is that same answer. */
  isTaken?: boolean;
  orderId?: number | string;
  /** Rithmic has refused or cancelled its order: it can do nothing more. */
  isLost?: boolean;
  /**
   * Such orders of the closes before it, which aren't its own. Nothing while the order of an earlier one may still come: then
   * nobody can tell them apart.
   */
  lost?: readonly string[];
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

/** When a close left, by this computer's clock as it is set now: Rithmic's dates are those of another one. */
export const leftOn = ({ sentAt }: SentClose): number => Date.now() - (steadyNow() - sentAt);

/**
 * What a close has placed, among the rows of a list or of the history: the order that the relay has named, or, where it has
 * named none that Rithmic knows, what came after the request and takes off just what was held.
 */
export function ordersOf(
  sent: SentClose,
  shown: readonly RithmicSnapshot[],
  rows: readonly RithmicOrderRow[],
): RithmicOrderRow[] {
  const { action, body, held, orderId, lost } = sent;
  const named = rows.filter(({ id }) => id === String(orderId));
  if (named.length) return named;
  const expiry = rithmicExpiry(body.symbol);
  const { quantity = 0 } = held ?? holding(shown[0], expiry).position ?? {};
  const size = Math.abs(quantity) * (action === 'reverse' ? 2 : 1);
  return rows.filter(
    row =>
      rithmicExpiry(row.symbol) === expiry &&
      rithmicOrderType(row.type) === 'MKT' &&
      rithmicSide(row.side) === (quantity > 0 ? 'SELL' : 'BUY') &&
      row.quantity === size &&
      !lost?.includes(row.id) &&
      (row.time ?? 0) >= leftOn(sent) - rithmicLate.clock,
  );
}

/**
 * Whether the reads since a close show its end: no position, another one, or one that has lost all that the close was to
 * take. What has been added to a position isn't the close's, and may be left when that has traded.
 */
export function hasEnded({ body, held }: SentClose, shown: readonly RithmicSnapshot[]): boolean {
  const positions = shown.map(snapshot => holding(snapshot, rithmicExpiry(body.symbol)).position);
  let before = held ?? positions[0];
  let left = Math.abs(before?.quantity ?? 0);
  for (const now of positions) {
    if (!now || !before || now.quantity * before.quantity < 0) return true;
    const growth = Math.abs(now.quantity) - Math.abs(before.quantity);
    if (growth <= 0 && now.entryPrice !== before.entryPrice) return true;
    left += Math.min(0, growth);
    if (left <= 0) return true;
    before = now;
  }
  return false;
}

/** Keeps the last close of each contract where all windows of the session find it. */
export function createSentCloses({ session }: Pick<TradingConnection, 'session'>) {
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
        values => {
          const sent = parse(values[name]);
          if (own.get(name) === known) own.set(name, { sent, isSaved: true });
          return sent;
        },
        () => known?.sent,
      );
      return Promise.race([stored, pause(rithmicPromise.storage).then(() => known?.sent)]);
    },
    /** The accounts and expiries whose last close this window knows, and no read has ended yet. */
    open: (): [key: AccountKey, expiry: string][] =>
      [...own].flatMap(([name, { sent }]) => {
        const end = name.lastIndexOf(':');
        return sent ? [[name.slice(prefix.length, end), name.slice(end + 1)]] : [];
      }),
  };
}
