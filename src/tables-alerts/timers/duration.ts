const second = 1000;
const units = [
  [86_400_000, 'j'],
  [3_600_000, 'h'],
  [60_000, 'min'],
] as const;

/** Writes a duration in days, hours, minutes and seconds; empty parts are left out except the seconds. */
export function formatRiskDuration(duration: number, roundUp = false): string {
  let left = (roundUp ? Math.ceil : Math.floor)(duration / second) * second;
  const parts: string[] = [];
  for (const [length, name] of units) {
    const count = Math.floor(left / length);
    if (count) parts.push(`${count} ${name}`);
    left -= count * length;
  }
  return [...parts, `${left / second} s`].join(' ');
}

/** The time before a position reaches its longest duration, 0 once it has; nothing without a limit or an opening. */
export function remainingTradeTime(
  openedAt: number | undefined,
  now: number,
  duration: number | undefined,
): number | undefined {
  if (!(duration! > 0) || !Number.isFinite(openedAt)) return undefined;
  return Math.max(0, openedAt! + duration! - now);
}
