import type { Random } from './random';

/** Consecutive pieces of trading, in columns: prices in ticks, trades and the contracts of both products. */
export class Strip {
  readonly o: Int32Array;
  readonly h: Int32Array;
  readonly l: Int32Array;
  readonly c: Int32Array;
  readonly trades: Int32Array;
  readonly nq: Int32Array;
  readonly mnq: Int32Array;

  constructor(readonly length: number) {
    const column = () => new Int32Array(length);
    [this.o, this.h, this.l, this.c] = [column(), column(), column(), column()];
    [this.trades, this.nq, this.mnq] = [column(), column(), column()];
  }
}

/** A random walk covers about this many standard deviations from its low to its high. */
const rangeOfWalk = 1.6;

/** The extreme of a walk between two prices, as its distribution has it; `side` is 1 for the high, -1 for the low. */
export function extreme(from: number, to: number, variance: number, side: 1 | -1, random: Random): number {
  const move = to - from;
  return (from + to + side * Math.sqrt(move * move - 2 * variance * Math.log(1 - random.next()))) / 2;
}

/**
 * Bends a walk into the range it may use. What it did beyond its two ends is stretched or squeezed towards the high
 * and the low, within reason; what still passes them turns back there, as prices do at a level that holds.
 */
function bender(o: number, h: number, l: number, c: number, highest: number, lowest: number) {
  const top = Math.max(o, c);
  const bottom = Math.min(o, c);
  const up = highest > top ? Math.min(4, Math.max(0.6, (h - top) / (highest - top))) : 1;
  const down = lowest < bottom ? Math.min(4, Math.max(0.6, (bottom - l) / (bottom - lowest))) : 1;
  return (price: number) => {
    let bent = price;
    if (price > top) bent = top + (price - top) * up;
    else if (price < bottom) bent = bottom - (bottom - price) * down;
    if (bent > h) bent = Math.max(l, 2 * h - bent);
    return bent < l ? Math.min(h, 2 * l - bent) : bent;
  };
}

// Working columns of `split`; no piece is cut into more than a day's quarters of an hour.
const [closes, highs, lows, shares] = Array.from({ length: 4 }, () => new Float64Array(92));

/**
 * Cuts piece `at` of a strip into `count` pieces of another one, from `first` on. Open, high, low, close, trades and
 * volumes of these pieces give exactly those of the whole. `variance` weighs each piece, 0 keeps it silent; the
 * others hold at least `least` trades.
 */
export function split(
  whole: Strip,
  at: number,
  pieces: Strip,
  first: number,
  variance: Float64Array,
  least: number,
  random: Random,
): void {
  const count = variance.length;
  const [o, h, l, c] = [whole.o[at], whole.h[at], whole.l[at], whole.c[at]];
  const deviation = (h - l) / rangeOfWalk;
  let totalVariance = 0;
  let totalShare = 0;
  let lively = 0;
  let last = 0;
  let walk = 0;
  for (let i = 0; i < count; i++) {
    if (!variance[i]) continue;
    const root = Math.sqrt(variance[i]);
    totalVariance += variance[i];
    totalShare += shares[i] = root * Math.sqrt(root) * (0.6 + random.next());
    closes[i] = walk += random.normal() * root;
    lively++;
    last = i;
  }

  const scale = deviation / Math.sqrt(totalVariance);
  const miss = c - o - walk * scale;
  let passed = 0;
  let [top, bottom] = [o, o];
  for (let i = 0; i <= last; i++) {
    if (!variance[i]) continue;
    passed += variance[i];
    const close = (closes[i] = o + closes[i] * scale + (miss * passed) / totalVariance);
    if (close > top) top = close;
    if (close < bottom) bottom = close;
  }

  const bend = bender(o, h, l, c, top, bottom);
  let from = o;
  let [highest, lowest] = [-1, -1];
  for (let i = 0; i <= last; i++) {
    if (!variance[i]) continue;
    const close = i === last ? c : bend(closes[i]);
    const pieceVariance = variance[i] * scale * scale;
    const high = extreme(from, close, pieceVariance, 1, random);
    const low = extreme(from, close, pieceVariance, -1, random);
    highs[i] = high > h ? Math.max(from, close, 2 * h - high) : high;
    lows[i] = low < l ? Math.min(from, close, 2 * l - low) : low;
    if (highest < 0 || highs[i] > highs[highest]) highest = i;
    if (lowest < 0 || lows[i] < lows[lowest]) lowest = i;
    closes[i] = from = close;
  }

  const spare = whole.trades[at] - lively * least;
  const nq = whole.nq[at] - whole.trades[at];
  const mnq = whole.mnq[at] - whole.trades[at];
  let [sharePassed, sparePassed, nqPassed, mnqPassed] = [0, 0, 0, 0];
  let price = o;
  for (let i = 0; i < count; i++) {
    const to = first + i;
    if (!variance[i]) {
      pieces.o[to] = pieces.h[to] = pieces.l[to] = pieces.c[to] = price;
      pieces.trades[to] = pieces.nq[to] = pieces.mnq[to] = 0;
      continue;
    }
    // The next piece opens where the last one closed, or a tick beside it.
    if (sharePassed) price = Math.min(h, Math.max(l, price + Math.floor(random.next() * 3) - 1));
    const close = Math.round(closes[i]);
    pieces.o[to] = price;
    pieces.c[to] = close;
    pieces.h[to] = i === highest ? h : Math.max(price, close, Math.round(highs[i]));
    pieces.l[to] = i === lowest ? l : Math.min(price, close, Math.round(lows[i]));
    price = close;

    sharePassed += shares[i];
    const part = i === last ? 1 : sharePassed / totalShare;
    const trades = least - sparePassed + (sparePassed = Math.floor(spare * part));
    pieces.trades[to] = trades;
    pieces.nq[to] = trades - nqPassed + (nqPassed = Math.floor(nq * part));
    pieces.mnq[to] = trades - mnqPassed + (mnqPassed = Math.floor(mnq * part));
  }
}

