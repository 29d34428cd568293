import { minute } from '../../market-time/time/clock';
import { allowedFrames } from '../search/frame';
import { fewestCandles, mostCandles } from '../search/shape';
import type { PatternCandle } from '../search/types';
import { type FileRecord, normalizeRecognitionRecord } from './record';
import type { RecognitionZone } from './stamps';

/** What is left of a file once it is read. */
export interface RecognitionFileReading {
  /** Its newest 12 to 120 candles, oldest first. */
  bars: PatternCandle[];
  /** The median spacing. */
  minutes: number;
  totalBars: number;
  /** Times of the earliest and the latest candle of the whole file. */
  start: number;
  end: number;
}

/** Checks a file's candles one by one and keeps the newest. */
export interface Collector {
  add(record: FileRecord): void;
  /** Takes a candle that is known to be sound. */
  take(candle: PatternCandle): void;
  readonly count: number;
  finish(): RecognitionFileReading;
}

function medianGap(gaps: ReadonlyMap<number, number>, total: number): number {
  let counted = 0;
  for (const [gap, times] of [...gaps].sort(([a], [b]) => a - b)) {
    counted += times;
    if (counted > Math.floor(total / 2)) return gap;
  }
  return Number.NaN;
}

/** A collector for one file. Its memory doesn't grow with the file. */
export function collector(zone?: RecognitionZone): Collector {
  const kept: PatternCandle[] = [];
  const gaps = new Map<number, number>();
  let count = 0;
  let first = 0;
  let previous = 0;
  let order = 0;

  function step(time: number): void {
    const gap = (time - previous) / minute;
    if (!gap) throw new Error(`Bougie ${count + 1} : horodatage en double.`);
    order ||= Math.sign(gap);
    if (Math.sign(gap) !== order)
      throw new Error('Trie le fichier par date croissante ou décroissante avant de l’importer.');
    gaps.set(gap * order, (gaps.get(gap * order) ?? 0) + 1);
  }

  function take(candle: PatternCandle): void {
    if (count) step(candle.time);
    else first = candle.time;
    if (order >= 0 || count < mostCandles) kept[count % mostCandles] = candle;
    previous = candle.time;
    count++;
  }

  return {
    add: record => take(normalizeRecognitionRecord(record, count, { zone })),
    take,
    get count() {
      return count;
    },
    finish() {
      if (count < fewestCandles) throw new Error('Le fichier doit contenir au moins 12 bougies OHLC.');
      const minutes = medianGap(gaps, count - 1);
      if (!allowedFrames.includes(minutes))
        throw new Error(
          'Unité non reconnue : utilise des bougies de 1, 5, 15, 30, 60, 120, 240 minutes ou journalières.',
        );
      const bars = [...kept].sort((a, b) => a.time - b.time);
      return {
        bars,
        minutes,
        totalBars: count,
        start: Math.min(first, previous),
        end: Math.max(first, previous),
      };
    },
  };
}
