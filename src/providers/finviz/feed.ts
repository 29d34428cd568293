import type { StorageArea, StorageChanges } from '../../shell/host';
import { withLock } from '../../shell/locks';
import { ServiceError } from '../../shell/net/service-error';
import { after } from '../../shell/worker-clock';
import { isFinvizAllowed } from './permission';

/** How a feed stands; the snapshot that it has stays shown in every state. */
export type FinvizFeedState =
  'idle' | 'loading' | 'available' | 'permission' | 'quota' | 'rights' | 'unavailable';

/** What a feed reads of its snapshots. */
export interface FeedSnapshot {
  fetchedAt: number;
  /** The answer is only a part: the rest may be asked for after so many seconds. */
  retryAfter?: number;
}

/** What one feed loads and how often. */
export interface FinvizFeedOptions<Snapshot extends FeedSnapshot> {
  /** Where the local storage area holds the snapshot for all windows. */
  cacheKey: string;
  /** How long a snapshot stays fresh, in ms. */
  interval: number;
  storage: StorageArea;
  load(access: string | undefined, signal: AbortSignal): Promise<Snapshot>;
  /** Whether a stored or loaded value is a snapshot. */
  validate(value: unknown): value is Snapshot;
  /** The first time from a moment on at which the feed may load; any time without it. */
  nextPollAt?(time: number): number;
  /** Whether the trader allows the load; the Elite site by default. */
  checkPermission?(): Promise<boolean>;
  /** The snapshot that is kept when a new one arrives. */
  merge?(previous: Snapshot | undefined, received: Snapshot): Snapshot;
  onSnapshot(snapshot: Snapshot | undefined): void;
  onState?(state: FinvizFeedState, snapshot: Snapshot | undefined): void;
}

/** What a feed loads with, and whether it does. */
export interface FeedAccess {
  /** Loads at once, also when the snapshot is fresh. */
  immediate?: boolean;
  /** Whether the feed runs; by default, when it has an access. */
  enabled?: boolean;
  /** What is asked for: another scope is like another access. */
  scope?: string;
}

/** A snapshot that one window keeps fresh for all. */
export interface FinvizFeed<Snapshot> {
  /** Ends when the stored snapshot has been read; never fails. */
  ready: Promise<void>;
  setAccess(access: string | undefined, options?: FeedAccess): void;
  /** Loads now, unless a load runs or Finviz asked to wait. */
  refreshNow(): Promise<void>;
  /** Stops the feed and forgets its snapshot in every window. */
  clear(): Promise<void>;
  /** Stops the feed in this window. */
  dispose(): void;
  snapshot(): Snapshot | undefined;
}

const lockedRetry = 5000;
const leastQuotaWait = 5;
const leastRightsWait = 15 * 60_000;
const longestTimer = 2 ** 31 - 1;

