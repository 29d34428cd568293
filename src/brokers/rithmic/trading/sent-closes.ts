import { pause } from '../../../shell/abortable';
import { createPastMoments } from '../../../shell/past-moments';
import { isRecord } from '../../../shell/values/records';
import type { AccountKey } from '../../../trading/accounts/account-key';
import { type RithmicAction, rithmicExpiry } from '../rows';
import { rithmicPromise } from '../times';
import type { ActionBody } from './mutate';
import type { TradingConnection } from './state';

/** A request against a whole position, as all windows know it. */
export interface SentClose {
  action: RithmicAction;
  body: ActionBody;
  /** When it left first, and when the relay first answered it, by the steady clock. */
  sentAt: number;
  answeredAt?: number;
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
        values => parse(values[name]),
        () => known?.sent,
      );
      return Promise.race([stored, pause(rithmicPromise.storage).then(() => known?.sent)]);
    },
  };
}
