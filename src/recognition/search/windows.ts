import { nyMinute } from '../archive/new-york';
import { rowsEndedBy } from '../archive/storage/rows';
import type { ImportedNqArchive } from '../archive/types';
import { firstMinute, lastMinute, type RecognitionFrame } from './frame';
import { dayMinutes, scaleCandles } from './shape';
import type { CandlePrices, RecognitionQuery } from './types';

/** The windows of a frame that are as long as a pattern, each named by its last candle. Prices are the archive's. */
export interface Windows {
  /** The row of the window's last minute; -1 when the candle can't be cut like the pattern's last one. */
  cutOf(candle: number): number;
  /** Whether the window and its whole future are unbroken, lie before the pattern and at the asked time of day. */
  isEligible(candle: number, cut: number): boolean;
  /** The last candle as it stood at the cut. */
  lastOf(candle: number, cut: number): CandlePrices;
  /** The window's mean true range, by the rule of `shapeAtr`. */
  scaleOf(candle: number, last: CandlePrices): number;
}

const slotMinutes = 120;
const globexOpen = 18 * 60;

/** The candle that some rows make, both ends included. */
export function foldMinutes(data: ImportedNqArchive, first: number, last: number): CandlePrices {
  let h = data.h[first];
  let l = data.l[first];
  for (let row = first + 1; row <= last; row++) {
    h = Math.max(h, data.h[row]);
    l = Math.min(l, data.l[row]);
  }
  return { o: data.o[first], h, l, c: data.c[last] };
}

/** A whole candle of a frame. */
export const frameCandle = ({ o, h, l, c }: RecognitionFrame, at: number): CandlePrices => ({
  o: o[at],
  h: h[at],
  l: l[at],
  c: c[at],
});

const rangeAfter = (close: number, high: number, low: number) => Math.max(high, close) - Math.min(low, close);

/** The windows that a query is compared with. */
export function windowsOf(frame: RecognitionFrame, query: RecognitionQuery): Windows {
  const { pattern, partialMinutes, horizon, asOf, sameSession = true } = query;
  const { data, h, l, c } = frame;
  const { time, gaps } = data;
  const { utcOffsets } = data.metadata;
  const { length } = pattern;
  const ranges = Math.min(scaleCandles, length);
  // The archive holds the future of every replay: nothing of the pattern's own time may be read.
  const knownRows = rowsEndedBy(time, Math.min(asOf, pattern[0].time));
  const slotOf = (second: number) => Math.floor(nyMinute(second, utcOffsets) / slotMinutes);
  const slot = slotOf(Math.floor(asOf / 1000));
  const isUnbroken = (from: number, to: number) => time[to] - time[from] === (to - from) * 60;

  let knownHour = -1;
  let hourIsInSlot = false;

  /** Slots change at whole hours, and millions of windows come in order. */
  function isInSlot(second: number): boolean {
    const hour = Math.floor(second / 3600);
    if (hour !== knownHour) hourIsInSlot = slotOf(second) === slot;
    knownHour = hour;
    return hourIsInSlot;
  }

  return {
    cutOf(candle) {
      if (!partialMinutes) return lastMinute(frame, candle);
      const first = firstMinute(frame, candle);
      const cut = first + partialMinutes - 1;
      const opensOnTime =
        frame.minutes === dayMinutes
          ? nyMinute(time[first], utcOffsets) === globexOpen
          : time[first] === frame.time[candle];
      return opensOnTime && cut <= lastMinute(frame, candle) && isUnbroken(first, cut) ? cut : -1;
    },
    isEligible(candle, cut) {
      const end = cut + horizon;
      return (
        end < knownRows &&
        (!sameSession || isInSlot(time[cut] + 60)) &&
        isUnbroken(cut, end) &&
        gaps[firstMinute(frame, candle - length + 1)] === gaps[end]
      );
    },
    lastOf: (candle, cut) =>
      partialMinutes ? foldMinutes(data, firstMinute(frame, candle), cut) : frameCandle(frame, candle),
    scaleOf(candle, last) {
      const first = candle - length + 1;
      let sum = rangeAfter(c[candle - 1], last.h, last.l);
      for (let at = candle - ranges + 1; at < candle; at++)
        sum += at === first ? h[at] - l[at] : rangeAfter(c[at - 1], h[at], l[at]);
      return sum / ranges;
    },
  };
}
