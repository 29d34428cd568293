/*
 * Fills a daily chart by trying several sources in turn until the wanted number of days is there.
 * They share one map keyed by bar time, in which pages of the contract itself replace continuous
 * bars but not the other way round. A source that fails is passed over, while an abort or a
 * refused code ends the load at once. The chart archive and the dated walk resume from the oldest
 * exact day found so far, so the order of the steps matters. Stocks and NQ or MNQ futures each
 * have a last resort: the mini chart, or days built from minutes.
 */
import { loadDatedCmeDaily, type MinuteReader } from '../../market-time/candles/cme-daily-loader';
import { slotStart } from '../../market-time/candles/external-chart-history';
import { calendarDay as day, minute } from '../../market-time/time/clock';
import type { TradingHours } from '../../market-time/time/equity-bounds';
import type { Bar } from '../../market-time/types';
import {
  type HistoryPageOptions,
  type HistorySource,
  type RelayHistoryPage,
  readIbkrHistoryPage,
} from './history-page';
import { bindIbkrMiniStock, collectIbkrHistory, olderPageEnd } from './history-walk';
import { closedIbkrChartBars } from './ibkr-bars';
import { nearestYear } from './ibkr-contracts';
import { equityConId } from './ibkr-equities';
import { failureOf, isRefusedCode, RelayError } from './relay-error';

/** Which daily candles the chart wants. */
export interface DailyChartRequest {
  symbol: string;
  /** End of the newest complete day. */
  before: number;
  /**
   * Both the goal that ends the search and the cap on the result, which keeps the newest bars.
   */
  wanted: number;
  equity: boolean;
  /** The confirmed contract of a micro or nano future. */
  microConId?: number;
  regularHours?: TradingHours;
  signal: AbortSignal;
}

const datedFuture = /^(M?NQ)([HMUZ])(\d{1,2})$/;
const emptyPages = 3;
const dayUnit = { key: '1d' };

/** Fails with what must end the whole load: the caller left, or the relay refuses its code. */
function passOnFinal(error: unknown, signal: AbortSignal): void {
  // Comes first so that a caller who left gets the signal's own reason, not the error of the
  // interrupted request.
  signal.throwIfAborted();
  if (isRefusedCode(failureOf(error).status)) throw error;
}

/**
 * The newest daily candles of an instrument of IBKR, oldest first. It asks one route of the relay after the other until
 * there are enough; candles of the dated contract go before those of the continuous series. `onPartial` gets what is
 * there after each page.
 */
