import type { Bar } from '../types';

/**
 * A text that is the same for two lists exactly when their bars hold the same values. Studies compare it because
 * history refreshes and replays rebuild equal bars as new records.
 */
export function closedBarSignature(bars: readonly Bar[]): string {
  // JSON writes an absent or non-finite value of a list as null.
  return JSON.stringify(
    bars.map(bar => [
      bar.time,
      bar.endTime,
      bar.o,
      bar.h,
      bar.l,
      bar.c,
      bar.v,
      bar.contractCode,
      bar.partial,
      bar.forming,
      bar.incomplete,
    ]),
  );
}
