import { guard } from '../../shell/guard';
import { ServiceError } from '../../shell/net/service-error';
import { after } from '../../shell/worker-clock';

/** Why nothing is loaded; empty when nothing holds it up. */
export type PauseReason = '' | 'user' | 'rights' | 'quota' | 'network';

/** How the loading of company figures stands. */
export interface FundamentalsProgress {
  loaded: number;
  total: number;
  /** Companies that still wait. */
  pending: number;
  busy: boolean;
  /** It goes on only when the trader does something. */
  paused: boolean;
  reason: PauseReason;
  retryAt: number;
  message: string;
}

/** What of a queue outlives its page. */
export interface StoredQueue {
  pending: string[];
  paused: boolean;
  pauseReason: PauseReason;
  blockedUntil: number;
}

/** What one step has brought. */
export interface StepResult {
  /** The companies that needn't wait any more. */
  done: readonly string[];
  message?: string;
  /** Nothing may be asked before this time. */
  waitUntil?: number;
}

/** What a queue loads. */
export interface QueueWork {
  /** The companies that may wait. */
  symbols: readonly string[];
  /** How many of them have figures. */
  loaded(): number;
  /** The trader looks at what is loaded. */
  active(): boolean;
  /** May ask for companies by itself, before each step. */
  check?(): Promise<void>;
  /** Loads the first of the waiting companies, or all of them. */
  run(pending: readonly string[], signal: AbortSignal): Promise<StepResult>;
  /** Something that is shown has changed; `stored` tells that the queue is to be kept, too. */
  changed(stored: boolean): void;
}

/** Loads company figures one step after another, and knows why it waits. */
export interface FundamentalsQueue {
  status(): FundamentalsProgress;
  /** Tells the progress at once and after every change; gives what ends that. */
  subscribe(listener: (progress: FundamentalsProgress) => void): () => void;
  say(message: string): void;
  /** Lets companies wait, and forgets why it was held up. In the background they are loaded also unseen. */
  request(symbols: readonly string[], background?: boolean): void;
  /** Begins or ends the trader's pause. */
  togglePause(): void;
  /** Drops the step under way, with what it brings. */
  stop(): void;
  /** Drops everything that waits. */
  clear(): void;
  /** With a new access only the trader's own pause goes on. */
  grant(): void;
  stored(): StoredQueue;
  restore(stored: Partial<StoredQueue> | undefined): void;
  /** Goes on now, and then every second as long as there is something to do. */
  wake(): Promise<void>;
  dispose(): void;
}

const stepEvery = 1000;
const quotaWait = 3_600_000;
const reasons: readonly PauseReason[] = ['user', 'rights', 'quota', 'network'];

const clockText = (time: number) => new Date(time).toLocaleTimeString('fr-CA');

