/*
 * Cuts the archive into windows in a single pass, keeps the return of each full one, and reads the
 * quantiles of both sides from the same sorted returns. `held`, `opening` and `previousEnd` carry
 * the unfinished window from row to row. The caller's `pause` is awaited in the middle of the
 * pass, so the columns must stay unchanged until the promise settles.
 */
import { positionVarHorizons } from '../../journal/sizing/position-var';
import { minute } from '../../market-time/time/clock';
import { rowsEndedBy } from './storage/rows';
import type { ImportedNqArchive, VarDistribution, VarQuantiles } from './types';

const rowsBetweenPauses = 250_000;
const confidences = [0.95, 0.99] as const;

/**
 * What positions without a stop lost over a horizon, in all past windows that closed by a time. A window holds every
 * minute of its horizon: a missing one, the daily break and the weekend end it, and no two windows overlap.
 */
export async function archiveVaRDistribution(
  data: ImportedNqArchive,
  { horizonMs, asOf }: { horizonMs: number; asOf: number },
  { pause, progress }: { pause: () => Promise<void>; progress: (done: number) => void },
): Promise<VarDistribution> {
  if (!positionVarHorizons.includes(horizonMs) || !Number.isFinite(asOf))
    throw new Error('Durée et date VaR valides requises.');
  const { time, o, h, l, c, metadata } = data;
  const size = horizonMs / minute;
  const examined = rowsEndedBy(time, asOf);
  // Room for the case that no row is lost. Places left over hold 0 and are cut off before sorting,
  // or they would count as returns.
  const returns = new Float64Array(Math.floor(examined / size));
  let n = 0;
  let skipped = 0;
  let held = 0;
  let opening = 0;
  let previousEnd = 0;
  let firstStart = 0;
  let lastEnd = 0;

  for (let row = 0; row < examined; row++) {
    if (row && row % rowsBetweenPauses === 0) {
      progress(row / examined);
      await pause();
    }
    const start = time[row];
    const isValid =
      o[row] > 0 &&
      l[row] > 0 &&
      c[row] > 0 &&
      h[row] >= Math.max(o[row], c[row]) &&
      l[row] <= Math.min(o[row], c[row]) &&
      start >= previousEnd;
    // `previousEnd` stays as it was, so the next valid row can't join what came before.
    if (!isValid) {
      held = 0;
      skipped++;
      continue;
    }
    // After a gap the minutes held so far are dropped, and this row opens a new window.
    if (start !== previousEnd) held = 0;
    previousEnd = start + 60;
    if (!held++) opening = o[row];
    if (held < size) continue;
    held = 0;
    returns[n++] = c[row] / opening - 1;
    // A full window has no gap, so its start follows from its end. `||=` keeps the first one.
    firstStart ||= previousEnd - size * 60;
    lastEnd = previousEnd;
  }
  progress(1);

  const sorted = returns.subarray(0, n).sort();
  const long: VarQuantiles = {};
  const short: VarQuantiles = {};
  for (const confidence of n ? confidences : []) {
    // With 10 windows and 0.95 the rank is 10: the long side reads index 0 and the short side
    // index 9, the worst window of each. A gain at that rank counts as a loss of 0.
    const rank = Math.ceil(confidence * n);
    long[confidence] = Math.max(0, -sorted[n - rank]);
    short[confidence] = Math.max(0, sorted[rank - 1]);
  }
  const iso = (second: number) => new Date(second * 1000).toISOString();
  return {
    horizonMs,
    frameMs: minute,
    asOf,
    n,
    examinedBars: examined,
    skippedBars: skipped,
    quantiles: { long, short },
    ...(n && {
      coverage: {
        start: iso(firstStart),
        end: iso(lastEnd),
        archiveStart: metadata.start,
        archiveEnd: metadata.end,
      },
    }),
  };
}
