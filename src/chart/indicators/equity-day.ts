import type { MinuteSeries } from '../../market-time/candles/bars';
import { firstBarFrom } from '../../market-time/candles/bars';
import { inNewYork, newYorkDate } from '../../market-time/time/clock';
import type { Bar, BarSeries, ChartLevel, Span } from '../../market-time/types';

/** The regular session of a stock on the New York date of a time: 09:30 to 16:00. */
export function regularEquitySession(time: number): Span {
  const date = newYorkDate(time);
  return { start: inNewYork(date, 9 * 60 + 30), end: inNewYork(date, 16 * 60) };
}

/** The opening price of a stock's regular session, once it is known at `reference`. */
export function regularEquityOpen(
  minute: (MinuteSeries & Pick<BarSeries, 'indicatorHistory' | 'chartArchive'>) | undefined,
  { start }: Pick<Span, 'start'>,
  reference: number,
): ChartLevel | undefined {
  if (!minute || start > reference) return undefined;
  const { current, sessionMinutes, closed, indicatorHistory, chartArchive } = minute;
  const candidates = [sessionMinutes, closed, indicatorHistory, chartArchive].map(
    (bars): Bar | undefined => bars?.[firstBarFrom(bars, start)],
  );
  const bar = [current, ...candidates].find(found => found?.time === start && Number.isFinite(found.o));
  return (
    bar && { label: 'Open 09h30', tag: 'Open 09h30', price: bar.o, color: '#ffffff', kind: 'session-open' }
  );
}