/** Makes an empty queue. */
export function createFundamentalsQueue(work: QueueWork): FundamentalsQueue {
  const listeners = new Set<(progress: FundamentalsProgress) => void>();
  let pending: string[] = [];
  let reason: PauseReason = '';
  let blockedUntil = 0;
  let failures = 0;
  let background = false;
  let message = '';
  let job: AbortController | undefined;
  let running = false;
  let disposed = false;
  let cancelTimer = () => {};

  const isPaused = () => reason === 'user' || reason === 'rights';
  const status = (): FundamentalsProgress => ({
    loaded: work.loaded(),
    total: work.symbols.length,
    pending: pending.length,
    busy: job !== undefined,
    paused: isPaused(),
    reason,
    retryAt: blockedUntil,
    message,
  });

  function tell(stored = false): void {
    work.changed(stored);
    const progress = status();
    for (const listener of listeners) guard('fundamentals progress', () => listener(progress));
  }

  function say(text: string, stored = false): void {
    message = text;
    tell(stored);
  }

  /** Decides when to go on after a failure, and says so. */
  function explain(error: unknown): void {
    const known = error instanceof ServiceError ? error : undefined;
    const text =
      known?.message ??
      'Chargement interrompu. Vérifie la connexion ; les valeurs précédentes sont conservées.';
    // Asking again for what can't be stored would only use up the quota.
    if (known?.kind === 'rights' || known?.kind === 'storage') {
      reason = 'rights';
      blockedUntil = 0;
      say(text, true);
    } else if (known?.kind === 'quota') {
      reason = 'quota';
      const wait = known.retryAfter === undefined ? quotaWait : known.retryAfter * 1000;
      blockedUntil = known.retryAt ?? Date.now() + wait;
      say(`${text} Reprise après ${new Date(blockedUntil).toLocaleString('fr-CA')}.`, true);
    } else {
      reason = 'network';
      blockedUntil = Date.now() + Math.min(60_000, 2000 * 2 ** Math.min(failures++, 5));
      say(`${text} Nouvelle tentative après ${clockText(blockedUntil)}.`, true);
    }
  }

  async function step(): Promise<void> {
    if (job || isPaused() || !pending.length || Date.now() < blockedUntil) return;
    if (!background && !work.active()) return;
    const own = new AbortController();
    job = own;
    reason = '';
    tell();
    try {
      const { done, message: text = message, waitUntil = 0 } = await work.run(pending, own.signal);
      if (job !== own) return;
      job = undefined;
      pending = pending.filter(symbol => !done.includes(symbol));
      blockedUntil = waitUntil;
      if (done.length) failures = 0;
      say(text, done.length > 0);
    } catch (error) {
      if (job !== own) return;
      job = undefined;
      explain(error);
    }
  }

  async function wake(): Promise<void> {
    if (running || disposed) return;
    running = true;
    cancelTimer();
    await guard('fundamentals', async () => {
      await work.check?.();
      await step();
    });
    running = false;
    const waits = background && pending.length > 0 && !isPaused();
    if (!disposed && (waits || work.active())) cancelTimer = after(stepEvery, () => void wake());
  }

  function stop(): void {
    job?.abort();
    job = undefined;
  }

  function clear(): void {
    stop();
    pending = [];
    reason = '';
    blockedUntil = failures = 0;
    background = false;
  }

  return {
    status,
    subscribe(listener) {
      listeners.add(listener);
      guard('fundamentals progress', () => listener(status()));
      return () => void listeners.delete(listener);
    },
    say,
    request(symbols, inBackground = false) {
      background ||= inBackground;
      pending = [...new Set([...pending, ...symbols])];
      reason = '';
      failures = 0;
      tell(true);
    },
    togglePause() {
      if (isPaused()) {
        reason = '';
        say(
          Date.now() < blockedUntil
            ? `Limite fournisseur : prochaine tentative après ${clockText(blockedUntil)}.`
            : 'Reprise du chargement selon la cadence et les limites du fournisseur.',
          true,
        );
        void wake();
      } else {
        stop();
        reason = 'user';
        say('Chargement en pause. Les données déjà reçues restent affichées.', true);
      }
    },
    stop,
    clear,
    grant() {
      if (reason && reason !== 'user') {
        reason = '';
        blockedUntil = 0;
        tell(true);
      }
      void wake();
    },
    stored: () => ({ pending, paused: isPaused(), pauseReason: reason, blockedUntil }),
    restore(stored = {}) {
      const { pending: waiting, paused, pauseReason } = stored;
      const known = new Set(work.symbols);
      pending = Array.isArray(waiting) ? [...new Set(waiting)].filter(symbol => known.has(symbol)) : [];
      reason = reasons.find(one => one === pauseReason) ?? (paused ? 'user' : '');
      blockedUntil = Number.isFinite(stored.blockedUntil) ? stored.blockedUntil! : 0;
    },
    wake,
    dispose() {
      disposed = true;
      stop();
      cancelTimer();
      listeners.clear();
    },
  };
}
