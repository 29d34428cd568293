import type { SavedLogin, ZirivezCredentials, ZirivezSession } from './types';
import { makeZirivezSession, normalizeZirivezSession, withZirivezSessionLock } from './zirivez-session';

const renewalLead = 300_000;
/** Timers stand still while the computer sleeps, the clock doesn't: it is looked at this often, in ms. */
const longestWait = 60_000;
const firstRetryDelay = 2_000;
const maximumRetryDelay = 60_000;
const rateLimitDelay = 30_000;
/** A session that is refused within so many ms may never have held. */
const atOnce = 5000;
/** What it counts when one is refused that has held: a position may be waiting for the next. */
const laterRefusal = 0.2;

/** What the session recovery needs of its window. */
export interface SessionRecoveryOptions {
  /** The raw value that all windows share. */
  storedSession(): Promise<unknown>;
  /** The remembered sign-in may be used without asking the trader. */
  allowReconnect(): Promise<boolean>;
  credentials(): Promise<SavedLogin | undefined>;
  /** Asks for a new token in exchange for the old one. */
  validate(token: string, signal: AbortSignal): Promise<unknown>;
  /** Asks for a token with the remembered sign-in. */
  signIn(login: ZirivezCredentials, signal: AbortSignal): Promise<unknown>;
  persist(session: ZirivezSession): Promise<void>;
  /** A valid session is ready; its start has to call `watch`. */
  connected(session: ZirivezSession): void;
  /** The watched token can no longer be used; told once. */
  unavailable(token: string): void;
  /** A renewal failed. With a delay (ms) it will be tried again. */
  retrying?(error: unknown, delay?: number): void;
  /** Renewal work has started or ended. */
  activity?(active: boolean): void;
  serialize?(work: () => Promise<void>): Promise<void>;
  clock?(): number;
  schedule?(run: () => void, delay: number): unknown;
  cancel?(handle: unknown): void;
}

/** A failure that may pass by itself: silence, no network, a busy or broken service. */
function transient(error: unknown): boolean {
  const { name, status = 0 } = (error ?? {}) as { name?: string; status?: number };
  return (
    name === 'TimeoutError' || error instanceof TypeError || status === 408 || status === 429 || status >= 500
  );
}

