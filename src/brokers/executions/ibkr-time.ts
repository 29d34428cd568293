import { zoneClock } from '../../market-time/time/wall-time';

const stamp = /^(\d{4})(\d\d)(\d\d)[ -]+(\d\d:\d\d:\d\d)\s+(\S+)$/;

/** The time of an IBKR execution; nothing when it names none, or a clock time that its zone skips. */
export function ibkrExecutionTime({ time, date }: { time?: unknown; date?: unknown }): number | undefined {
  if (Number.isFinite(time)) return time as number;
  const [, year, month, day, clock, zone] = stamp.exec(String(date).trim()) ?? [];
  const wall = Date.parse(`${year}-${month}-${day}T${clock}Z`);
  return Number.isFinite(wall) ? zoneClock(zone)?.(wall) : undefined;
}
