/*
 * Turns the trader's minute or tick files into bars of one unit. The request fixes the end of the
 * window, and the start is worked out from the unit's length. A scanner then hands each row or
 * trade to `add`, which merges it into the bucket of its time. `finish` must come after the scan
 * has ended, since it drops the mixed buckets, sorts the rest and keeps the newest.
 */
import { ideaArchiveLimit } from '../../journal/review/archive-limit';
import { scanTestOhlcv } from '../../market-time/minute-file/scan';
import { calendarDay, globexBounds, minute } from '../../market-time/time/clock';
import type { Bar, Span } from '../../market-time/types';
import { scanTestTicks } from '../../replay/data/ticks/scan-contracts';
import { tickFileContract } from '../../replay/data/ticks/tick-line';
import type { TickZone } from '../../replay/data/ticks/types';
import { type ProductRoot, productRoot } from './product-root';

/** The bars of one unit that are wanted from the trader's files: `span` ms long, and ended by `end`. */
export interface ArchiveRequest {
  files: readonly File[];
  type: 'minutes' | 'ticks';
  zone: TickZone;
  root: ProductRoot;
  end: number;
  span: number;
}

interface Bucket {
  bar: Bar & { v: number };
  /**
   * Times of the earliest and the latest trade merged so far, so that open and close come out
   * right even when rows arrive out of order.
   */
  first: number;
  last: number;
  /** It holds trades of two contract months, whose prices don't compare. */
  mixed?: boolean;
}

/** Room for closed hours and weekends, in tenths. */
const margin = 17;

function collectBars({ start, end }: Span, span: number) {
  const buckets = new Map<number, Bucket>();
  function boundsOf(time: number): Span {
    if (span === calendarDay) return globexBounds(time);
    // With a span of 5 minutes, 10:03 falls into 10:00 to 10:05. Days can't be cut this way, as
    // they follow the session.
    const from = Math.floor(time / span) * span;
    return { start: from, end: from + span };
  }
  function add(time: number, o: number, h: number, l: number, c: number, v = 0, contractCode?: string): void {
    const bounds = boundsOf(time);
    // A bucket that reaches past either edge of the window would be a partial bar, so it is left
    // out whole. The last test drops a time that lies after the close of its own session.
    if (bounds.start < start || bounds.end > end || time >= bounds.end) return;
    const bucket = buckets.get(bounds.start);
    if (!bucket) {
      const bar = { time: bounds.start, endTime: bounds.end, o, h, l, c, v, contractCode };
      buckets.set(bounds.start, { bar, first: time, last: time });
      return;
    }
    const { bar } = bucket;
    if (bar.contractCode !== contractCode) bucket.mixed = true;
    // On equal times the open stays with the row read first, while the close goes to the row read
    // last.
    if (time < bucket.first) [bar.o, bucket.first] = [o, time];
    if (time >= bucket.last) [bar.c, bucket.last] = [c, time];
    bar.h = Math.max(bar.h, h);
    bar.l = Math.min(bar.l, l);
    bar.v += v;
  }
  // Buckets stand in the order in which files were read, so they are sorted before the cut. Mixed
  // ones go first and take no room from the limit.
  const finish = () =>
    [...buckets.values()]
      .flatMap(({ bar, mixed }) => (mixed ? [] : bar))
      .sort((a, b) => a.time - b.time)
      .slice(-ideaArchiveLimit);
  return { add, finish };
}

/** Reads files into the newest closed bars of a unit, oldest first. Fails in French. */
export async function aggregateIdeaArchive(
  { files, type, zone, root, end, span }: ArchiveRequest,
  progress: (percent: number) => void,
): Promise<Bar[]> {
  // In days: 100 daily bars would need 170, and shorter units fall back on the minimum of 14 or 45
  // below.
  const needed = Math.ceil((ideaArchiveLimit * span * margin) / (10 * calendarDay));
  const start = end - Math.max(span < minute ? 14 : 45, needed) * calendarDay;
  const { add, finish } = collectBars({ start, end }, span);
  if (type === 'minutes') {
    if (span < minute) throw new Error('Importe les ticks pour une résolution sous la minute.');
    await scanTestOhlcv(files[0], start, end, undefined, progress, add, zone);
    return finish();
  }
  // One unnamed expiry fails the whole import, even in a file of the other product, because this
  // check comes before the choice by root.
  if (!files.every(({ name }) => tickFileContract(name)))
    throw new Error('Indique l’échéance dans chaque nom de fichier de ticks, par exemple NQZ24.csv.');
  const kept = files.filter(({ name }) => productRoot(name) === root);
  if (!kept.length) throw new Error(`Aucun fichier de ticks ${root} reconnu.`);
  const options = { rollover: true, instrument: root };
  // A trade enters as a bar whose four prices are the same.
  await scanTestTicks(kept, zone, start, end, undefined, progress, options, (time, price, volume, code) =>
    add(time, price, price, price, price, volume, code),
  );
  return finish();
}
