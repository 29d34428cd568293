import { type CandleColumns, createUsualRowReader } from '../../market-time/minute-file/usual-row';
import type { PatternCandle } from '../search/types';
import type { TableLayout } from './delimited';
import { aliases, isFileCandle } from './record';
import { type RecognitionZone, recognitionFileTime } from './stamps';

/** Reads the candles of usual lines straight from a file's bytes. */
export interface UsualCandleReader {
  /** The candle that was read last. */
  readonly candle: PatternCandle;
  /** Gives the place of the line break after the line that starts at `at`, or -1 for one that needs a closer look. */
  read(bytes: Uint8Array, at: number): number;
}

/** Where a table has what a candle needs; nothing when a choice between several columns depends on the line. */
function candleColumns(labels: readonly string[]): CandleColumns | undefined {
  const placesOf = (names: readonly string[]) =>
    labels.flatMap((label, place) => (names.includes(label) ? [place] : []));
  const stamps = placesOf(aliases.time);
  const prices = [aliases.o, aliases.h, aliases.l, aliases.c].map(placesOf);
  if (prices.some(places => places.length !== 1)) return undefined;
  const [[open], [high], [low], [close]] = prices;
  const columns = { prices: [open, high, low, close], volume: -1 } satisfies Partial<CandleColumns>;
  if (stamps.length === 1) return { ...columns, date: stamps[0], time: -1 };
  const isSplit = stamps.length === 2 && labels[stamps[0]] === 'date' && labels[stamps[1]] === 'time';
  return isSplit ? { ...columns, date: stamps[0], time: stamps[1] } : undefined;
}

/** A reader for a file's layout; nothing for a layout whose lines all need a closer look. */
export function createUsualCandleReader(
  { delimiter, columns }: TableLayout,
  zone?: RecognitionZone,
): UsualCandleReader | undefined {
  const places = candleColumns(columns);
  if (!places) return undefined;
  const row = createUsualRowReader(delimiter, places, beginning => {
    try {
      return recognitionFileTime(`${beginning}:00`, zone);
    } catch {
      return undefined;
    }
  });
  const reader = {
    candle: { time: 0, o: 0, h: 0, l: 0, c: 0 },
    read(bytes: Uint8Array, at: number): number {
      const end = row.read(bytes, at);
      if (end < 0) return end;
      const { values } = row;
      reader.candle = {
        time: row.hour + row.elapsed,
        o: values[0],
        h: values[1],
        l: values[2],
        c: values[3],
      };
      return isFileCandle(reader.candle) ? end : -1;
    },
  };
  return reader;
}
