import { minute } from '../../../market-time/time/clock';
import { firstMinuteFrom, type TickIndex } from './tick-index';
import type { TickSource } from './types';

function volumeAt(index: TickIndex, start: number): number | undefined {
  const position = firstMinuteFrom(index, start);
  return index.minutes[position] === start ? index.prices[position * 5 + 4] : undefined;
}

/** Whether the trades of one file reach into those of another; files that only follow each other don't. */
const overlap = ({ coverage: a }: TickSource, { coverage: b }: TickSource) =>
  a !== undefined && b !== undefined && a.first < b.last && b.first < a.last;

/**
 * Tells whether a file's trades at a time count. Where several files of one contract hold the same minute, as after a
 * second import of a file that has grown, the fullest one alone gives it.
 */
export function createMinuteOwner(sources: readonly TickSource[], number: number): (time: number) => boolean {
  const own = sources[number];
  const rivals = sources.flatMap((other, place) =>
    other !== own && other.index && overlap(own, other)
      ? { index: other.index, isFirst: place < number }
      : [],
  );
  if (!own.index || !rivals.length) return () => true;
  const { index } = own;
  let known = Number.NaN;
  let counts = true;
  return time => {
    const start = Math.floor(time / minute) * minute;
    if (start === known) return counts;
    known = start;
    const volume = volumeAt(index, start) ?? 0;
    counts = rivals.every(rival => {
      const other = volumeAt(rival.index, start) ?? -1;
      return rival.isFirst ? volume > other : volume >= other;
    });
    return counts;
  };
}