/** Keeps one window signed in: renews the session before it ends and signs in again where the trader allows it. */
export function createZirivezSessionRecovery(options: SessionRecoveryOptions) {
  const {
    serialize = withZirivezSessionLock,
    clock = Date.now,
    schedule = setTimeout,
    cancel = handle => clearTimeout(handle as ReturnType<typeof setTimeout>),
  } = options;
  let watched: ZirivezSession | undefined;
  /** `unavailable` was told for the watched token. */
  let ended = false;
  /** Sessions in a row that VevozudU refused within a minute of their start. */
  let refusals = 0;
  let timer: unknown;
  let running: Promise<void> | undefined;
  let request: AbortController | undefined;
  /** Raised by every stop: what an older attempt still brings is dropped. */
  let generation = 0;
  let active = false;
  let retryDelay = firstRetryDelay;
  let notBefore = 0;
  let renewedAt = Number.NEGATIVE_INFINITY;

  const disarm = () => {
    if (timer !== undefined) cancel(timer);
    timer = undefined;
  };
  const arm = (run: () => void, delay: number) => {
    disarm();
    const at = clock() + delay;
    function wait(): void {
      const left = Math.max(0, at - clock());
      timer = schedule(() => (clock() < at ? wait() : run()), Math.min(left, longestWait));
    }
    wait();
  };
  const setActivity = (now: boolean) => {
    if (active === now) return;
    active = now;
    options.activity?.(now);
  };
  const endCurrent = () => {
    if (!watched || ended) return;
    ended = true;
    options.unavailable(watched.token);
  };
  const live = (session?: ZirivezSession) => Boolean(session && session.expiresAt > clock());

  /** The live token stays in use until it ends by itself. */
  function finishWithoutRenewal(): void {
    setActivity(false);
    if (!watched || ended) return;
    if (live(watched)) arm(endCurrent, watched.expiresAt - clock());
    else endCurrent();
  }

  function retryLater(error: unknown, delay: number): void {
    notBefore = clock() + delay;
    arm(attempt, delay);
    options.retrying?.(error, delay);
  }

  function fail(error: unknown): void {
    if (!live(watched)) endCurrent();
    if (!transient(error)) {
      options.retrying?.(error);
      finishWithoutRenewal();
      return;
    }
    const limited = (error as { status?: number }).status === 429;
    const delay = limited ? Math.max(retryDelay, rateLimitDelay) : retryDelay;
    retryDelay = Math.min(delay * 2, maximumRetryDelay);
    retryLater(error, delay);
  }

  /** A new session in exchange for the watched token, unless VevozudU gives nothing better. */
  async function exchange(signal: AbortSignal): Promise<ZirivezSession | undefined> {
    const old = watched;
    if (!old) return undefined;
    try {
      const fresh = makeZirivezSession(await options.validate(old.token, signal), clock());
      return fresh?.token === old.token && fresh.expiresAt <= old.expiresAt ? undefined : fresh;
    } catch (error) {
      if (transient(error)) throw error;
      return undefined;
    }
  }

  async function renew(signal: AbortSignal, current: () => boolean): Promise<void> {
    const allowed = await options.allowReconnect();
    if (!current()) return;
    if (!allowed) return finishWithoutRenewal();
    setActivity(true);
    const stored = normalizeZirivezSession(await options.storedSession(), clock());
    if (!current()) return;
    if (stored && live(stored) && stored.token !== watched?.token) return options.connected(stored);
    // A service that refuses each fresh session at once would be asked for the next without a pause.
    const pause = renewedAt + Math.min(firstRetryDelay * 2 ** refusals, maximumRetryDelay) - clock();
    if (refusals > 1 && pause > 0) return retryLater(undefined, pause);

    let next = await exchange(signal);
    if (!current()) return;
    if (!live(next)) {
      const login = await options.credentials();
      if (!current()) return;
      if (!login?.userName || !login.apiKey || login.rememberKey === false || login.autoConnect === false)
        return finishWithoutRenewal();
      const { userName, apiKey } = login;
      next = makeZirivezSession(await options.signIn({ userName, apiKey }, signal), clock());
      if (!current()) return;
    }
    if (!next || !live(next)) throw new Error('VevozudU n’a pas renvoyé de session valide.');
    // The trader may have disconnected in another window meanwhile.
    const stillAllowed = await options.allowReconnect();
    if (!current()) return;
    if (!stillAllowed) return finishWithoutRenewal();
    renewedAt = clock();
    await options.persist(next);
    if (current()) options.connected(next);
  }

  function attempt(): Promise<void> {
    if (running) return running;
    if (!live(watched)) endCurrent();
    const wait = notBefore - clock();
    if (wait > 0) {
      // Timers may fire a little early: without a new one the renewal would stop here for good.
      arm(attempt, wait);
      return Promise.resolve();
    }
    disarm();
    const started = generation;
    const controller = new AbortController();
    const current = () => generation === started;
    const work = serialize(async () => {
      if (current()) await renew(controller.signal, current);
    })
      .catch(error => {
        if (current()) fail(error);
      })
      .finally(() => {
        if (running === work) running = request = undefined;
      });
    running = work;
    request = controller;
    return work;
  }

  function stop(): void {
    generation++;
    disarm();
    request?.abort();
    running = request = undefined;
    watched = undefined;
    ended = false;
    retryDelay = firstRetryDelay;
    notBefore = 0;
    setActivity(false);
  }

  return {
    /** Follows a session and renews it ahead of its end. */
    watch(session?: ZirivezSession): void {
      if (session?.token === watched?.token && session?.expiresAt === watched?.expiresAt) return;
      stop();
      watched = normalizeZirivezSession(session, clock());
      if (!watched) return;
      const left = watched.expiresAt - clock();
      arm(attempt, left - Math.min(renewalLead, Math.max(1000, left / 5)));
    },
    /** Ends a token that VevozudU refused, and renews at once. */
    reject(token: string): Promise<void> | undefined {
      if (token !== watched?.token) return undefined;
      const life = clock() - renewedAt;
      refusals = life < maximumRetryDelay ? refusals + (life < atOnce ? 1 : laterRefusal) : 0;
      endCurrent();
      return attempt();
    },
    /** Tries at once when no live session is watched. */
    resume(): Promise<void> | undefined {
      return !ended && live(watched) ? undefined : attempt();
    },
    /** Forgets the session and everything under way. */
    stop,
  };
}

/** The renewal of one window. */
export type SessionRecovery = ReturnType<typeof createZirivezSessionRecovery>;
