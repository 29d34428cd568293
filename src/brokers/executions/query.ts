/*
 * Turns the ticked filters into ranges, one per account and New York month, and gathers their
 * executions. `start` ends the former run and begins two reads side by side: VevozudU and Rithmic
 * ranges go one after another into `months`, while IBKR executions come from the relay into a
 * stored cache. `changed` announces news, and `found` then builds the answer from what is there,
 * with the trades of the running session laid over it. After each wait the code checks that its
 * run hasn't been stopped.
 */
import { errorStatus } from '../../feeds/history-request';
import { failureOf } from '../../feeds/relays/relay-error';
import { inNewYork, newYorkDate } from '../../market-time/time/clock';
import type { StorageArea } from '../../shell/host';
import { readExecutions } from '../../statistics/trades/zirivez/read-executions';
import { readFailure } from '../../statistics/trades/zirivez/read-failure';
import type { ZirivezTrade } from '../../trading/types';
import { isTwsMode } from '../ibkr/snapshot';
import { ibkrMessage } from '../ibkr/transport';
import { rithmicSide } from '../rithmic/rows';
import { createIbkrCache } from './ibkr-cache';
import type { ExecutionAccount, ExecutionContext, ExecutionRange, ExecutionRow } from './types';

/** The rows of one range by their ids. */
type RangeRows = Map<string | number, ExecutionRow>;

/**
 * Sorts a copy, because the list belongs to the filters.
 */
const descending = (values: number[]) => [...values].sort((a, b) => b - a);

/** Each account in each month (0 for January) that has begun, the newest first. */
function rangesOf(accounts: ExecutionAccount[], years: number[], months: number[], now: number) {
  return descending(years).flatMap(year =>
    descending(months).flatMap((month): ExecutionRange[] => {
      // Months run from midnight to midnight in New York: September 2025 ends at 04:00 UTC on 1
      // October. For December, month 12 rolls over into January of the next year.
      const [start, end] = [month, month + 1].map(first => inNewYork(Date.UTC(year, first), 0));
      if (start > now) return [];
      return accounts.map(account => ({ key: `${account.key}/${year}/${month}`, account, start, end }));
    }),
  );
}

/**
 * The end is excluded, so an execution at midnight belongs to one month only.
 */
const isWithin = ({ start, end }: ExecutionRange, time: number) => time >= start && time < end;

/** Lays VevozudU executions over the rows of a range; a voided one takes its row away. */
function addExecutions(rows: RangeRows, range: ExecutionRange, trades: readonly ZirivezTrade[]): RangeRows {
  for (const trade of trades) {
    // A missing timestamp gives NaN, which lies in no range, so the trade is left out.
    const time = Date.parse(trade.creationTimestamp ?? '');
    if (trade.voided) rows.delete(trade.id);
    else if (isWithin(range, time))
      rows.set(trade.id, { ...trade, time, accountKey: range.account.key, zirivez: true });
  }
  return rows;
}

/** Reads a VevozudU or Rithmic range up to a time. */
async function readRange(
  context: ExecutionContext,
  range: ExecutionRange,
  until: number,
  signal: AbortSignal,
): Promise<RangeRows> {
  const { key, broker } = range.account;
  if (broker === 'zirivez') {
    const session = { account: { id: Number(key) }, token: context.token! };
    return addExecutions(new Map(), range, await readExecutions(session, range.start, until, signal));
  }
  const { fills } = await context.rithmicFills(key, range.start, until, signal);
  if (!Array.isArray(fills)) throw new Error('Historique Rithmic indisponible.');
  // Fills without an id or a finite time are dropped, since the rows are keyed by id and sorted by
  // time.
  const own = fills.filter(fill => fill?.id && Number.isFinite(fill.time) && isWithin(range, fill.time));
  return new Map(
    own.map(fill => [fill.id, { ...fill, side: rithmicSide(fill.side), accountKey: key, rithmic: true }]),
  );
}

/** What is known of one VevozudU or Rithmic range. */
interface LoadedMonth {
  rows?: RangeRows;
  /** It was read after its end, and is never read again. */
  complete?: boolean;
  loading?: boolean;
  error?: string;
}

const refusals = new Map<number | undefined, string>([
  [429, 'VevozudU limite les requêtes. Réessaie avec Afficher.'],
  [401, 'Session VevozudU expirée.'],
]);

const ibkrPeriod = 10_000;

/** What the trader has ticked. Weekdays count from 0 for Sunday, months from 0 for January. */
export interface ExecutionFilters {
  accounts: string[];
  /**
   * An empty list lets all weekdays through, whereas an empty list of the other filters gives no
   * ranges.
   */
  weekdays: number[];
  months: number[];
  years: number[];
}

