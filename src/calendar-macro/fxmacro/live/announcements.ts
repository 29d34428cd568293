import { minute } from '../../../market-time/time/clock';
import { type AnswerRow, isToken, plainText, unixTime } from '../answer-values';
import { isSlug } from './calendar-records';
import type { CalendarReads, FxCalendarOptions } from './calendar-source';

/** For whom publications are followed. */
export interface Follower extends Pick<FxCalendarOptions, 'currencies' | 'signal' | 'onUpdate'> {
  token: string;
}

/** What becomes of the publications that the service announces, by whichever way they come. */
export interface Announcements {
  /**
   * Confirms one announced publication and takes over its value, after those announced before it. Does nothing for one
   * that isn't wanted or known already; fails when the service doesn't confirm it.
   */
  confirm(row: AnswerRow, id: unknown, follower: Follower): Promise<void>;
  /** Waits until one that is being confirmed is settled. */
  settle(id: unknown): Promise<void>;
  /** Keeps what is new and tells of it. */
  takeOver(follower: Follower): Promise<void>;
}

/** Runs a callback of somebody else, whose failure isn't ours. */
export function tell(run: () => void): void {
  try {
    run();
  } catch {}
}

/** Confirms announced publications one at a time, each once. */
export function createAnnouncements({ store, status, readValues }: CalendarReads): Announcements {
  /** Publications by their id: confirmed, being confirmed, and refused since. */
  const seen = new Set<string>();
  const pending = new Set<string>();
  const failed = new Set<string>();
  let queue: Promise<unknown> = Promise.resolve();

  async function takeOver({ onUpdate }: Follower): Promise<void> {
    status.lastUpdateAt = Date.now();
    await store.save();
    tell(() => onUpdate?.());
  }

  return {
    takeOver,
    async settle(id) {
      if (pending.has(plainText(id))) await queue;
    },
    async confirm(row, id, follower) {
      const { currencies, token, signal } = follower;
      const currency = plainText(row.currency).toUpperCase();
      const { indicator } = row;
      const time = unixTime(row.timestamp);
      if (!isToken(id, 999) || !id || !currencies.includes(currency) || !isSlug(indicator)) return;
      if (seen.has(id) || pending.has(id) || (time && time > Date.now() + minute)) return;

      pending.add(id);
      const work = async () => {
        try {
          signal?.throwIfAborted();
          await readValues(currency, indicator, token, signal);
          signal?.throwIfAborted();
          seen.add(id);
          const [oldest] = seen;
          if (seen.size > 1000) seen.delete(oldest);
          failed.delete(id);
          // A stream that is opened again starts before the first publication that wasn't confirmed.
          if (!failed.size) store.lastEventId = id;
          await takeOver(follower);
        } catch (error) {
          failed.add(id);
          throw error;
        } finally {
          pending.delete(id);
        }
      };
      const result = queue.then(work);
      queue = result.catch(() => {});
      await result;
    },
  };
}
