import { soundPrices } from '../../market-time/candles/bars';
import {
  aggregateExternalMinutes,
  externalMinuteHistory,
  slotStart,
} from '../../market-time/candles/external-chart-history';
import { nyCashClose } from '../../market-time/time/cash-calendar';
import { calendarDay, dateText, newYorkDate, sessionClock } from '../../market-time/time/clock';
import {
  type EquityHours,
  ibkrEquityBounds,
  ibkrEquityExtendedBounds,
  type TradingHours,
} from '../../market-time/time/equity-bounds';
import type { Bar } from '../../market-time/types';
import { dailyMinutes } from './symbols';

const cashOpen = 570;

/** The most candles that a card shows in a unit. */
export const barLimit = (minutes: number): number => (minutes === dailyMinutes ? 420 : 100);

/** The most candles that are kept; a replay needs those of its whole day, and those before it. */
export const keptBars = (minutes: number, isReplay: boolean): number => (isReplay ? 4800 : barLimit(minutes));

/** A number of minutes as a unit. */
export const unitOf = (minutes: number) => ({ key: `${minutes}m`, minutes });

/** The sound bars among the last rows. */
export function safeBars(rows: readonly Bar[], limit = 100): Bar[] {
  const latest = Date.now() + 1000;
  return rows
    .slice(-limit)
    .filter(bar => Number.isFinite(bar?.time) && bar.time > 0 && bar.time <= latest && soundPrices(bar));
}

/** Noon UTC of a time's date: the stamp of a day, whoever gave it. */
export const sessionDate = (time: number): number => slotStart(time, calendarDay) + calendarDay / 2;

/** Days under their common stamp. */
export const atSessionDates = (days: readonly Bar[]): Bar[] =>
  days.map(day => ({ ...day, time: sessionDate(day.time) }));

/** Whether the stock exchange is in its regular session at a time. */
export function duringStockCashSession(time: number): boolean {
  if (!Number.isFinite(time)) return false;
  const { minute } = sessionClock(time);
  const date = newYorkDate(time);
  return minute >= cashOpen && minute < (nyCashClose(dateText(date), date) ?? 0);
}

/** The bars that lie on the grid of the regular session. */
export function cashBars(rows: readonly Bar[], width: number, hours?: TradingHours): Bar[] {
  const unit = unitOf(width);
  return rows.filter(
    ({ time }) => duringStockCashSession(time) && ibkrEquityBounds(unit, time, hours)?.start === time,
  );
}

/** How many bars, from the first on, had ended by a time. */
export function endedCount(bars: readonly Bar[], time: number, endOf: (bar: Bar) => number): number {
  let [low, high] = [0, bars.length];
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (endOf(bars[middle]) <= time) low = middle + 1;
    else high = middle;
  }
  return low;
}

/** Which minutes of a stock count, and how its sessions lie. */
export interface EquityBarRules extends EquityHours {
  hours?: string;
  regularOnly?: boolean;
  /** Every closed candle is kept, and no forming one. */
  isReplay?: boolean;
}

/** The candles that the minutes of a stock make up to a time. */
export function equityBars(rows: unknown, width: number, before: number, rules: EquityBarRules): Bar[] {
  if (!Array.isArray(rows)) return [];
  const kept = (rows as Bar[]).filter(row => row && (!rules.regularOnly || duringStockCashSession(row.time)));
  const pricesOnly = kept.some(({ v }) => v === undefined);
  const counted = pricesOnly ? kept.map(row => ({ ...row, v: 0 })) : kept;
  const { closed, current } = aggregateExternalMinutes(
    externalMinuteHistory(counted, undefined, { now: before, cutoff: before }),
    unitOf(width),
    (unit, time) =>
      rules.hours === 'extended' && !rules.regularOnly
        ? ibkrEquityExtendedBounds(unit, time, rules)
        : ibkrEquityBounds(unit, time, rules.regularHours),
    before,
    rules.isReplay ? undefined : 100,
  );
  const bars = current && !rules.isReplay ? [...closed, current] : closed;
  return pricesOnly ? bars.map(({ v: _, ...prices }) => prices) : bars;
}