/** Trades in columns; `time` is in ms from the start of their piece. */
export interface Trades {
  time: Uint16Array;
  price: Int32Array;
  /** 1 where the buyer took the price, else 0. */
  bought: Uint8Array;
  trades: Uint8Array;
  nq: Int32Array;
  mnq: Int32Array;
}

/** In a piece with this many trades a large order may sweep the book: over a hundred trades in one millisecond. */
const sweepFrom = 150;

/** The trades that make up piece `at` of a strip, exactly; it holds at least 4 of them and lasts `length` ms. */
export function tradesOf(strip: Strip, at: number, length: number, random: Random): Trades {
  const count = strip.trades[at];
  const [o, h, l, c] = [strip.o[at], strip.h[at], strip.l[at], strip.c[at]];
  const trades: Trades = {
    time: new Uint16Array(count),
    price: new Int32Array(count),
    bought: new Uint8Array(count),
    trades: new Uint8Array(count).fill(1),
    nq: new Int32Array(count),
    mnq: new Int32Array(count),
  };

  const path = new Float64Array(count);
  const times = new Float64Array(count);
  const sizes = new Float64Array(count);
  const sweeps = count >= sweepFrom && random.next() < 0.2;
  const sweepEnd = sweeps ? 110 + Math.floor(random.next() * (count - 110)) : 0;
  const sweep = sweepEnd - 102 - Math.floor(random.next() * 8);
  let [walk, elapsed, size] = [0, 0, 0];
  for (let i = 0; i < count; i++) {
    if (i) path[i] = walk += random.next() - 0.5;
    // Two trades in five come with the one before.
    const pause = random.next() - 0.4;
    if (pause > 0 && !(i > sweep && i <= sweepEnd)) elapsed += pause * pause;
    times[i] = elapsed;
    sizes[i] = size += 1 / (random.next() + 0.03);
  }
  elapsed += 0.1 * random.next() + 0.01;

  const scale = ((h - l) / rangeOfWalk) * Math.sqrt(12 / count);
  const miss = c - o - walk * scale;
  let highest = 1;
  for (let i = 0; i < count; i++) {
    path[i] = o + path[i] * scale + (miss * i) / (count - 1);
    if (i && i < count - 1 && path[i] > path[highest]) highest = i;
  }
  let lowest = highest === 1 ? 2 : 1;
  for (let i = 1; i < count - 1; i++) if (i !== highest && path[i] < path[lowest]) lowest = i;

  const bend = bender(o, h, l, c, path[highest], path[lowest]);
  const nq = strip.nq[at] - count;
  const mnq = strip.mnq[at] - count;
  let [nqPassed, mnqPassed, previous, bought] = [0, 0, o, at & 1];
  for (let i = 0; i < count; i++) {
    const price =
      i === 0 ? o : i === count - 1 ? c : i === highest ? h : i === lowest ? l : Math.round(bend(path[i]));
    if (price !== previous) bought = price > previous ? 1 : 0;
    trades.price[i] = previous = price;
    trades.bought[i] = bought;
    trades.time[i] = Math.floor((times[i] / elapsed) * length);
    const part = sizes[i] / size;
    trades.nq[i] = 1 - nqPassed + (nqPassed = Math.floor(nq * part));
    trades.mnq[i] = 1 - mnqPassed + (mnqPassed = Math.floor(mnq * part));
  }
  return trades;
}
