const stamp = /^(\d{4})(\d\d)(\d\d)[ -]+(\d\d:\d\d:\d\d)\s+(\S+)$/;

/** Fails for a zone that the platform doesn't know. */
function wallClockOf(timeZone: string): (time: number) => number {
  const format = new Intl.DateTimeFormat('en-US', {
    timeZone,
    hourCycle: 'h23',
    year: 'numeric',
    month: 'numeric',
    day: 'numeric',
    hour: 'numeric',
    minute: 'numeric',
    second: 'numeric',
  } as const);
  return time => {
    const [month, day, year, ...clock] = format.format(time).match(/\d+/g)!.map(Number);
    return Date.UTC(year, month - 1, day, ...clock);
  };
}

/** The time of an IBKR execution; nothing when it names none, or a clock time that its zone skips. */
export function ibkrExecutionTime({ time, date }: { time?: unknown; date?: unknown }): number | undefined {
  if (Number.isFinite(time)) return time as number;
  const [, year, month, day, clock, zone] = stamp.exec(String(date).trim()) ?? [];
  const wanted = Date.parse(`${year}-${month}-${day}T${clock}Z`);
  if (!Number.isFinite(wanted)) return undefined;
  try {
    const wall = wallClockOf(zone);
    const near = wanted - (wall(wanted) - wanted);
    const found = near - (wall(near) - wanted);
    return wall(found) === wanted ? found : undefined;
  } catch {
    return undefined;
  }
}
