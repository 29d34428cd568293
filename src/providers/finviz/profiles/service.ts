/*
 * Keeps the Finviz company profiles of the roster and its peers up to date by loading public pages
 * one after another. `warm` and `refresh` both put symbols into the queue of one task; a call that
 * comes while the task runs joins it and waits for the same end. Each loaded page goes into the
 * store, and peers may join the queue from there. Permission, the pause after a failure, a replay
 * and disposal hold back new loads. Callers follow along through `status()` and `onChange`.
 */
import { hour } from '../../../market-time/time/clock';
import { pause } from '../../../shell/abortable';
import { endpoints } from '../../../shell/endpoints';
import type { StorageArea } from '../../../shell/host';
import { ServiceError } from '../../../shell/net/service-error';
import { askForFinviz, isFinvizAllowed } from '../permission';
import { requestFinviz } from '../request';
import { parseFinvizCompanyProfile } from './parse';
import { type CompanyProfile, type CompanyProfiles, finvizQuoteUrl, validFinvizSymbol } from './profile';
import { createProfileStore } from './store';

/** How the reading of the profiles stands. */
export interface ProfilesStatus {
  message: string;
  busy: boolean;
  permitted: boolean;
  /** The companies of the roster that have a profile, however old. */
  loaded: number;
  total: number;
}

interface Wish {
  /** Also when the profile is current. */
  force: boolean;
  /** Its first peers follow. */
  peers: boolean;
}

/** The public Finviz profiles of the roster and of its peers, read one page at a time. */
export interface FinvizJournalProfiles {
  /** Another map after each change. */
  readonly profiles: CompanyProfiles;
  /** Settles once the stored profiles are read and the permission is known. */
  ready: Promise<void>;
  status(): ProfilesStatus;
  /** Reads those that lack a current profile, each at most once. */
  warm(symbols: readonly string[]): Promise<void>;
  /** Only a click may lead here. */
  refresh(symbols: readonly string[], wish?: Partial<Wish>): Promise<void>;
  /** Nothing is read during a replay. */
  setReplay(on: boolean): void;
  dispose(): void;
}

/** How the profiles reach the outside; tests bring their own. */
export interface ProfileAccess {
  isAllowed(): Promise<boolean>;
  ask(): Promise<boolean>;
  load(symbol: string, signal: AbortSignal): Promise<CompanyProfile>;
  wait(ms: number, signal: AbortSignal): Promise<void>;
}

/**
 * One run of the queue. Its identity matters: after an abort `task` points elsewhere, and the old
 * run sees by this that it no longer has a say.
 */
interface Task {
  queue: Map<string, Wish>;
  visited: Set<string>;
  stop: AbortController;
  done?: Promise<void>;
}

/**
 * Milliseconds between the starts of two page loads.
 */
const spacing = 750;
const followedPeers = 6;
const leastPauseSeconds = 45;

const publicSite: ProfileAccess = {
  isAllowed: () => isFinvizAllowed('finviz'),
  ask: () => askForFinviz('finviz'),
  async load(symbol, signal) {
    const answer = await requestFinviz(finvizQuoteUrl(symbol), { accept: 'text/html', signal });
    return parseFinvizCompanyProfile(await answer.text(), symbol);
  },
  wait: pause,
};

