/*
 * Extends the daily series of the live market backwards until it holds as many days as the chart
 * wants. Each round requests the days before the oldest one known, merges them into the series
 * itself and counts again, so the number still missing shrinks from page to page. A record on the
 * series keeps parallel reads out, spaces repeats and carries the error text for the trader. Each
 * merge also recomputes the indicators that hang on the closed days.
 */
import { mergeBars } from '../../market-time/candles/bars';
import { normalizeLiveDays } from '../../market-time/candles/live-daily';
import { calendarDay as day } from '../../market-time/time/clock';
import { frames, historyLimit, stretchHistoryLimit } from '../../market-time/time/frames';
import type { Bar } from '../../market-time/types';
import { guard } from '../../shell/guard';
import { isCancelled } from '../../shell/net/failures';
import { updateClosedIndicators } from '../closed-indicators';
import { errorStatus, historyRequest, retrieveBars } from '../history-request';
import type { LiveMarketState, LiveSeries } from '../types';
import { type ChartHistoryContext, retryAfterError, retryAfterSuccess } from './context';

/**
 * Relies on the daily unit being the last of the list.
 */
const dayFrame = frames[frames.length - 1];

/** Reads the days that the chart asks for beyond VevozudU's daily series, page by page. Never fails. */
export async function extendZirivezDailyChart(
  context: ChartHistoryContext,
  state: LiveMarketState,
  wanted: number,
): Promise<void> {
  const series = state.series.get('1d');
  const count = () => series!.closed.length + (series!.current ? 1 : 0);
  // Without a closed day there is no point to read back from. After a 429 no further request is
  // sent.
  if (!series?.closed.length || state.historyLimited || series.errorStatus === 429 || count() >= wanted)
    return;
  const last = series.zirivezDailyHistory;
  // Asking for more days than last time goes through at once, even when the last read failed
  // moments ago.
  if (last?.pending || (last && wanted <= last.wanted && Date.now() < last.retryAt)) return;

  const record = { wanted, pending: true, retryAt: 0, error: undefined as string | undefined, short: false };
  series.zirivezDailyHistory = record;
  const isLive = () => context.state.market === state && !state.abort.signal.aborted;
  // Kept apart from `isLive`: when the chart turns to another unit, the page under way is still
  // added and only the next one is not requested.
  const isShown = () => context.chartFrame() === '1d' && !context.state.replayMarket;
  try {
    let cursor = series.closed[0].time;
    while (count() < wanted && isLive() && isShown()) {
      const older = await readDays(context, state, cursor, wanted - count());
      // The market may have changed during the read, and its days must not reach an abandoned
      // state. The `finally` block still closes the record.
      if (!isLive()) return;
      if (!older.length) break;
      // Moves the cursor to the first day of the page, so that the next request ends just before
      // it.
      cursor = older[0].time;
      addDays(context, state, series, older);
    }
  } catch (error) {
    if (isLive() && !isCancelled(error)) record.error = (error as Error).message;
  } finally {
    record.pending = false;
    record.short = count() < wanted;
    const wait = record.error ? retryAfterError : retryAfterSuccess;
    // A read cut short by a change of unit or a replay may resume as soon as the days are shown
    // again.
    record.retryAt = isShown() ? Date.now() + wait : 0;
    if (isLive()) {
      context.requestChart();
      // `pending` has to be false by now, or this new look would be turned away like the calls
      // made during the read.
      if (context.chartBarCount() > wanted) context.again(state);
    }
  }
}

async function readDays(
  { state: { token }, rejectSession }: ChartHistoryContext,
  state: LiveMarketState,
  cursor: number,
  missing: number,
): Promise<Bar[]> {
  // The market trades five days of seven.
  const start = cursor - (Math.ceil(1.6 * missing) + 7) * day;
  // Ten missing days give 16 + 7 = 23 calendar days, where 14 would do without holidays. Ending
  // one millisecond before the cursor leaves out the day that starts there.
  const request = historyRequest(dayFrame, start, cursor - 1, missing);
  try {
    const bars = await retrieveBars(state.contract!.id, request, token, state.abort.signal);
    // Drops a day that reaches past the cursor, since it would overlap the oldest one held.
    return normalizeLiveDays(bars).filter(({ endTime }) => endTime! <= cursor);
  } catch (error) {
    // Passed on unchanged, because the caller recognises a cancellation and then notes no error.
    if (isCancelled(error)) throw error;
    const status = errorStatus(error);
    if (token && status === 401) rejectSession(token);
    throw new Error(
      status ? `Historique VevozudU indisponible (HTTP ${status}).` : 'Bougies VevozudU manquantes.',
    );
  }
}

function addDays(
  context: ChartHistoryContext,
  state: LiveMarketState,
  series: LiveSeries,
  older: readonly Bar[],
): void {
  series.closed = mergeBars(older, series.closed, historyLimit);
  // This longer history is extended only where the series already keeps one, and under its own
  // limit.
  if (series.stretchHistory)
    series.stretchHistory = mergeBars(older, series.stretchHistory, stretchHistoryLimit);
  series.revision++;
  // Has to follow the merge, as the averages and the next-bar figures are computed from
  // `series.closed`.
  guard('daily indicators', () =>
    updateClosedIndicators(context.alerts, state, series, dayFrame.label, Date.now()),
  );
  context.requestPanel();
}
