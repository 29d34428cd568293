import { ndxConstituents } from '../../market-time/nasdaq-roster';
import {
  finvizFundamentalAccess,
  finvizFundamentalColumns,
  isFinvizAccess,
} from '../../providers/finviz/access';
import { askForFinviz, isFinvizAllowed } from '../../providers/finviz/permission';
import {
  type FinvizScreenerSnapshot,
  fetchFinvizScreener,
  isScreenerSnapshot,
  parseFinvizCsv,
} from '../../providers/finviz/screener';
import {
  finvizRefreshInterval,
  finvizScreenerLock,
  finvizSnapshotKey,
} from '../../providers/finviz/screener-refresh';
import { finvizAccessKey } from '../../providers/finviz/settings';
import type { FundamentalsRecord } from '../../providers/fundamentals/record';
import { coverageTime } from '../../shell/formats';
import { host, type StorageChanges } from '../../shell/host';
import { withLock } from '../../shell/locks';
import { ServiceError } from '../../shell/net/service-error';
import { nasdaqFinvizFundamentals } from './finviz-records';
import {
  createFundamentalsQueue,
  type FundamentalsProgress,
  type FundamentalsQueue,
  type StepResult,
} from './queue';

/** How the figures are asked for. */
export interface LoadOptions {
  /** Loads them also while nobody looks at them. */
  background?: boolean;
  onProgress?(progress: FundamentalsProgress): void;
}

/** What the loader asks of the view. */
export interface FinvizLoaderContext {
  /** The trader looks at the figures, and the quotes aren't paused. */
  active(): boolean;
  /** The trader wants also what is fresh to be loaded again. */
  reload(): boolean;
  /** The companies on the map. */
  shown(): readonly string[];
  changed(stored: boolean): void;
}

/** Keeps the Finviz figures of the index fresh: one export an hour for all companies and windows. */
export interface FinvizLoader {
  queue: FundamentalsQueue;
  records(): ReadonlyMap<string, FundamentalsRecord>;
  /** Loads what is missing or old; always ends with the progress. Only a click may lead here. */
  load(options?: LoadOptions): Promise<FundamentalsProgress>;
  /** Takes over an export that the trader has saved; fails when it is none. */
  importCsv(csv: string): Promise<void>;
  /** Shows what is stored, and loads from now on. */
  start(stored: unknown): void;
  dispose(): void;
}

/** Where the local storage area holds the export behind the figures. */
export const finvizFundamentalsKey = 'nasdaqFinvizFundamentalsV1';

const checkEvery = 60_000;
const symbols = ndxConstituents.map(([symbol]) => symbol);

/** Which export a loader keeps fresh. */
export interface FinvizExport {
  /** Where the local storage area holds it. */
  key: string;
  /** The columns that it must have; any without them. */
  columns?: string;
  /** What asks for it with an access; nothing when that is none. */
  address(access: unknown): string | undefined;
}

const wholeIndex: FinvizExport = {
  key: finvizFundamentalsKey,
  columns: finvizFundamentalColumns,
  address: access => finvizFundamentalAccess(access, { nasdaq: true }),
};

/** The trader's own screener, shared with the Finviz settings. */
export const sharedScreener: FinvizExport = {
  key: finvizSnapshotKey,
  address: access => (isFinvizAccess(access) ? access : undefined),
};

