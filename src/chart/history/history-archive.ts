import { errorStatus, historyRequest, retrieveBars } from '../../feeds/history-request';
import type { LiveMarketState } from '../../feeds/types';
import { firstBarFrom } from '../../market-time/candles/bars';
import { normalizeLiveDays } from '../../market-time/candles/live-daily';
import { calendarDay } from '../../market-time/time/clock';
import { frames } from '../../market-time/time/frames';
import { isCancelled } from '../../shell/net/failures';
import type { ChartSource } from '../chart-source';

/** The most older bars that one request brings. */
export const chartArchiveLimit = 20_000;

/** What the archive needs of the window around it. */
export interface ArchiveContext {
  market(): LiveMarketState | undefined;
  token(): string | undefined;
  requestChart(): void;
  /** Ends the session that VevozudU no longer accepts. */
  rejectSession(token: string): void;
}

/** Whether VevozudU can be asked for the older bars of a unit: once, and again after a failure. */
export function canLoadArchive(key: string, source: ChartSource | undefined): boolean {
  if (!source?.closed.length || key === 'tick' || source.replay || source.fromMinutes) return false;
  return !source.chartArchive && !source.chartArchiveLoading;
}

/** Reads the deepest history that VevozudU has for a unit of the live chart. Never fails: the series tells. */
export async function loadChartArchive(context: ArchiveContext, key: string): Promise<void> {
  const state = context.market();
  const series: ChartSource | undefined = state?.series.get(key);
  const frame = frames.find(unit => unit.key === key);
  if (
    !state?.contract ||
    state.feedProvider !== 'zirivez' ||
    !frame ||
    !series ||
    !canLoadArchive(key, series)
  )
    return;
  const token = context.token();
  const end = series.closed[0].time - 1;
  // The market does not trade around the clock, hence the margin.
  const days = Math.max(30, Math.ceil(((chartArchiveLimit * frame.minutes!) / 1440) * 2.25) + 5);
  const request = historyRequest(frame, end - days * calendarDay, end, chartArchiveLimit);
  // The series drops its oldest bars while the answer is on its way: they would be in neither.
  const held = [...series.closed];
  series.chartArchiveLoading = true;
  series.chartArchiveError = false;
  context.requestChart();
  try {
    const archive = await retrieveBars(state.contract.id, request, token, state.abort.signal);
    if (context.market() !== state) return;
    const older = (key === '1d' ? normalizeLiveDays(archive) : archive).filter(({ time }) => time <= end);
    series.chartArchive = older.concat(held);
    series.revision++;
  } catch (error) {
    if (context.market() !== state || isCancelled(error)) return;
    series.chartArchiveError = true;
    if (token && errorStatus(error) === 401) context.rejectSession(token);
  } finally {
    series.chartArchiveLoading = false;
    if (context.market() === state) context.requestChart();
  }
}

/**
 * Copies the closed bars behind their archives. A series drops its oldest bars as it goes on: without a copy a hole
 * would open between the archive and the bars that are left.
 */
export function keepArchivesWhole({ series }: Pick<LiveMarketState, 'series'>): void {
  for (const { closed, chartArchive } of series.values())
    if (chartArchive?.length && closed.length)
      chartArchive.splice(firstBarFrom(chartArchive, closed[0].time), Number.POSITIVE_INFINITY, ...closed);
}
