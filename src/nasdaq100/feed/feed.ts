import { compareWeights, ndxConstituents } from '../../market-time/nasdaq-roster';
import { isFinvizAccess } from '../../providers/finviz/access';
import type { FinvizEvent } from '../../providers/finviz/events/event';
import { createFinvizHeatmapReturns } from '../../providers/finviz/minute-returns/returns';
import { isFinvizAllowed } from '../../providers/finviz/permission';
import {
  type FinvizNasdaqQuote,
  type FinvizQuoteSnapshot,
  loadFinvizNasdaqQuotes,
} from '../../providers/finviz/quotes';
import { finvizAccessKey } from '../../providers/finviz/settings';
import { host } from '../../shell/host';
import { ServiceError } from '../../shell/net/service-error';
import { after } from '../../shell/worker-clock';
import { fullTime } from '../formats';
import { type PeriodKey, rollingMinutes } from '../periods';
import { finvizNasdaqSnapshots } from '../quotes/finviz-quotes';
import type { NasdaqQuotes } from '../quotes/quote';
import { createMinuteKeeper, type MinuteKeeper } from './minutes';
import { createRangeKeeper, type RangeKeeper } from './ranges';

/** What the quotes of the index ask of the view. */
export interface NasdaqFeedContext {
  /** The trader sees the view. */
  shown(): boolean;
  /** The period of the map while the trader sees it. */
  mapPeriod(): PeriodKey | undefined;
  say(text: string): void;
  /** The quotes, or what hangs on them, are others. */
  changed(): void;
  /** Whether the feed can be used, or is being read, has changed. */
  syncActions(): void;
  earnings(events: readonly FinvizEvent[] | undefined): void;
}

/** The quotes of the index as long as the trader sees them. */
export interface NasdaqFeed {
  readonly quotes: NasdaqQuotes;
  readonly snapshot: FinvizQuoteSnapshot<FinvizNasdaqQuote> | undefined;
  readonly ranges: Pick<RangeKeeper, 'ranges' | 'loading'>;
  readonly minutes: Pick<MinuteKeeper, 'loading' | 'failure'>;
  /** The trader has given an access, the browser lets it be used, and he hasn't paused the quotes. */
  readonly hasAccess: boolean;
  readonly allowed: boolean;
  readonly paused: boolean;
  readonly ready: boolean;
  readonly busy: boolean;
  /** Reads the trader's access and begins. */
  restore(): Promise<void>;
  refresh(): Promise<void>;
  pause(): void;
  resume(): void;
  /** Ends everything that is under way; what is there stays. */
  stop(): void;
  /** The map shows another period, or is opened or closed. */
  followMap(): void;
}

const interval = 5000;
const limit = 15_000;
const failureWait = 15_000;
const kept = ' Dernier relevé conservé.';

/** The companies by weight. */
export const rankedRows = ndxConstituents.toSorted(compareWeights);
const rankedSymbols = rankedRows.map(([symbol]) => symbol);
const symbols = ndxConstituents.map(([symbol]) => symbol);