interface Run {
  filters: ExecutionFilters;
  ranges: ExecutionRange[];
  abort: AbortController;
  /**
   * The mode at the start; the run stops reading IBKR once the current mode differs.
   */
  mode?: string;
  ibkr: LoadedMonth & { timer?: ReturnType<typeof setTimeout> };
}

const compare = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0);
/**
 * Ties in time are settled by account and id, so that rows don't trade places between drawings.
 */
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
  /** By the key of their range. */
  const months = new Map<string, LoadedMonth>();
  const cache = createIbkrCache(storage);
  let run: Run | undefined;

  /** Reads the ranges that aren't complete, one after another. A failure keeps the rows that were there. */
  async function loadMonths({ ranges, abort: { signal } }: Run, asked: ExecutionContext): Promise<void> {
    const wanted = ranges.filter(
      ({ key, account }) => account.broker !== 'ibkr' && !months.get(key)?.complete,
    );
    // Carries over the old rows unless the news brings others; an earlier `loading` or `error` is
    // dropped.
    const mark = ({ key }: ExecutionRange, news: LoadedMonth) =>
      months.set(key, { rows: months.get(key)?.rows, ...news });
    // Marked before the first wait, so that `found` reports a pending answer from the start until
    // the last range is done.
    for (const range of wanted) mark(range, { loading: true });
    for (const [index, range] of wanted.entries()) {
      // A month still running is read up to the present and stays incomplete, so the next run
      // reads it again.
      const until = Math.min(range.end, Date.now() + 1);
      try {
        const rows = await readRange(asked, range, until, signal);
        // `forget` may have cleared the map meanwhile, and a late `mark` would put rows of the old
        // session back.
        if (signal.aborted) return;
        mark(range, { rows, complete: until === range.end });
      } catch (failure) {
        if (signal.aborted) return;
        const refusal = refusals.get(errorStatus(failure));
        if (refusal) {
          // Includes the refused range itself. The rest would otherwise stay marked as loading.
          for (const rest of wanted.slice(index)) mark(rest, { error: refusal });
          return changed();
        }
        mark(range, { error: `${range.account.name} · ${readFailure(failure)}` });
      }
      changed();
    }
  }

  function ibkrRanges({ abort, mode, ranges }: Run): ExecutionRange[] {
    const now = context();
    if (abort.signal.aborted || !isTwsMode(mode) || mode !== now.mode) return [];
    return listed(ranges, now).filter(({ account }) => account.broker === 'ibkr');
  }

  async function readIbkr(own: Run): Promise<boolean> {
    const { mode, executions } = await context().executions();
    // Asked again after the wait, as the accounts, the mode or the run may have changed.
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
    // `loading` is set only by `start`, so the exchange with the storage happens once per run.
    if (before.loading) await cache.exchange();
    let error: string | undefined;
    const hasNews = await readIbkr(own).catch(failure => {
      error = ibkrFailure(failure);
    });
    // The new object has no `loading`, which ends the wait for IBKR even after a failure.
    own.ibkr = { error };
    // Without this return, a stopped run would set a timer that `stop` can no longer clear.
    if (own.abort.signal.aborted) return;
    // Past months can get no new executions, so the relay is asked again only while a range is
    // still open.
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
    // Works on a copy: the session's trades may replace or remove rows here without touching what
    // was read.
    return addExecutions(new Map(months.get(range.key)?.rows), range, today).values();
  }

  function stop(): void {
    run?.abort.abort();
    clearTimeout(run?.ibkr.timer);
    // An aborted read returns without marking its ranges, so they would stay pending.
    for (const month of months.values()) month.loading = false;
  }

  return {
    stop,
    hasRun: () => run !== undefined,
    /** Forgets the query and all that was read under a VevozudU session. */
    forget(): void {
      // Stops first, so that no read fills the map again. The IBKR cache is kept.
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
      // Must be set before `refreshIbkr`, which takes it as the sign of the first round.
      run.ibkr.loading = ibkrRanges(run).length > 0;
      void refreshIbkr(run);
      void loadMonths(run, now);
    },
    /** The answer as far as it has come, the newest row first. */
    found() {
      const now = context();
      const ranges = listed(run?.ranges ?? [], now);
      const brokers = new Set(ranges.map(({ account }) => account.broker));
      const weekdays = run?.filters.weekdays ?? [];
      const rows = ranges
        .flatMap(range => [...rowsOf(range, now)])
        .filter(({ time }) => !weekdays.length || weekdays.includes(new Date(newYorkDate(time)).getUTCDay()));
      // IBKR ranges share the one state of the run, the others have their own.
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

/** The answer to a query. */
export type Found = ReturnType<ReturnType<typeof createExecutionQuery>['found']>;
