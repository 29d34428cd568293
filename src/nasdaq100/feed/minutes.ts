/*
 * Fetches minute histories for companies whose change over the chosen period is missing or lags
 * behind the quotes, and hands them to `take`. `refresh` decides whether a load is due, and `load`
 * carries it out and sets the next due time on failure. One load runs at a time: `job` holds its
 * controller, and a load that no longer owns `job` changes nothing.
 */
import {
  createFinvizHeatmapHistory,
  type MinuteHistories,
} from '../../providers/finviz/minute-returns/history';
import { finvizHeatmapSessionDate } from '../../providers/finviz/minute-returns/session';
import { ServiceError, type ServiceErrorKind } from '../../shell/net/service-error';
import type { PeriodKey } from '../periods';
import type { NasdaqQuotes } from '../quotes/quote';

/** For what the minutes are asked. */
export interface MinuteRequest {
  access: string;
  /** The time of the quotes. */
  observedAt: number;
  period: PeriodKey;
  quotes: NasdaqQuotes;
}

/** Completes the changes over some minutes with those that had passed before the view was opened. */
export interface MinuteKeeper {
  readonly loading: boolean;
  /** Why the last load brought nothing. */
  readonly failure: ServiceErrorKind | undefined;
  refresh(request: MinuteRequest): void;
  stop(): void;
  reset(): void;
}

const interval = 5 * 60_000;
const failureWait = 60_000;
const staleAfter = 2 * 60_000;

/** Makes the keeper of one view; `symbols` come in the order of their weight. */
export function createMinuteKeeper(
  symbols: readonly string[],
  take: (histories: MinuteHistories) => void,
  changed: () => void,
): MinuteKeeper {
  const loader = createFinvizHeatmapHistory();
  let job: AbortController | undefined;
  let failure: ServiceErrorKind | undefined;
  // Epoch milliseconds before which `refresh` starts nothing; 0 means at once.
  let dueAt = 0;
  let session: string | undefined;
  let lastPeriod: PeriodKey | undefined;

  function stop(): void {
    // Without a running load the due time stays, so repeated stops don't cut short the wait after
    // a failure.
    if (!job) return;
    job.abort();
    job = undefined;
    // What was left out is loaded as soon as it is wanted again.
    dueAt = 0;
  }

  async function load(wanted: readonly string[], { access, observedAt }: MinuteRequest): Promise<void> {
    const own = new AbortController();
    job = own;
    const onPartial = (histories: MinuteHistories) => {
      if (job === own) take(histories);
    };
    const onRest = (until: number) => {
      if (job === own) dueAt = until;
    };
    try {
      await loader.load(access, { symbols: wanted, observedAt, signal: own.signal, onPartial, onRest });
    } catch (error) {
      // An aborted load ends here, so stopping isn't recorded as a failure.
      if (job !== own) return;
      const { kind = 'network', retryAfter = 0 } =
        error instanceof ServiceError ? error : ({} as Partial<ServiceError>);
      failure = kind;
      // A quota with `retryAfter` 90 waits 90 s, one with 10 still waits 60 s.
      dueAt = Date.now() + Math.max(failureWait, kind === 'quota' ? retryAfter * 1000 : 0);
    }
    if (job !== own) return;
    job = undefined;
    changed();
  }

  return {
    get loading() {
      return job !== undefined;
    },
    get failure() {
      return failure;
    },
    refresh(request) {
      const { observedAt, period, quotes } = request;
      const today = finvizHeatmapSessionDate(observedAt) ?? 'hors séance';
      // A new period leaves the running load alone but clears the due time, so a later `refresh`
      // can serve it; a new session aborts the load.
      if (today !== session || period !== lastPeriod) {
        if (today !== session) stop();
        session = today;
        lastPeriod = period;
        dueAt = 0;
      }
      if (job || Date.now() < dueAt) return;
      const isOpen = finvizHeatmapSessionDate(observedAt) !== undefined;
      const wanted = symbols.filter(symbol => {
        const end = quotes.get(symbol)?.rollingReturns?.[period]?.end ?? 0;
        // In session, quotes of 11:00 want a company whose change ends at 10:57, but not one at
        // 10:58. Without a change `end` is 0, which counts as stale. Out of session every company
        // is wanted.
        return !isOpen || observedAt - end > staleAfter;
      });
      if (!wanted.length) return;
      // Set before the load starts, because `onRest` or a failure may replace it.
      dueAt = Date.now() + interval;
      failure = undefined;
      void load(wanted, request);
    },
    stop,
    reset() {
      stop();
      failure = undefined;
      dueAt = 0;
      session = undefined;
    },
  };
}
