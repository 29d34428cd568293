/*
 * Works out how many daily candles a chart of days, weeks or months needs, loads the lacking ones
 * from before the replay's start and words the chart's caption. Days that arrive go into the daily
 * series first, then into the series made from days, and the indicators are warmed once after
 * both. The state's `dailyDepth` links one call to the next: it bars a second load while one is
 * pending, holds back a repeat until its retry time, and gives the caption its notice.
 */
import { mergeBars } from '../../market-time/candles/bars';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { extendReplayDailyContext, prependReplayCalendarBars } from '../data/daily-context';
import { calendarReplayFrames } from '../data/frames';
import type { ReplayMarket } from '../types';
import { warmReplayIndicators } from './candles';

const unitWords: Record<string, string> = { '1d': 'Daily', '1w': 'hebdomadaires', '1mo': 'mensuelles' };
/** Weeks and months are made of days. */
const calendarDays = 420;
const waitAfterError = 45_000;
const waitAfterLoad = 45 * minute;

/** What the chart asks for. */
export interface ChartWish {
  unitKey: string;
  barCount: number;
}

/** The number of daily candles that the chart needs; 0 for none. */
export function replayHistoryDepth({ replayData }: ReplayMarket, { unitKey, barCount }: ChartWish): number {
  if (unitKey === '1d') return barCount;
  // Weeks with 100 candles wanted ask for 420 days, and with 500 for 500; a replay whose data has
  // no `lazyCalendar` asks for none.
  return unitKey in unitWords && replayData.lazyCalendar ? Math.max(barCount, calendarDays) : 0;
}

function takeOlderDays(state: ReplayMarket, days: Bar[]): void {
  const daily = state.series.get('1d')!;
  // The series objects are changed in place, so whoever holds one from `state.series` sees the
  // added candles.
  Object.assign(daily, { closed: mergeBars(days, daily.closed, Infinity), error: false });
  daily.revision++;
  for (const { key } of calendarReplayFrames) {
    const series = state.series.get(key)!;
    const grid = state.replayData.contexts.get(key)!;
    const candles = prependReplayCalendarBars(grid, days, series.closed, series.current, state.replayTime);
    Object.assign(series, candles, { error: false });
    series.revision++;
  }
  warmReplayIndicators(state);
}

/** Loads the days before the start that the chart wants, one load at a time. It ends silently with its state. */
export async function refreshMainReplayHistory(
  state: ReplayMarket,
  wish: () => ChartWish,
  calls: { daysCame(): void; requestChart(): void },
): Promise<void> {
  const wanted = replayHistoryDepth(state, wish());
  const { closed, current } = state.series.get('1d')!;
  const before = state.dailyDepth;
  // The running day counts too: 419 closed days and a current one meet a wish for 420. A depth of
  // 0 also ends here.
  if (closed.length + (current ? 1 : 0) >= wanted || before?.pending) return;
  // The wait holds back a wish that the last load already covered. After a load for 420 days, a
  // wish for 500 goes through at once. A pending load has returned above, so `retryAt` is set.
  if (before && before.wanted >= wanted && Date.now() < before.retryAt!) return;

  const { signal } = state.historyAbort;
  // Set before the first await, so that a call made during the load returns at the pending check.
  state.dailyDepth = { wanted, pending: true };
  calls.requestChart();
  let error: string | undefined;
  try {
    await extendReplayDailyContext(state.replayData, wanted, signal, days => {
      takeOlderDays(state, days);
      calls.daysCame();
    });
  } catch (failure) {
    error = failure instanceof Error ? failure.message : String(failure);
  }
  // After an abort `dailyDepth` stays pending, and `startMainReplay` does not hand a pending one
  // on to the next state.
  if (signal.aborted) return;
  const retryAt = Date.now() + (error === undefined ? waitAfterLoad : waitAfterError);
  state.dailyDepth = { wanted, pending: false, error, retryAt };
  calls.requestChart();
  // The wish may have grown during the load, say from 420 to 600. The new depth exceeds the one
  // just recorded, so the retry wait does not stop this call.
  if (replayHistoryDepth(state, wish()) > wanted) await refreshMainReplayHistory(state, wish, calls);
}

/** The caption of a chart of days, weeks or months that shows `count` candles; empty for other units. */
export function replayDailyHistoryStatus(
  state: ReplayMarket,
  wish: ChartWish,
  count: number,
  followsLast: boolean,
): string {
  if (!replayHistoryDepth(state, wish)) return '';
  const { pending, error } = state.dailyDepth ?? {};
  const shortage = state.local
    ? 'Ajoute des ticks antérieurs pour cette échéance.'
    : 'Le fournisseur a retourné moins de séances sur cette échéance.';
  // A running load hides an older error, and an error hides the shortage. The shortage is told
  // just to a chart that follows the last candle, as one scrolled back may show fewer for that
  // reason alone.
  const notice = pending
    ? 'Chargement des séances avant le départ…'
    : (error ?? (count < wish.barCount && followsLast ? shortage : ''));
  const caption = `${count} / ${wish.barCount} bougies ${unitWords[wish.unitKey]} · Replay`;
  return notice ? `${caption} · ${notice}` : caption;
}
