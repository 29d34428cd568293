import { failureOf } from '../../feeds/relays/relay-error';
import { newYorkDate } from '../../market-time/time/clock';
import type { StorageArea } from '../../shell/host';
import { isTwsMode } from '../ibkr/snapshot';
import { ibkrMessage } from '../ibkr/transport';
import { createIbkrCache } from './ibkr-cache';
import { type LoadedMonth, type LoadedMonths, loadMonths } from './months';
import { addExecutions, isWithin, rangesOf } from './ranges';
import type { ExecutionAccount, ExecutionContext, ExecutionRange, ExecutionRow } from './types';

const ibkrPeriod = 10_000;

/** What the trader has ticked. Weekdays count from 0 for Sunday, months from 0 for January. */
export interface ExecutionFilters {
  accounts: string[];
  weekdays: number[];
  months: number[];
  years: number[];
}

/** The answer to a query as far as it has come, the newest row first. */
export interface Found {
  accounts: number;
  brokers: Set<ExecutionAccount['broker']>;
  rows: ExecutionRow[];
  pending: boolean;
  errors: string[];
}

interface Run {
  filters: ExecutionFilters;
  ranges: ExecutionRange[];
  abort: AbortController;
  mode?: string;
  ibkr: LoadedMonth & { timer?: ReturnType<typeof setTimeout> };
}

const compare = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0);
const newestFirst = (a: ExecutionRow, b: ExecutionRow) =>
  b.time - a.time || compare(a.accountKey, b.accountKey) || compare(String(b.id), String(a.id));

const listed = (ranges: ExecutionRange[], { accounts }: ExecutionContext) =>
  ranges.filter(({ account }) => accounts.some(({ key }) => key === account.key));

const ibkrFailure = (error: unknown) =>
  failureOf(error).status === 404
    ? 'IBKR · Relance le relais fourni avec cette version pour lire les exécutions.'
    : `IBKR · ${ibkrMessage(error)}`;

/** Reads the executions of all brokers for one set of filters at a time. */
export function createExecutionQuery(
  context: () => ExecutionContext,
  storage: StorageArea,
  changed: () => void,
) {
  const months: LoadedMonths = new Map();
  const cache = createIbkrCache(storage);
  let run: Run | undefined;

  function ibkrRanges({ abort, mode, ranges }: Run): ExecutionRange[] {
    const now = context();
    if (abort.signal.aborted || !isTwsMode(mode) || mode !== now.mode) return [];
    return listed(ranges, now).filter(({ account }) => account.broker === 'ibkr');
  }

  async function readIbkr(own: Run): Promise<boolean> {
    const { mode, executions } = await context().executions();
    if (!ibkrRanges(own).length || mode !== own.mode) return false;
    if (!Array.isArray(executions)) throw new Error('Historique IBKR indisponible.');
    const keys = context().accounts.map(({ key }) => key);
    return cache.add(
      executions.filter(row => keys.includes(`ibkr:${row?.account}`)),
      mode!,
    );
  }

  async function refreshIbkr(own: Run): Promise<void> {
    const before = own.ibkr;
    if (!ibkrRanges(own).length) return;
    if (before.loading) await cache.exchange();
    let error: string | undefined;
    const hasNews = await readIbkr(own).catch(failure => {
      error = ibkrFailure(failure);
    });
    own.ibkr = { error };
    if (own.abort.signal.aborted) return;
    if (ibkrRanges(own).some(({ end }) => end > Date.now()))
      own.ibkr.timer = setTimeout(() => void refreshIbkr(own), ibkrPeriod);
    if (hasNews || before.loading || before.error !== error) changed();
  }

  function rowsOf(range: ExecutionRange, { session, mode }: ExecutionContext): Iterable<ExecutionRow> {
    const { key, broker } = range.account;
    if (broker === 'ibkr')
      return cache
        .rows()
        .filter(row => row.mode === mode && row.accountKey === key && isWithin(range, row.time));
    const today = (session?.accountKey === key && session.trades) || [];
    return addExecutions(new Map(months.get(range.key)?.rows), range, today).values();
  }

  function stop(): void {
    run?.abort.abort();
    clearTimeout(run?.ibkr.timer);
    for (const month of months.values()) month.loading = false;
  }

  return {
    stop,
    hasRun: () => run !== undefined,
    /** Forgets the query and all that was read under a VevozudU session. */
    forget(): void {
      stop();
      run = undefined;
      months.clear();
    },
    start(filters: ExecutionFilters): void {
      stop();
      const now = context();
      const accounts = now.accounts.filter(({ key }) => filters.accounts.includes(key));
      const ranges = rangesOf(accounts, filters.years, filters.months, Date.now());
      run = { filters, ranges, abort: new AbortController(), mode: now.mode, ibkr: {} };
      run.ibkr.loading = ibkrRanges(run).length > 0;
      void refreshIbkr(run);
      void loadMonths(months, ranges, now, run.abort.signal, changed);
    },
    found(): Found {
      const now = context();
      const ranges = listed(run?.ranges ?? [], now);
      const brokers = new Set(ranges.map(({ account }) => account.broker));
      const weekdays = run?.filters.weekdays ?? [];
      const rows = ranges
        .flatMap(range => [...rowsOf(range, now)])
        .filter(({ time }) => !weekdays.length || weekdays.includes(new Date(newYorkDate(time)).getUTCDay()));
      const reads = ranges.map(({ key, account }) =>
        account.broker === 'ibkr' ? run!.ibkr : months.get(key),
      );
      return {
        accounts: run?.filters.accounts.length ?? 0,
        brokers,
        rows: rows.sort(newestFirst),
        pending: reads.some(read => !read || read.loading),
        errors: [...new Set(reads.flatMap(read => read?.error ?? []))],
      };
    },
  };
}