export async function loadIbkrDailyChart(
  request: DailyChartRequest,
  options: HistoryPageOptions,
  onPartial: (bars: Bar[]) => void,
): Promise<Bar[]> {
  const { symbol, before, wanted, equity, microConId, regularHours, signal } = request;
  const conId = equityConId(symbol);
  const found = new Map<number, Bar>();
  const newest = () => [...found.values()].sort((a, b) => a.time - b.time).slice(-wanted);
  const isEnough = () => found.size >= wanted;
  // Skips continuous bars, because paging must resume where the contract's own days stop.
  const oldestExact = () => newest().find(({ continuous }) => !continuous);

  function add(page: RelayHistoryPage, continuous = false): void {
    // A page without a contract id fails here too, since undefined differs from the confirmed id;
    // the next check lets such a page pass.
    if (microConId !== undefined && page.conId !== microConId)
      throw new RelayError('IBKR n’a pas confirmé l’échéance sélectionnée.');
    if (conId !== undefined && page.conId !== undefined && page.conId !== conId)
      throw new RelayError('L’historique IBKR correspond à un autre instrument.');
    const hours = { equity, regularHours: page.regularHours ?? regularHours };
    // A continuous bar only fills a day that has none; a bar of the contract overwrites whatever
    // is there.
    for (const bar of closedIbkrChartBars(page.bars, dayUnit, before, hours))
      if (!continuous || !found.has(bar.time)) found.set(bar.time, { ...bar, continuous });
    if (found.size) onPartial(newest());
  }

  const read = (source: HistorySource, end: number, more: HistoryPageOptions = {}) =>
    readIbkrHistoryPage(
      {
        symbol,
        frame: '1d',
        before: end,
        source,
        count: source.startsWith('daily') ? wanted : undefined,
        signal,
      },
      { ...options, stopIfUnbound: true, ...more },
    );

  let chartPage: RelayHistoryPage | undefined;
  try {
    add(await read('daily-contract', before));
  } catch (error) {
    // A page that `add` rejects lands here as well and is treated like a failed request.
    passOnFinal(error, signal);
    try {
      chartPage = await read('chart', before);
      add(chartPage);
    } catch (failure) {
      passOnFinal(failure, signal);
    }
  }
  if (isEnough()) return newest();

  const exactEnd = oldestExact()?.endTime ?? before;
  if (!equity && microConId === undefined) {
    try {
      add(await read('daily-continuous', before), true);
    } catch (error) {
      passOnFinal(error, signal);
    }
    if (isEnough()) return newest();
  }

  let archiveError: unknown;
  const walk = { signal, onPage: (page: RelayHistoryPage) => add(page), stopWhen: isEnough };
  try {
    // If the first route failed, the chart page may already be loaded; the walk then starts from
    // it instead of asking again.
    const first = chartPage ?? (await read('chart', exactEnd));
    await collectIbkrHistory(first, end => read('chart', end), walk);
  } catch (error) {
    passOnFinal(error, signal);
    archiveError = error;
  }
  if (isEnough()) return newest();
  const dated = equity ? symbol : datedSymbol(symbol, before);
  if (!dated) {
    // The bars found so far have already gone out through `onPartial`, but the load itself still
    // fails.
    if (archiveError) throw archiveError;
    return newest();
  }

  const readDated = (frame: string, end: number) =>
    readIbkrHistoryPage(
      { symbol: dated, frame, before: end, source: 'replay', signal },
      { ...options, updateIbkrRelay: undefined },
    );
  let datedError: unknown;
  try {
    let end: number | undefined = oldestExact()?.endTime ?? before;
    // Three empty pages in a row end the walk. A page with bars resets the count: empty, empty,
    // filled, empty leaves it at 1.
    for (let empty = 0; end !== undefined && !isEnough() && empty < emptyPages; ) {
      const page: RelayHistoryPage = await readDated('1d', end);
      add({ ...page, symbol });
      empty = page.bars.length ? 0 : empty + 1;
      end = page.complete ? undefined : olderPageEnd(page);
    }
  } catch (error) {
    passOnFinal(error, signal);
    datedError = error;
  }
  if (isEnough()) return newest();

  if (equity) {
    // The mini chart is tried only if the dated walk threw, not if it merely ran out of pages. The
    // archive's error, being the earlier one, is preferred for the report.
    if (datedError) await addMiniStock(archiveError ?? datedError);
    return newest();
  }
  const readMinutes: MinuteReader = async (_, start, end) => {
    const minutes: Bar[] = [];
    for (let cutoff = end; cutoff > start; ) {
      const page = await readDated('1m', cutoff);
      // Keeping only minutes before the cutoff makes the next cutoff strictly earlier, so the loop
      // must end even if a page repeats minutes.
      const kept = page.bars.filter(({ time }) => time >= start && time < cutoff);
      minutes.unshift(...kept);
      if (page.complete || !kept.length) break;
      cutoff = kept[0].time;
    }
    return minutes;
  };
  // Asks only for the gap: with 300 wanted and 180 found, 120 days before the oldest bar held.
  const missing = { symbol: dated, before: newest()[0]?.time ?? before, wanted: wanted - found.size, signal };
  await loadDatedCmeDaily(missing, readMinutes, days => {
    for (const bar of days) if (!found.has(bar.time)) found.set(bar.time, { ...bar, continuous: false });
    onPartial(newest());
  });
  return newest();

  /** The relay's own small chart of the stock may reach further back. */
  async function addMiniStock(otherwise: unknown): Promise<void> {
    // Rounds up to the end of the day but not past the current minute, as today may still be
    // running.
    const end = Math.min(Math.ceil(before / day) * day, slotStart(Date.now(), minute));
    const readMini = (until: number) => read('mini', until, { updateIbkrRelay: undefined });
    const onPage = (page: RelayHistoryPage) => {
      if (page.conId !== conId) throw new RelayError('L’historique IBKR correspond à un autre instrument.');
      add(page);
    };
    try {
      // Throwing `otherwise` lands in the catch below, which throws it again, so the caller sees
      // the earlier failure rather than one of this fallback.
      if (!(await bindIbkrMiniStock(symbol, signal))) throw otherwise;
      await collectIbkrHistory(await readMini(end), readMini, { ...walk, onPage });
    } catch (error) {
      passOnFinal(error, signal);
      throw otherwise;
    }
  }
}

/** An index future with both digits of its year; nothing for any other symbol. */
function datedSymbol(symbol: string, before: number): string | undefined {
  const [, root, letter, year] = datedFuture.exec(symbol) ?? [];
  if (!root) return undefined;
  const full = nearestYear(year, new Date(before).getUTCFullYear());
  // A full year of 2025 turns NQU5 into NQU25; the padding keeps 2009 as 09.
  return root + letter + String(full % 100).padStart(2, '0');
}
