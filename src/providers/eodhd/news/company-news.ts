import { calendarDay, minute, sessionClock } from '../../../market-time/time/clock';
import { ndxNewsWeights, topNasdaqNewsSymbols } from '../../../news/nasdaq-scope';
import type { IndexWeights } from '../../../news/types';

/** Whose news the open views want, and the longest window among them. */
export interface EodhdNewsScope {
  scope?: string;
  minutes?: number;
}

/** The reading of every company of a scope, page by page. */
export interface CompanyNewsScan {
  signature: string;
  scope: string;
  maxAgeDays: number;
  symbols: string[];
  /** New York dates. */
  from: string;
  to: string;
  pending: { symbol: string; offset: number }[];
  /** Read to their last page. */
  completed: Set<string>;
  /** Failed, or cut short. */
  partial: Set<string>;
  refreshAt: number;
}

/** One request to the news route. */
export interface CompanyNewsTarget {
  symbol: string;
  params: { s: string; limit: number; offset: number; from?: string; to?: string; direction?: number };
  maxAgeDays: number;
  /** A target of the slow rotation has none. */
  scan?: CompanyNewsScan;
}

/** Decides which companies' news are asked of EODHD, and when. */
export interface EodhdCompanyNews {
  /** The requests to send now; mostly none. */
  take(
    scope: EodhdNewsScope | undefined,
    weights: IndexWeights,
    now: number,
    force?: boolean,
  ): CompanyNewsTarget[];
  /** Tells the number of rows of an answer, or its failure. */
  complete(target: CompanyNewsTarget, size: number, error?: unknown): void;
  /** Gives back requests whose answers were dropped. */
  restore(targets: readonly CompanyNewsTarget[]): void;
  coverage(
    scope: EodhdNewsScope | undefined,
    enabled: boolean,
    quota?: boolean,
  ): { scope: string; label: string } | undefined;
}

const recentDays = 1.5;
const pageSize = 100;
const mostRows = 10_000;

const scopeName = ({ scope }: EodhdNewsScope = {}) =>
  scope === 'ndx' || scope === 'ndx-top10' ? scope : undefined;
const requestOf = ({ symbol, params }: CompanyNewsTarget) => ({ symbol, offset: params.offset });

/** The scan that is due: the running one, or a new one. */
function scanAt(
  last: CompanyNewsScan | undefined,
  scope: string,
  minutes: number,
  weights: IndexWeights,
  now: number,
): CompanyNewsScan {
  const symbols = [
    ...new Set([...topNasdaqNewsSymbols(weights), ...(scope === 'ndx' ? ndxNewsWeights.keys() : [])]),
  ];
  const signature = [scope, minutes, ...symbols.toSorted()].join();
  const same = last?.signature === signature ? last : undefined;
  if (same && (same.pending.length || now < same.refreshAt)) return same;
  const isWhole = same && symbols.every(symbol => same.completed.has(symbol));
  const maxAgeDays = isWhole ? recentDays : Math.min(30, Math.max(recentDays, minutes / 1440));
  return {
    signature,
    scope,
    maxAgeDays,
    symbols,
    from: sessionClock(now - maxAgeDays * calendarDay).date,
    to: sessionClock(now).date,
    pending: symbols.map(symbol => ({ symbol, offset: 0 })),
    completed: new Set(same?.completed),
    partial: new Set(),
    refreshAt: now + 5 * minute,
  };
}

function progress({ pending, completed, partial, symbols }: CompanyNewsScan, quota: boolean): string {
  const count = `EODHD · ${completed.size}/${symbols.length} symboles`;
  if (quota) return `${count} · quota atteint`;
  if (pending.length || completed.size + partial.size < symbols.length) return `${count} · collecte en cours`;
  return partial.size ? `${count} · collecte partielle` : count;
}

/** Plans a scan of the scope that a view asks for; without one, two of the largest companies a minute. */
export function createEodhdCompanyNews(): EodhdCompanyNews {
  let state = { scan: undefined as CompanyNewsScan | undefined, turn: 0, nextBatch: 0, nextTop: 0 };

  function rotate(weights: IndexWeights, now: number): CompanyNewsTarget[] {
    const candidates = [...topNasdaqNewsSymbols(weights)].filter(symbol => weights.has(symbol));
    if (!candidates.length) return [];
    const symbols = new Set([state.turn, state.turn + 1].map(turn => candidates[turn % candidates.length]));
    state.turn += 2;
    state.nextTop = now + minute;
    return [...symbols].map(symbol => ({
      symbol,
      params: { s: `${symbol}.US`, limit: 30, offset: 0 },
      maxAgeDays: recentDays,
    }));
  }

  return {
    take(scope, weights, now, force = false) {
      const name = scopeName(scope);
      if (!name) return force || now >= state.nextTop ? rotate(weights, now) : [];
      const scan = scanAt(state.scan, name, scope?.minutes ?? 0, weights, now);
      if (scan !== state.scan) state = { ...state, scan, nextBatch: 0 };
      if (now < state.nextBatch || !scan.pending.length) return [];
      state.nextBatch = now + 5000;
      const { from, to, maxAgeDays } = scan;
      return scan.pending.splice(0, 6).map(({ symbol, offset }) => ({
        symbol,
        maxAgeDays,
        scan,
        params: { s: `${symbol}.US`, from, to, direction: 1, limit: pageSize, offset },
      }));
    },
    complete(target, size, error) {
      const { scan, symbol } = target;
      if (!scan || scan !== state.scan) return;
      const offset = target.params.offset + pageSize;
      if (!error && size < pageSize) {
        scan.completed.add(symbol);
        scan.partial.delete(symbol);
      } else if (!error && offset < mostRows) scan.pending.push({ symbol, offset });
      else {
        scan.partial.add(symbol);
        scan.completed.delete(symbol);
        if ((error as { kind?: string } | undefined)?.kind === 'quota')
          scan.pending.unshift(requestOf(target));
      }
    },
    restore(targets) {
      state.scan?.pending.unshift(...targets.filter(({ scan }) => scan === state.scan).map(requestOf));
    },
    coverage(wanted, enabled, quota = false) {
      const scope = scopeName(wanted);
      if (!scope) return undefined;
      if (!enabled) return { scope, label: 'EODHD par symbole · en pause' };
      return {
        scope,
        label: state.scan?.scope === scope ? progress(state.scan, quota) : 'EODHD par symbole · en attente',
      };
    },
  };
}
