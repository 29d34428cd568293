import { minute } from '../../market-time/time/clock';

/** The reads of one source: one at a time, and never before they are due. */
export interface Polling {
  /** Reads when that is due; never fails. */
  poll(): Promise<void>;
  /** Gives up the read under way; the next one is due at once. */
  restart(): void;
  /** After a spent quota: no read for these ms, and for a minute at least. */
  rest(wait?: number): void;
  isBusy(): boolean;
}

interface PolledSource {
  isOn(): boolean;
  /** From the start of a read to that of the next, in ms. */
  spacing(): number;
  /** After each wait it asks the signal whether its answer still counts. */
  read(signal: AbortSignal): Promise<void>;
  /** Hears of no read that was given up. */
  failed(error: unknown): void;
}

/** Spaces the reads of a source, however often it is asked. */
export function createPolling({ isOn, spacing, read, failed }: PolledSource): Polling {
  let due = 0;
  let running: AbortController | undefined;
  return {
    async poll() {
      if (running || !isOn() || Date.now() < due) return;
      const own = new AbortController();
      running = own;
      due = Date.now() + spacing();
      try {
        await read(own.signal);
      } catch (error) {
        if (!own.signal.aborted) failed(error);
      } finally {
        if (running === own) running = undefined;
      }
    },
    restart() {
      running?.abort();
      running = undefined;
      due = 0;
    },
    rest(wait = 0) {
      due = Date.now() + Math.max(minute, wait);
    },
    isBusy: () => running !== undefined,
  };
}