/** Makes the feed of one view. */
export function createNasdaqFeed(context: NasdaqFeedContext): NasdaqFeed {
  const { shown, say } = context;
  const tracker = createFinvizHeatmapReturns();
  let access: string | undefined;
  let allowed = false;
  let paused = false;
  /** Counts the readings of the access: only the last one counts. */
  let reading = 0;
  let snapshot: FinvizQuoteSnapshot<FinvizNasdaqQuote> | undefined;
  let quotes: NasdaqQuotes = new Map();
  let job: AbortController | undefined;
  let cancelTimer = () => {};

  const changed = () => {
    if (shown()) context.changed();
  };
  const ranges = createRangeKeeper(symbols, changed);
  const minutes = createMinuteKeeper(
    rankedSymbols,
    histories => {
      if (!snapshot) return;
      quotes = finvizNasdaqSnapshots(snapshot, tracker.seed(histories));
      changed();
    },
    changed,
  );
  const isReady = () => access !== undefined && allowed && !paused;

  function stop(): void {
    reading++;
    job?.abort();
    job = undefined;
    cancelTimer();
    ranges.stop();
    minutes.stop();
  }

  function followMap(): void {
    const period = context.mapPeriod();
    if (!period || !rollingMinutes(period)) minutes.stop();
    else if (shown() && isReady() && snapshot)
      minutes.refresh({ access: access!, observedAt: snapshot.fetchedAt, period, quotes });
  }

  function take(received: FinvizQuoteSnapshot<FinvizNasdaqQuote>): void {
    snapshot = received;
    quotes = finvizNasdaqSnapshots(received, tracker.update(received));
    context.earnings(received.earnings);
    ranges.refresh(access!, received.fetchedAt);
    followMap();
    changed();
    say(
      `Finviz Elite · ${received.quotes.length}/${symbols.length} cotations · reçues ${fullTime(received.fetchedAt)} NY`,
    );
  }

  /** Says why no quotes came; gives when to ask again, or nothing when that would be in vain. */
  function explain(error: unknown): number | undefined {
    const { kind, retryAfter = 0 } = error instanceof ServiceError ? error : ({} as Partial<ServiceError>);
    const suffix = quotes.size ? kept : '';
    if (kind === 'rights') {
      allowed = false;
      say(`Accès Finviz Elite refusé. Vérifie les réglages Finviz.${suffix}`);
      return undefined;
    }
    if (kind === 'quota') {
      say(`Limite de requêtes Finviz Elite. Reprise automatique.${suffix}`);
      return Math.max(interval, retryAfter * 1000);
    }
    say(`Cotations Finviz Elite temporairement indisponibles.${suffix}`);
    return failureWait;
  }

  async function refresh(): Promise<void> {
    if (!shown() || !isReady() || job) return;
    cancelTimer();
    const own = new AbortController();
    job = own;
    const stopClock = after(limit, () => own.abort());
    let next: number | undefined = interval;
    context.syncActions();
    try {
      const received = await loadFinvizNasdaqQuotes(access, { symbols, signal: own.signal });
      if (job === own) take(received);
    } catch (error) {
      if (job === own) next = explain(error);
    }
    stopClock();
    if (job !== own) return;
    job = undefined;
    context.syncActions();
    if (shown() && next !== undefined) cancelTimer = after(next, () => void refresh());
  }

  async function restore(): Promise<void> {
    const own = ++reading;
    try {
      const [stored, isAllowed] = await Promise.all([
        host().storage.session.get(finvizAccessKey),
        isFinvizAllowed('finvizElite'),
      ]);
      if (own !== reading || !shown()) return;
      const found = stored[finvizAccessKey];
      const newAccess = isFinvizAccess(found) ? found : undefined;
      if (newAccess !== access) {
        stop();
        access = newAccess;
        tracker.clear();
        minutes.reset();
        ranges.reset();
        snapshot = undefined;
        quotes = new Map();
        changed();
      }
      allowed = isAllowed;
      context.syncActions();
    } catch {
      if (own === reading) say('Impossible de lire les réglages Finviz Elite.');
      return;
    }
    if (paused) say('Cotations Finviz en pause.');
    else if (!access) say('Configure ton accès Finviz Elite dans API Data → Finviz.');
    else if (!allowed) say('Clique sur Connecter Finviz Elite pour autoriser les cotations.');
    else {
      if (!job) say('Lecture des cotations Finviz Elite…');
      await refresh();
    }
  }

  return {
    get quotes() {
      return quotes;
    },
    get snapshot() {
      return snapshot;
    },
    ranges,
    minutes,
    get hasAccess() {
      return access !== undefined;
    },
    get allowed() {
      return allowed;
    },
    get paused() {
      return paused;
    },
    get ready() {
      return isReady();
    },
    get busy() {
      return job !== undefined;
    },
    async restore() {
      ranges.hurry();
      await restore();
    },
    refresh,
    pause() {
      paused = true;
      stop();
    },
    resume() {
      paused = false;
    },
    stop,
    followMap,
  };
}