/** Creates the service and reads what is stored of the roster. */
export function createFinvizJournalProfiles(
  storage: StorageArea,
  roster: readonly string[],
  onChange: () => void,
  access = publicSite,
): FinvizJournalProfiles {
  const store = createProfileStore(storage, roster, onChange);
  const state = { message: '', permitted: false, replay: false, disposed: false, askedAt: 0, retryAt: 0 };
  // Symbols that `warm` has already queued. One whose load failed isn't tried again by `warm`
  // until a replay starts; `refresh` ignores this set.
  const tried = new Set<string>();
  let task: Task | undefined;

  function tell(message: string): void {
    state.message = message;
    onChange();
  }

  // A missing profile counts as read at time 0 and is therefore old. A time in the future, as
  // after the clock was set back, gives a negative age and is old too.
  function isCurrent(symbol: string): boolean {
    const age = Date.now() - (store.profiles.get(symbol)?.fetchedAt ?? 0);
    return age >= 0 && age < hour;
  }

  async function collect(symbol: string, { force, peers }: Wish, { queue, visited, stop: { signal } }: Task) {
    // Another window may have stored a newer profile meanwhile, and peers outside the roster were
    // not read at the start. Looking there first can save a page load.
    if (!isCurrent(symbol)) await store.restore([symbol]);
    if (force || !isCurrent(symbol)) {
      // With the last load 200 ms ago this waits 550 ms. `Math.min` caps the wait at 750 ms even
      // when `askedAt` lies ahead of a clock that was set back.
      await access.wait(Math.min(spacing, state.askedAt + spacing - Date.now()), signal);
      state.askedAt = Date.now();
      const profile = await access.load(symbol, signal);
      // A load may still succeed after the abort; its profile must then not be saved.
      signal.throwIfAborted();
      await store.save(profile);
    }
    // Peers follow even when the profile was current and no page was loaded. They carry `peers:
    // false`, so the chain ends after one step.
    for (const peer of peers ? (store.profiles.get(symbol)?.peers ?? []).slice(0, followedPeers) : [])
      if (validFinvizSymbol(peer) && !visited.has(peer) && !queue.has(peer))
        queue.set(peer, { force: false, peers: false });
  }

  /** Works the queue off and answers what is left to say. */
  async function process(running: Task): Promise<string> {
    const { queue, visited, stop } = running;
    let failed = 0;
    let unreachable = 0;
    // A Map may grow and shrink during its own loop: symbols added meanwhile are still reached,
    // and `queue.clear()` in `abort` ends it.
    for (const [symbol, wish] of queue) {
      queue.delete(symbol);
      visited.add(symbol);
      tell(`Finviz · ${symbol} · ${queue.size} en attente.`);
      try {
        await collect(symbol, wish, running);
        // Only a success resets the count, so two network failures with another kind of failure
        // between them still end the run.
        unreachable = 0;
      } catch (error) {
        if (stop.signal.aborted) return '';
        failed++;
        const message = (error instanceof Error && error.message) || 'Finviz indisponible.';
        const { kind, retryAfter = 0 }: Partial<ServiceError> = error instanceof ServiceError ? error : {};
        // A quota or rights failure ends the run at once, a network failure only the second time.
        // Other failures cost just their own symbol.
        if (kind === 'quota' || kind === 'rights' || (kind === 'network' && ++unreachable === 2)) {
          // A `retryAfter` of 30 still gives 45 seconds, one of 120 gives 120. What is left in the
          // queue is dropped with the run.
          state.retryAt = Date.now() + 1000 * Math.max(leastPauseSeconds, retryAfter);
          return message;
        }
      }
    }
    return failed
      ? `Finviz · ${failed} fiche(s) indisponible(s). Les derniers relevés reçus restent accessibles.`
      : '';
  }

  function enqueue(symbols: readonly string[], wish: Wish): Promise<void> | undefined {
    if (!symbols.length) return undefined;
    const running: Task = task ?? { queue: new Map(), visited: new Set(), stop: new AbortController() };
    task = running;
    // What this run has already begun is not read twice, not even with `force`.
    for (const symbol of symbols.filter(one => validFinvizSymbol(one) && !running.visited.has(one))) {
      // Wishes for a waiting symbol add up: a later, weaker wish takes nothing away, and the
      // symbol keeps its place in the queue.
      const { force, peers } = running.queue.get(symbol) ?? wish;
      running.queue.set(symbol, { force: force || wish.force, peers: peers || wish.peers });
    }
    running.done ??= process(running).then(message => {
      // An aborted run must not clear the task or the message of its successor.
      if (task !== running) return;
      task = undefined;
      tell(message);
    });
    return running.done;
  }

  function abort(): void {
    task?.queue.clear();
    task?.stop.abort();
    task = undefined;
    state.message = '';
  }

  const isOff = () => state.replay || state.disposed;
  const ready = store.restore(roster).then(async () => {
    // Only ever set to true, so a late answer can't undo what `refresh` was granted in the
    // meantime.
    if (await access.isAllowed()) state.permitted = true;
    onChange();
  });

  return {
    get profiles() {
      return store.profiles;
    },
    ready,
    status: () => ({
      message: state.message,
      busy: task !== undefined,
      permitted: state.permitted,
      loaded: roster.filter(symbol => store.profiles.has(symbol)).length,
      total: roster.length,
    }),
    async warm(symbols) {
      await ready;
      if (isOff() || !state.permitted || Date.now() < state.retryAt) return;
      const wanted = symbols.filter(symbol => !tried.has(symbol) && !isCurrent(symbol));
      // Marked before the wait, so that a second `warm` in the meantime doesn't ask for the same
      // symbols.
      for (const symbol of wanted) tried.add(symbol);
      await enqueue(wanted, { force: false, peers: false });
    },
    // `{ peers: true }` alone still forces a load, since each default holds for itself.
    async refresh(symbols, { force = true, peers = false } = {}) {
      if (isOff()) return;
      // Asked before any other wait: the browser must still see the click.
      if (!state.permitted && (await access.ask())) state.permitted = true;
      // `isOff` is asked again in the last branch, because a replay or the disposal may have begun
      // while the permission prompt was open.
      if (!state.permitted)
        tell(`Autorise ${new URL(endpoints.finviz.url).hostname} dans Chrome pour charger les fondamentaux.`);
      else if (Date.now() < state.retryAt)
        tell('Finviz · Délai de reprise après une erreur de connexion ou une limite de requêtes.');
      else if (!isOff()) await enqueue(symbols, { force, peers });
    },
    setReplay(on) {
      state.replay = on;
      if (!on) return;
      abort();
      // After the replay `warm` may ask for every symbol again.
      tried.clear();
    },
    dispose() {
      state.disposed = true;
      abort();
      store.dispose();
    },
  };
}
