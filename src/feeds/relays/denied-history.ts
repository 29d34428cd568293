import { externalMinuteHistory } from '../../market-time/candles/external-chart-history';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import type { ChartInstrument, SeedDetails } from './feed-reply';
import { type RelayHistoryPage, readIbkrHistoryPage } from './history-page';
import { failureOf, isRefusedCode } from './relay-error';

/** What the recovery works on. */
export interface DeniedHistoryContext {
  symbol: string;
  conId?: number;
  extended: boolean;
  /** The chart still lacks its history. */
  isWanted(): boolean;
  isSeeded(): boolean;
  seed(rows: readonly Bar[], details: SeedDetails): number;
  instrument(confirmed: ChartInstrument): void;
}

interface Attempt {
  code: string;
  controller: AbortController;
  reading: boolean;
  nextTry: number;
  accepted: number;
  delayed: boolean;
}

/** IBKR gives delayed minutes without market data rights: those of the last quarter of an hour are missing. */
const delay = 20 * minute;
const span = 6 * 86_400_000;

/** Brings the minutes of a stock from the history route while IBKR refuses its live trades. */
export function createDeniedHistory(context: DeniedHistoryContext) {
  const { symbol, conId, extended } = context;
  let attempt: Attempt | undefined;

  function drop(): void {
    attempt?.controller.abort();
    attempt = undefined;
  }

  const isCurrent = (known: Attempt) => attempt === known && context.isWanted();

  /** True when the page brought minutes. */
  function take(known: Attempt, page: RelayHistoryPage): boolean {
    if (page.conId !== conId) return false;
    const { closed } = externalMinuteHistory(page.bars, undefined, { cutoff: page.before });
    if (!closed.length) return false;
    const { regularHours, extendedHours } = page;
    if (regularHours || extendedHours)
      context.instrument({ conId: conId!, regularHours, ...(extendedHours && { extendedHours }) });
    const historyDelayed = page.delayed === true;
    const details = { initial: !context.isSeeded(), historyCutoff: page.before, historyDelayed };
    const accepted = context.seed(closed, details);
    if (!accepted) return false;
    known.accepted = accepted;
    known.delayed = historyDelayed;
    return true;
  }

  async function read(known: Attempt): Promise<void> {
    const before = Math.floor((Date.now() - delay) / minute) * minute;
    const { signal } = known.controller;
    let found = false;
    for (const source of ['replay', 'chart'] as const) {
      try {
        const from = source === 'replay' ? before - span : undefined;
        const request = { symbol, frame: '1m', before, source, signal, extended, from };
        const page = await readIbkrHistoryPage(request, { stopIfUnbound: true });
        if (!isCurrent(known)) return;
        found = take(known, page);
        if (found) break;
      } catch (error) {
        if (signal.aborted || isRefusedCode(failureOf(error).status)) break;
      }
    }
    known.reading = false;
    known.nextTry = Date.now() + (found ? 5 * minute : minute / 2);
  }

  return {
    drop,
    /** Reads now, unless it is being read or was lately. */
    run(code: string): void {
      if (attempt && attempt.code !== code) drop();
      if (attempt?.reading || Date.now() < (attempt?.nextTry ?? 0)) return;
      attempt ??= {
        code,
        controller: new AbortController(),
        reading: false,
        nextTry: 0,
        accepted: 0,
        delayed: false,
      };
      attempt.reading = true;
      void read(attempt);
    },
    /** Minutes that the chart took over from here. */
    accepted: () => attempt?.accepted ?? 0,
    delayed: () => attempt?.delayed ?? false,
  };
}
