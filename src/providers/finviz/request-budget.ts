import { pause, untilAborted } from '../../shell/abortable';
import { host, type StorageArea } from '../../shell/host';
import { withLock } from '../../shell/locks';

/** Says when one more Elite request may start, for all windows together. */
export interface FinvizBudget {
  /**
   * Ends once a request may start; fails with the signal's reason. The requests of a window go in their order, except
   * those that say that they come first: hundreds of histories would otherwise hold up the quotes.
   */
  acquire(signal?: AbortSignal, first?: boolean): Promise<void>;
  /** No request starts for so many seconds. */
  defer(seconds: number): Promise<void>;
}

interface BudgetState {
  /** Starts of the latest requests, rising. */
  requests: number[];
  /** No request before this time. */
  pauseUntil: number;
}

const storageKey = 'finvizEliteRequestBudgetV1';
const lockName = 'quorvantelis-finviz-elite-request-budget';
const capacity = 10;
const span = 5000;
/** The longest pause after a refusal, in seconds. */
export const longestPause = 300;

function cleaned(stored: unknown, now: number): BudgetState {
  const { requests, pauseUntil } = (stored ?? {}) as Partial<BudgetState>;
  const known = (Array.isArray(requests) ? requests : []).filter(
    time => Number.isFinite(time) && time > now - span && time <= now + span,
  );
  const sound = Number.isFinite(pauseUntil) && pauseUntil! <= now + longestPause * 1000;
  return { requests: known.sort((a, b) => a - b).slice(-capacity), pauseUntil: sound ? pauseUntil! : 0 };
}

/** A budget over a storage area; where that fails, this window counts for itself. */
export function createFinvizRequestBudget(session?: StorageArea): FinvizBudget {
  let own: BudgetState = { requests: [], pauseUntil: 0 };
  let shared = true;

  /** Changes the state under the lock. `change` gives the ms still to wait, 0 when it changed something. */
  async function update(change: (state: BudgetState, now: number) => number, signal?: AbortSignal) {
    const decide = (stored?: unknown) => {
      const now = Date.now();
      own = cleaned(stored ?? own, now);
      return change(own, now);
    };
    if (!shared) return decide();
    const changeStored = async () => {
      const area = session ?? host().storage.session;
      const wait = decide((await area.get(storageKey))[storageKey]);
      if (!wait)
        await area.set({ [storageKey]: own }).catch(() => {
          shared = false;
        });
      return wait;
    };
    try {
      return await withLock(lockName, changeStored, { signal });
    } catch {
      signal?.throwIfAborted();
      shared = false;
      return decide();
    }
  }

  async function take(signal: AbortSignal): Promise<void> {
    for (;;) {
      signal.throwIfAborted();
      const wait = await update(({ requests, pauseUntil }, now) => {
        const start = Math.max(pauseUntil, requests.length < capacity ? 0 : requests[0] + span);
        if (start > now) return start - now;
        requests.push(now);
        return 0;
      }, signal);
      if (!wait) return;
      await pause(wait, signal);
    }
  }

  let lastTurn: Promise<void> = Promise.resolve();
  return {
    async acquire(signal = new AbortController().signal, first = false) {
      if (first) return take(signal);
      const turn = lastTurn.then(() => take(signal));
      lastTurn = turn.catch(() => {});
      await untilAborted(turn, signal);
    },
    async defer(seconds) {
      if (!(seconds > 0 && Number.isFinite(seconds))) return;
      await update((state, now) => {
        state.pauseUntil = Math.max(state.pauseUntil, now + Math.min(seconds, longestPause) * 1000);
        return 0;
      });
    },
  };
}

/** The budget of this window's Elite requests. */
export const finvizRequestBudget = createFinvizRequestBudget();
