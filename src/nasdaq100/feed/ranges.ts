import { finvizHeatmapSessionDate } from '../../providers/finviz/minute-returns/session';
import { createNasdaqFinvizExtremes, type FinvizRanges } from '../breadth/load-ranges';

/** Keeps the ranges of the index for the breadth strip. */
export interface RangeKeeper {
  readonly ranges: FinvizRanges;
  readonly loading: boolean;
  /** Loads what is due for the quotes of a time. */
  refresh(access: string, observedAt: number): void;
  /** The next refresh loads whatever is missing, without a wait. */
  hurry(): void;
  stop(): void;
  /** Forgets the ranges: they came with another access. */
  reset(): void;
}

const interval = 30 * 60_000;

/** Makes the keeper of one view. */
export function createRangeKeeper(symbols: readonly string[], changed: () => void): RangeKeeper {
  const loader = createNasdaqFinvizExtremes();
  let ranges: FinvizRanges = new Map();
  let job: AbortController | undefined;
  let dueAt = 0;
  let session: string | undefined;

  function stop(): void {
    job?.abort();
    job = undefined;
  }

  async function load(access: string, observedAt: number): Promise<void> {
    const own = new AbortController();
    job = own;
    const take = (found: FinvizRanges) => {
      if (job !== own) return;
      ranges = found;
      changed();
    };
    const onQuota = (retryAt: number) => {
      if (job === own) dueAt = retryAt;
    };
    const request = { symbols, observedAt, signal: own.signal, onPartial: take, onQuota };
    // The strip tells by its counts what is missing.
    await loader.load(access, request).then(take, () => {});
    if (job !== own) return;
    job = undefined;
    changed();
  }

  return {
    get ranges() {
      return ranges;
    },
    get loading() {
      return job !== undefined;
    },
    refresh(access, observedAt) {
      const today = finvizHeatmapSessionDate(observedAt);
      if (today && today !== session) {
        session = today;
        stop();
        dueAt = 0;
      }
      if (job || Date.now() < dueAt) return;
      dueAt = Date.now() + interval;
      void load(access, observedAt);
    },
    hurry() {
      dueAt = 0;
    },
    stop,
    reset() {
      stop();
      ranges = new Map();
      dueAt = 0;
    },
  };
}
