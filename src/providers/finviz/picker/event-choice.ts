import { ndxConstituents, ndxWeightStorageKey } from '../../../market-time/nasdaq-roster';
import type { StorageArea, StorageChanges } from '../../../shell/host';
import type { EventChoice } from '../chart-events/overlay';
import { type FinvizEventKind, finvizEventKinds, issuerSymbol, nasdaqSymbols } from '../events/event';
import { type CompanyRanking, rankCompanies } from './ranking';

const prefix = 'chartFinvizSelectionV1';

/** One company and one kind of events, with whether they are shown. */
export type ChoiceChange = readonly [symbol: string, kind: FinvizEventKind, shown: boolean];

/** Which events of which companies the chart shows, the same in all windows. */
export interface FinvizEventChoice extends EventChoice {
  /** Ends when the stored choices have been read. */
  ready: Promise<void>;
  isShown(symbol: string, kind: FinvizEventKind): boolean;
  /** Changes some choices here at once, then in the storage. */
  change(changes: readonly ChoiceChange[]): void;
  ranking(): CompanyRanking;
  /** The ten heaviest companies, the heaviest first. */
  topTenSymbols(): string[];
  /** What went wrong with the storage, for the trader. */
  notice(): string;
  dispose(): void;
}

const keyOf = (symbol: string, kind: FinvizEventKind) => `${prefix}:${symbol}:${kind}`;
const symbols = [...nasdaqSymbols];
const keys = symbols.flatMap(symbol => finvizEventKinds.map(kind => keyOf(symbol, kind)));

/** Follows the stored choices: each has a key of its own, so that windows never undo each other's. */
export function createEventChoice(area: StorageArea, changed: () => void): FinvizEventChoice {
  /** What is stored; a missing one is shown. */
  const stored = new Map<string, boolean>();
  /** What is being written, with the number of the change that did it last. */
  const pending = new Map<string, { shown: boolean; change: number }>();
  /** Keys of which the storage has told since the last write began. */
  const heard = new Set<string>();
  let ranking = rankCompanies(undefined, Date.now());
  let hasWeights = false;
  let lastChange = 0;
  let writes = Promise.resolve();
  let notice = '';
  let disposed = false;

  const isShownKey = (key: string) => pending.get(key)?.shown ?? stored.get(key) ?? true;
  const isShown = (symbol: string, kind: FinvizEventKind) => isShownKey(keyOf(symbol, kind));

  function follow(changes: StorageChanges): void {
    let isNews = false;
    for (const [key, { newValue }] of Object.entries(changes)) {
      if (key === ndxWeightStorageKey) {
        hasWeights = true;
        ranking = rankCompanies(newValue, Date.now());
      } else if (key.startsWith(prefix)) {
        heard.add(key);
        stored.set(key, newValue !== false);
      } else continue;
      isNews = true;
    }
    if (isNews) changed();
  }
  area.onChanged.addListener(follow);

  async function write(values: Record<string, boolean>, change: number): Promise<void> {
    heard.clear();
    try {
      await area.set(values);
      // What another window has written meanwhile is newer.
      for (const [key, shown] of Object.entries(values)) if (!heard.has(key)) stored.set(key, shown);
    } catch {
      if (change === lastChange) notice = 'Sélection non enregistrée. Réessaie.';
    }
    for (const key of Object.keys(values)) if (pending.get(key)?.change === change) pending.delete(key);
    if (!disposed) changed();
  }

  const ready = area.get([...keys, ndxWeightStorageKey]).then(
    values => {
      if (disposed) return;
      if (!hasWeights && values[ndxWeightStorageKey])
        ranking = rankCompanies(values[ndxWeightStorageKey], Date.now());
      for (const key of keys) if (!stored.has(key) && values[key] === false) stored.set(key, false);
      changed();
    },
    () => {
      if (!lastChange) notice = 'Sélection enregistrée indisponible.';
      changed();
    },
  );

  return {
    ready,
    isShown,
    allows({ symbol, kind }) {
      const issuer = issuerSymbol(symbol);
      return nasdaqSymbols.has(issuer) && finvizEventKinds.includes(kind) && isShown(issuer, kind);
    },
    selection(kind) {
      const shown = symbols.filter(symbol => isShown(symbol, kind));
      return shown.length === symbols.length ? undefined : shown;
    },
    change(changes) {
      const news = changes.filter(([symbol, kind, shown]) => isShown(symbol, kind) !== shown);
      if (!news.length) return;
      const change = ++lastChange;
      const values = Object.fromEntries(news.map(([symbol, kind, shown]) => [keyOf(symbol, kind), shown]));
      for (const [key, shown] of Object.entries(values)) pending.set(key, { shown, change });
      notice = '';
      changed();
      writes = writes.then(() => write(values, change));
    },
    ranking: () => ranking,
    topTenSymbols: () => ranking.rows.slice(0, 10).map(([symbol]) => symbol),
    notice: () => notice,
    dispose() {
      disposed = true;
      area.onChanged.removeListener(follow);
    },
  };
}

/** All companies of the index with their names, by symbol. */
export const pickedCompanies = ndxConstituents.toSorted(([a], [b]) => a.localeCompare(b));
