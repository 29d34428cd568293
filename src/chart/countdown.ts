import { tradesPerTickBar } from '../market-time/candles/bars';
import { calendarDay, globexBounds } from '../market-time/time/clock';
import type { Bar, Frame } from '../market-time/types';
import { counted } from '../shell/french';

/** What is left of the forming candle of a unit: a time, or the trades that a 100-tick candle still waits for. */
export function countdownLabel(
  frame: Pick<Frame, 'key' | 'minutes'>,
  bar: Pick<Bar, 'time' | 'endTime' | 'count'> | undefined,
  now: number,
): string {
  if (frame.key === 'tick') {
    const left = tradesPerTickBar - (bar?.count ?? 0);
    return counted(left, 'tick restant');
  }
  if (!bar || !Number.isFinite(bar.time) || bar.time > now) return '—';
  // In the break and at weekends this is the close that has just been.
  const close = globexBounds(now).end;
  if (now >= close) return 'Hors séance';
  const end = candleEnd(frame, bar, close);
  if (end === undefined) return '—';
  const left = Math.ceil((end - now) / 1000);
  return left > 0 ? duration(left) : 'Clôture · attente';
}

/** When the candle closes: no candle outlives the daily close, and that of a stock ends with its own session. */
function candleEnd(
  { key, minutes }: Pick<Frame, 'key' | 'minutes'>,
  { time, endTime }: Pick<Bar, 'time' | 'endTime'>,
  close: number,
): number | undefined {
  const known = Number.isFinite(endTime) ? endTime! : Infinity;
  // A bar of an earlier trading day is no longer forming.
  if (key === '1d') return close - time > calendarDay ? undefined : Math.min(known, close);
  const end = Math.min(known, time + (minutes ?? Infinity) * 60_000);
  return end === Infinity ? undefined : Math.min(end, close);
}

function duration(seconds: number): string {
  const hours = Math.floor(seconds / 3600);
  const parts = [Math.floor(seconds / 60) % 60, seconds % 60];
  if (hours) parts.unshift(hours);
  return parts.map(part => String(part).padStart(2, '0')).join(':');
}
