import { minute } from '../../../market-time/time/clock';
import type { Bar } from '../../../market-time/types';
import type { CashSession } from './session';

/** A minute of trading that has ended. */
export interface ClosedMinute {
  time: number;
  endTime: number;
  /** Absent where nobody knows it. */
  o?: number;
  c: number;
}

const mostMinutes = 65;

/** The newest minutes of a session that had ended by a time. A minute that is told in two ways counts for nothing. */
export function completedMinuteBars(
  rows: readonly Pick<Bar, 'time' | 'c' | 'o'>[] | unknown,
  session: CashSession,
  time: number,
): ClosedMinute[] {
  const limit = Math.min(time, session.end);
  const minutes = new Map<number, ClosedMinute | undefined>();
  for (const row of Array.isArray(rows) ? rows : []) {
    const { time, o, c } = row ?? {};
    const isMinute = Number.isSafeInteger(time) && time % minute === 0;
    if (!isMinute || time < session.start || time + minute > limit || !(c > 0 && c < Infinity)) continue;
    const found: ClosedMinute = { time, endTime: time + minute, c, ...(o > 0 && o < Infinity && { o }) };
    const known = minutes.get(time);
    const isTold = minutes.has(time);
    if (isTold && (known?.c !== found.c || known?.o !== found.o)) minutes.set(time, undefined);
    else if (!isTold) minutes.set(time, found);
  }
  return [...minutes.values()]
    .filter(found => found !== undefined)
    .sort((a, b) => a.time - b.time)
    .slice(-mostMinutes);
}

/** Whether minutes reach at least as far as those that are held. */
export function reachesAsFar(found: readonly ClosedMinute[], held: readonly ClosedMinute[] = []): boolean {
  return found.length > 0 && found.at(-1)!.endTime >= (held.at(-1)?.endTime ?? 0);
}
