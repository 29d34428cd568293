import type { CandlePrices, PathCandle, RecognitionResult } from '../search/types';

type Path = readonly PathCandle[];

/** Share of the typical analog's swings that the drawn path follows. */
const swingShare = 0.65;
/** How far a wick may exceed what is usual. */
const wickSlack = 1.5;

const upperWick = ({ o, h, c }: CandlePrices) => h - Math.max(o, c);
const lowerWick = ({ o, l, c }: CandlePrices) => Math.min(o, c) - l;
const wicks = (candle: CandlePrices) => upperWick(candle) + lowerWick(candle);
const isSound = (candle: CandlePrices) =>
  upperWick(candle) >= 0 && lowerWick(candle) >= 0 && Number.isFinite(wicks(candle));

/** How a future swings around the mean path, once its own drift is taken out. */
function swingsOf(future: Path, path: Path): number[] {
  const last = path.length - 1;
  const drift = future[last].c - path[last].c;
  return path.map(({ c, offset }, index) => {
    const progress = path[last].offset > 0 ? offset / path[last].offset : (index + 1) / path.length;
    return future[index].c - c - drift * progress;
  });
}

/** The future that swings neither least nor most. */
function typicalFuture(futures: Path[], path: Path): { future: Path; swings: number[] } | undefined {
  const measured = futures.map(future => {
    const swings = swingsOf(future, path);
    return { future, swings, distance: swings.reduce((sum, swing) => sum + Math.abs(swing), 0) };
  });
  return measured.sort((a, b) => a.distance - b.distance)[Math.floor(measured.length / 2)];
}

function usualWicks(futures: Path[], index: number): number {
  const sorted = futures.map(future => wicks(future[index])).sort((a, b) => a - b);
  return sorted[Math.floor((sorted.length - 1) * 0.75)] ?? Infinity;
}

/**
 * A mean path is too smooth to look like candles. These take their swings and wicks from a typical analog, start at the
 * present price and end exactly on the mean close.
 */
export function displayCandles(
  path: PathCandle[],
  futures: Path[],
  { anchor, atr, minutes }: Pick<RecognitionResult, 'anchor' | 'atr' | 'minutes'>,
): PathCandle[] {
  if (!path.length || !path.every(isSound)) return path;
  const usable = futures.filter(
    future =>
      future.length === path.length &&
      future.every((candle, index) => isSound(candle) && candle.offset === path[index].offset),
  );
  const typical = typicalFuture(usable, path);
  let open = anchor;
  return path.map((mean, index) => {
    const o = open;
    const swing = index === path.length - 1 ? 0 : (typical?.swings[index] ?? 0);
    const c = mean.c + swingShare * swing;
    const model = typical?.future[index] ?? mean;
    const step = mean.offset - (path[index - 1]?.offset ?? 0);
    const volatility = atr > 0 ? atr * Math.sqrt(step > 0 ? Math.min(1, step / minutes) : 1) : Infinity;
    const limit = wickSlack * Math.min(usualWicks(usable, index), volatility);
    const ratio = wicks(model) > 0 ? Math.min(1, limit / wicks(model)) : 1;
    open = c;
    const h = Math.max(o, c) + upperWick(model) * ratio;
    return { ...mean, o, c, h, l: Math.min(o, c) - lowerWick(model) * ratio };
  });
}