/** Makes the loader of one view. */
export function createFinvizLoader(context: FinvizLoaderContext, wantedExport = wholeIndex): FinvizLoader {
  const { key, columns } = wantedExport;
  const isFresh = (kept: FinvizScreenerSnapshot | undefined) => {
    const age = Date.now() - (kept?.fetchedAt ?? 0);
    return (!columns || kept?.columns === columns) && age >= 0 && age < finvizRefreshInterval;
  };
  const { local, session } = host().storage;
  let snapshot: FinvizScreenerSnapshot | undefined;
  let records = nasdaqFinvizFundamentals(undefined);
  let nextCheck = 0;

  function take(stored: unknown): void {
    snapshot = isScreenerSnapshot(stored) ? stored : undefined;
    records = nasdaqFinvizFundamentals(snapshot);
  }

  function describe(): string {
    const [record] = records.values();
    const date = record ? ` du ${coverageTime(record.fetchedAt)} NY` : '';
    return `${records.size}/${symbols.length} titres du Nasdaq-100 dans le relevé Finviz${date}.`;
  }

  const readAccess = async () => (await session.get(finvizAccessKey))[finvizAccessKey];
  const readStored = async () => (await local.get(key))[key];
  const takeNewer = (stored: unknown) => {
    const isNewer = isScreenerSnapshot(stored) && stored.fetchedAt >= (snapshot?.fetchedAt ?? 0);
    if (isNewer) take(stored);
    return isNewer;
  };

  async function refresh(pending: readonly string[], signal: AbortSignal): Promise<void> {
    takeNewer(await readStored());
    if (!context.reload() && isFresh(snapshot) && pending.every(symbol => records.has(symbol))) return;
    const address = wantedExport.address(await readAccess());
    if (!address)
      throw new ServiceError(
        'rights',
        'Configure Finviz Elite dans API Data et mémorise l’accès pour actualiser le Screener.',
      );
    if (!(await isFinvizAllowed('finvizElite')))
      throw new ServiceError('rights', 'Autorise Finviz Elite avec le bouton Charger.');
    signal.throwIfAborted();
    queue.say('Chargement du Screener Finviz…');
    const received: FinvizScreenerSnapshot = {
      ...(await fetchFinvizScreener(address, { signal, first: true })),
      via: 'api',
      columns,
    };
    signal.throwIfAborted();
    const stored = await readStored();
    // Another window was faster.
    if (isScreenerSnapshot(stored) && stored.fetchedAt > received.fetchedAt) return take(stored);
    take(received);
    await local.set({ [key]: received }).catch(() => {});
  }

  const queue = createFundamentalsQueue({
    symbols,
    loaded: () => records.size,
    active: context.active,
    changed: context.changed,
    async check() {
      const { pending, reason, busy } = queue.status();
      if (!context.active() || reason || pending || busy || Date.now() < nextCheck || isFresh(snapshot))
        return;
      nextCheck = Date.now() + checkEvery;
      if (!isFinvizAccess(await readAccess()) || !(await isFinvizAllowed('finvizElite'))) return;
      if (context.active() && !isFresh(snapshot)) queue.request(symbols);
    },
    async run(pending, signal): Promise<StepResult> {
      try {
        await withLock(finvizScreenerLock, () => refresh(pending, signal), { signal });
        return { done: pending, message: describe() };
      } catch (error) {
        // Asking for the same export again would bring the same.
        if (error instanceof ServiceError && error.kind === 'invalid')
          return { done: pending, message: `${error.message} Anciennes valeurs conservées.` };
        throw error;
      }
    },
  });

  function follow(changes: StorageChanges): void {
    const change = changes[key];
    const fetchedAt = (change?.newValue as FinvizScreenerSnapshot | undefined)?.fetchedAt;
    if (!change || queue.status().busy || fetchedAt === snapshot?.fetchedAt) return;
    take(change.newValue);
    queue.say(describe());
  }
  function followAccess(changes: StorageChanges): void {
    if (!changes[finvizAccessKey]?.newValue) return;
    nextCheck = 0;
    queue.grant();
  }
  local.onChanged.addListener(follow);
  session.onChanged.addListener(followAccess);

  return {
    queue,
    records: () => records,
    async load({ background = false, onProgress } = {}) {
      if (onProgress) queue.subscribe(onProgress);
      const shown = context.shown();
      const wanted = background || !shown.length ? symbols : shown;
      const isComplete =
        !context.reload() && isFresh(snapshot) && wanted.every(symbol => records.has(symbol));
      if (isComplete) queue.say(describe());
      else if (await askForFinviz('finvizElite')) {
        queue.request(wanted, background);
        await queue.wake();
      } else queue.say('Accès Finviz Elite refusé. Les relevés mémorisés restent affichés.');
      return queue.status();
    },
    async importCsv(csv) {
      const imported: FinvizScreenerSnapshot = { ...parseFinvizCsv(csv), via: 'csv' };
      await local.set({ [key]: imported }).catch(() => {
        throw new ServiceError(
          'storage',
          'Enregistrement local impossible ; le relevé précédent est conservé.',
        );
      });
      take(imported);
      queue.say(describe());
    },
    start(stored) {
      if (!snapshot) take(stored);
      const { pending, reason } = queue.status();
      const paused = reason === 'user' ? ' · en pause' : '';
      queue.say(pending ? `${pending} titre(s) en attente${paused}.` : describe());
      void queue.wake();
    },
    dispose() {
      local.onChanged.removeListener(follow);
      session.onChanged.removeListener(followAccess);
      queue.dispose();
    },
  };
}
