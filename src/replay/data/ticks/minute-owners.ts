import { minute } from '../../../market-time/time/clock';
import { firstMinuteFrom, minuteAt, type TickIndex } from './tick-index';
import type { TickSource } from './types';

/** Which trades of a file count. */
export interface MinuteOwner {
  counts(time: number): boolean;
  /** The file's last minute, where another file takes over inside it: only trades tell which part counts. */
  handover: number;
}

/** The times of a file's first and last trade, to the millisecond. */
interface Reach {
  first: number;
  last: number;
}

const minuteOf = (time: number) => Math.floor(time / minute) * minute;

const reachOf = (index: TickIndex): Reach => ({
  first: minuteAt(index, 0).first,
  last: minuteAt(index, index.minutes.length - 1).last,
});

/** The minute inside which one file ends and another, which goes on, begins. */
function sharedMinute(ending: Reach, next: Reach): number | undefined {
  const start = minuteOf(next.first);
  const goesOn = ending.first < next.first && ending.last < next.last;
  return goesOn && minuteOf(ending.last) === start ? start : undefined;
}

function volumeAt(index: TickIndex, start: number): number | undefined {
  const position = firstMinuteFrom(index, start);
  return index.minutes[position] === start ? index.prices[position * 5 + 4] : undefined;
}

/**
 * Tells which trades of a file count. Where several files of one contract hold the same minute, as after a second import
 * of a file that has grown, the fullest one alone gives it. Where one file ends and the next begins, each gives its part.
 */
export function createMinuteOwner(sources: readonly TickSource[], number: number): MinuteOwner {
  const { index } = sources[number];
  if (!index?.minutes.length) return { counts: () => true, handover: Infinity };
  const own = reachOf(index);
  const rivals = sources.flatMap(({ index: other }, place) => {
    if (place === number || !other?.minutes.length) return [];
    const reach = reachOf(other);
    // Files that only follow each other share no trade.
    if (own.first >= reach.last || reach.first >= own.last) return [];
    const [ends, begins] = [sharedMinute(own, reach), sharedMinute(reach, own)];
    return { index: other, isFirst: place < number, first: reach.first, ends, begins };
  });
  let known = Number.NaN;
  /** Up to when the trades of the known minute count. */
  let until = Infinity;
  return {
    handover: Math.min(...rivals.map(({ ends = Infinity }) => ends)),
    counts(time) {
      const start = minuteOf(time);
      if (start === known || !rivals.length) return time < until;
      known = start;
      until = Infinity;
      const volume = volumeAt(index, start) ?? 0;
      for (const rival of rivals) {
        const other = volumeAt(rival.index, start) ?? -1;
        if (start === rival.ends) until = Math.min(until, rival.first);
        else if (start !== rival.begins && (rival.isFirst ? volume <= other : volume < other))
          until = -Infinity;
      }
      return time < until;
    },
  };
}