/** Starts a feed; it loads nothing before it gets an access. */
export function mountFinvizFeed<Snapshot extends FeedSnapshot>(
  options: FinvizFeedOptions<Snapshot>,
): FinvizFeed<Snapshot> {
  const { cacheKey, interval, storage, validate, onSnapshot } = options;
  const nextPollAt = options.nextPollAt ?? (time => time);
  let access: string | undefined;
  let scope: string | undefined;
  let enabled = false;
  let snapshot: Snapshot | undefined;
  let running: AbortController | undefined;
  let cancelTimer = () => {};
  let retryAt = 0;
  let quotaUntil = 0;
  /** The next load doesn't ask whether the stored snapshot is fresh. */
  let force = false;
  let restoring = true;
  let disposed = false;

  const report = (state: FinvizFeedState) => options.onState?.(state, snapshot);
  const rest = () => report(snapshot ? 'available' : 'idle');
  const freshUntil = (known: Snapshot | undefined, now: number) =>
    known && known.fetchedAt <= now ? known.fetchedAt + interval : now;
  const readStored = async () => {
    const value = (await storage.get(cacheKey))[cacheKey];
    return validate(value) ? value : undefined;
  };

  function publish(value: Snapshot | undefined): void {
    if (value === snapshot) return;
    snapshot = value;
    onSnapshot(value);
  }

  function schedule(): void {
    cancelTimer();
    if (!enabled || disposed || restoring || running) return;
    const now = Date.now();
    const fresh = force ? now : freshUntil(snapshot, now);
    const due = nextPollAt(Math.max(now, fresh, retryAt, quotaUntil));
    cancelTimer = after(Math.min(longestTimer, due - now), () => void refresh());
  }

  function stop(): void {
    running?.abort();
    running = undefined;
    cancelTimer();
  }

  function waitForQuota(seconds = 0): void {
    quotaUntil = Date.now() + Math.max(leastQuotaWait, seconds) * 1000;
  }

  function fail(error: unknown, explicit: boolean): void {
    const { kind, retryAfter } = error instanceof ServiceError ? error : ({} as Partial<ServiceError>);
    if (kind === 'quota') {
      waitForQuota(retryAfter);
      force ||= explicit;
      report('quota');
    } else if (kind === 'rights') {
      retryAt = Date.now() + Math.max(interval, leastRightsWait);
      report('rights');
    } else {
      retryAt = Date.now() + interval;
      report('unavailable');
    }
  }

  async function refresh(): Promise<void> {
    if (!enabled || running || disposed || restoring) return;
    if (nextPollAt(Date.now()) > Date.now()) return schedule();
    const job = new AbortController();
    running = job;
    const explicit = force;
    force = false;
    const isCurrent = () => running === job;

    const load = async () => {
      if (!isCurrent()) return;
      const stored = await readStored();
      if (!isCurrent()) return;
      if (!explicit && freshUntil(stored, Date.now()) > Date.now()) {
        publish(stored);
        return report('available');
      }
      report('loading');
      const received = await options.load(access, job.signal);
      if (!isCurrent()) return;
      if (!validate(received) || received.fetchedAt > Date.now())
        throw new ServiceError('invalid', 'Relevé Finviz inexploitable.');
      if (received.retryAfter) waitForQuota(received.retryAfter);
      publish(options.merge?.(stored ?? snapshot, received) ?? received);
      // A full storage leaves the other windows with what they have.
      await storage.set({ [cacheKey]: snapshot }).catch(() => {});
      if (isCurrent()) report('available');
    };
    const whenTaken = () => {
      if (isCurrent()) retryAt = Date.now() + lockedRetry;
    };

    try {
      const allowed = await (options.checkPermission?.() ?? isFinvizAllowed('finvizElite'));
      if (allowed) await withLock(`quorvantelis-${cacheKey}`, load, { whenTaken });
      else if (isCurrent()) {
        retryAt = Date.now() + interval;
        report('permission');
      }
    } catch (error) {
      if (isCurrent()) fail(error, explicit);
    } finally {
      if (isCurrent()) {
        running = undefined;
        schedule();
      }
    }
  }

  let changed = false;
  function follow(changes: StorageChanges): void {
    if (!(cacheKey in changes)) return;
    changed = true;
    const { newValue } = changes[cacheKey];
    const value = validate(newValue) ? newValue : undefined;
    // This window's own write comes back.
    if (value && value.fetchedAt === snapshot?.fetchedAt) return;
    if (newValue === undefined && snapshot) stop();
    publish(value);
    rest();
    schedule();
  }
  storage.onChanged.addListener(follow);

  const ready = (async () => {
    const stored = await readStored().catch(() => undefined);
    if (disposed) return;
    restoring = false;
    if (!changed) publish(stored);
    rest();
    schedule();
  })();

  return {
    ready,
    setAccess(newAccess, { immediate, enabled: nowEnabled = Boolean(newAccess), scope: newScope } = {}) {
      if (disposed) return;
      if (newAccess !== access || nowEnabled !== enabled || newScope !== scope) {
        stop();
        access = newAccess;
        enabled = nowEnabled;
        scope = newScope;
        retryAt = 0;
        force = false;
      }
      if (enabled && immediate && !running) {
        retryAt = 0;
        force = true;
      }
      if (!enabled) rest();
      schedule();
    },
    async refreshNow() {
      if (!enabled || running || disposed || restoring || Date.now() < quotaUntil) return;
      force = true;
      await refresh();
    },
    async clear() {
      stop();
      enabled = false;
      publish(undefined);
      report('idle');
      await storage.remove(cacheKey);
    },
    dispose() {
      disposed = true;
      stop();
      storage.onChanged.removeListener(follow);
    },
    snapshot: () => snapshot,
  };
}
