import type { ImportedNqArchive } from '../../archive/types';
import { firstMinute, lastMinute, type RecognitionFrame } from '../../search/frame';
import type { TimedClose } from '../types';

/** One walk over the candles of the archive. */
export interface Walk {
  data: ImportedNqArchive;
  frame: RecognitionFrame;
  /** Minutes that had closed at `asOf`. */
  available: number;
  asOf: number;
  horizonMinutes: number;
  period: number;
  /** Awaited now and then with the number of minutes passed. */
  breathe(done: number): Promise<void>;
}

/**
 * Takes an origin in ms, and the row of the minute that ends at its target if there is one. It answers true after
 * costly work, which brings the next pause closer.
 */
export type OriginVisit = (
  origin: number,
  outcome: number | undefined,
  window: () => TimedClose[],
) => boolean;

const barsBetweenPauses = 50_000;
const barsOfCostlyVisit = 500;

/** Visits the origins that don't overlap, oldest first, without making a record of any candle. */
export async function walkOrigins(
  walk: Walk,
  visit: OriginVisit,
): Promise<{ complete: number; incomplete: number }> {
  const { data, frame, available, asOf, period } = walk;
  const { time, c, gaps, scale } = data;
  const length = frame.minutes * 60;
  const ring = new Uint32Array(period);
  let [complete, incomplete, free, cursor, work] = [0, 0, 0, 0, barsBetweenPauses];
  const window = () =>
    Array.from({ length: period }, (_, age) => {
      const row = ring[(complete + age) % period];
      return { endTime: (time[row] + 60) * 1000, c: c[row] / scale };
    });
  for (let bar = 0; bar < frame.count; bar++) {
    const origin = frame.time[bar] + length;
    if (origin * 1000 > asOf) break;
    const first = firstMinute(frame, bar);
    const last = lastMinute(frame, bar);
    if (work++ >= barsBetweenPauses) {
      work = 1;
      await walk.breathe(Math.min(first, available));
    }
    const isFull = last < available && last - first + 1 === frame.minutes && gaps[first] === gaps[last];
    if (!isFull || time[first] !== frame.time[bar] || time[last] + 60 !== origin) {
      incomplete++;
      continue;
    }
    ring[complete++ % period] = last;
    if (complete < period || origin < free) continue;
    free = origin + walk.horizonMinutes * 60;
    if (free * 1000 > asOf) break;
    while (cursor < available && time[cursor] < free - 60) cursor++;
    const outcome = cursor < available && time[cursor] === free - 60 ? cursor : undefined;
    if (visit(origin * 1000, outcome, window)) work += barsOfCostlyVisit;
  }
  return { complete, incomplete };
}
