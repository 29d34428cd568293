import { ndxNewsWeights, topNasdaqNewsSymbols } from '../../../news/nasdaq-scope';
import { ServiceError } from '../../../shell/net/service-error';
import type { FinvizNewsSnapshot } from './headline';
import { loadFinvizStockNews } from './load';

/** The news of companies, each read from its own page. */
export interface CompanyNewsSnapshot extends FinvizNewsSnapshot {
  /** When the page of each company was last read. */
  checked: Record<string, number>;
}

/** Whose news somebody wants to see: the whole index, or its heaviest companies. */
export type CompanyNewsScope = 'ndx' | 'ndx-top10';

const pagesAtOnce = 3;
const afterFailure = 2 * 60_000;
const topInterval = 3 * 60_000;
const otherInterval = 15 * 60_000;

/** Chooses which companies are read next: all at once would be too many. */
export interface CompanyNewsPlan {
  /** The companies that are followed, the heaviest first. */
  readonly symbols: readonly string[];
  /** Whether this changed anything. */
  setScope(scope: CompanyNewsScope | undefined, weights?: ReadonlyMap<string, number>): boolean;
  /** When the next company is due. */
  nextDue(checked: Record<string, number> | undefined): number;
  /** Reads the companies that are due, a few at a time. Fails when none could be read. */
  load(checked: Record<string, number> | undefined, signal: AbortSignal): Promise<CompanyNewsSnapshot>;
  /** Failures are forgotten: every company may be read at once. */
  reset(): void;
}

/** The plan of a window; it follows nobody yet. */
export function createCompanyNewsPlan(): CompanyNewsPlan {
  let scope: CompanyNewsScope | undefined;
  let weights: ReadonlyMap<string, number> | undefined;
  let top: ReadonlySet<string> = new Set();
  let symbols: readonly string[] = [];
  const retryAt = new Map<string, number>();

  function dueAt(symbol: string, checked: Record<string, number> = {}): number {
    const interval = top.has(symbol) ? topInterval : otherInterval;
    return Math.max(retryAt.get(symbol) ?? 0, (checked[symbol] ?? 0) + interval);
  }

  return {
    get symbols() {
      return symbols;
    },
    setScope(newScope, newWeights) {
      if (newScope === scope && newWeights === weights) return false;
      [scope, weights] = [newScope, newWeights];
      top = topNasdaqNewsSymbols(weights);
      const others = scope === 'ndx' ? ndxNewsWeights.keys() : [];
      symbols = scope ? [...new Set([...top, ...others])] : [];
      return true;
    },
    nextDue: checked => Math.min(...symbols.map(symbol => dueAt(symbol, checked))),
    async load(checked, signal) {
      const batch = symbols.filter(symbol => dueAt(symbol, checked) <= Date.now()).slice(0, pagesAtOnce);
      const results = await Promise.allSettled(batch.map(symbol => loadFinvizStockNews(symbol, { signal })));
      const now = Date.now();
      const failures: ServiceError[] = [];
      const snapshot: CompanyNewsSnapshot = {
        source: 'Finviz',
        via: 'public',
        fetchedAt: now,
        headlines: [],
        checked: {},
      };
      results.forEach((result, index) => {
        const symbol = batch[index];
        if (result.status === 'fulfilled') {
          snapshot.checked[symbol] = result.value.fetchedAt;
          snapshot.headlines.push(...result.value.headlines);
          retryAt.delete(symbol);
        } else {
          failures.push(result.reason);
          retryAt.set(symbol, now + afterFailure);
        }
      });
      const first = (kind: ServiceError['kind']) => failures.find(failure => failure.kind === kind);
      if (failures.length === batch.length)
        throw (
          first('quota') ?? first('rights') ?? failures[0] ?? new ServiceError('invalid', 'Aucune société.')
        );
      const retryAfter = first('quota')?.retryAfter;
      return retryAfter ? { ...snapshot, retryAfter } : snapshot;
    },
    reset: () => retryAt.clear(),
  };
}
