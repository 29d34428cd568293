import type { RecognitionFrame } from './frame';
import { shapeAtr } from './shape';
import type { CandlePrices } from './types';

/** The mean squared difference of a window from the pattern; Infinity as soon as it is sure to exceed the bound. */
export type Distance = (candle: number, last: CandlePrices, scale: number, bound: number) => number;

const mostSamples = 12;

/** Measures windows against a pattern, each from its own last close and in its own mean range. */
export function distanceFrom(pattern: readonly CandlePrices[], { o, h, l, c }: RecognitionFrame): Distance {
  const final = pattern.length - 1;
  const terms = 4 * pattern.length;
  const atr = shapeAtr(pattern);
  const expected = (field: keyof CandlePrices) =>
    Float64Array.from(pattern, candle => (candle[field] - pattern[final].c) / atr);
  const [opens, highs, lows, closes] = [expected('o'), expected('h'), expected('l'), expected('c')];
  // A few closes spread over the shape are enough to reject most windows.
  const sampleCount = Math.min(mostSamples, final);
  const samples = Int32Array.from({ length: sampleCount }, (_, at) =>
    Math.round((at * (final - 1)) / (sampleCount - 1)),
  );
  const isSampled = Uint8Array.from(pattern, (_, at) => Number(samples.includes(at)));

  return (candle, last, scale, bound) => {
    const limit = bound * terms;
    const first = candle - final;
    const base = last.c;
    const unit = 1 / scale;
    let sum = 0;
    for (let sample = 0; sample < sampleCount; sample++) {
      const at = samples[sample];
      const close = (c[first + at] - base) * unit - closes[at];
      sum += close * close;
    }
    for (let at = 0; at < final; at++) {
      if (sum > limit) return Infinity;
      const open = (o[first + at] - base) * unit - opens[at];
      const high = (h[first + at] - base) * unit - highs[at];
      const low = (l[first + at] - base) * unit - lows[at];
      const close = isSampled[at] ? 0 : (c[first + at] - base) * unit - closes[at];
      sum += open * open + high * high + low * low + close * close;
    }
    sum +=
      ((last.o - base) * unit - opens[final]) ** 2 +
      ((last.h - base) * unit - highs[final]) ** 2 +
      ((last.l - base) * unit - lows[final]) ** 2;
    return sum / terms;
  };
}
