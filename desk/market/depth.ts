import { Random } from '../random';
import { type Instrument, type Tape, tick } from './tape';
import { isTrading } from './trading-days';

/** One change of the order book as the hub reports it; a size of 0 removes the level. */
export interface DepthLevel {
  timestamp: string;
  type: number;
  price: number;
  currentVolume: number;
  volume: number;
}

const levelsShown = 10;

/** What `type` means in a depth level. */
const kind = { ask: 1, bid: 2, bestAsk: 3, bestBid: 4, reset: 6, newBestBid: 9, newBestAsk: 10 };

/** The resting contracts at a price, counted in ticks: more of them away from the market, changed every second or so. */
function restingSize(level: number, distance: number, time: number): number {
  const random = new Random(level, Math.floor((time + level * 379) / 900));
  return 1 + Math.floor(random.next() * (6 + 3 * distance));
}

/** Follows the order book of one contract: each call gives the levels that changed since the one before. */
export function followDepth(tape: Tape, instrument: Instrument): (time: number) => DepthLevel[] {
  const sides = [
    {
      level: kind.bid,
      best: kind.bestBid,
      newBest: kind.newBestBid,
      sizes: new Map<number, number>(),
      at: 0,
    },
    {
      level: kind.ask,
      best: kind.bestAsk,
      newBest: kind.newBestAsk,
      sizes: new Map<number, number>(),
      at: 0,
    },
  ];
  const { perPoint = 1 / tick } = instrument;
  let open = true;
  let fresh = true;

  return time => {
    const changes: DepthLevel[] = [];
    const report = (type: number, price: number, size: number) =>
      changes.push({
        timestamp: new Date(time).toISOString(),
        type,
        price,
        currentVolume: size,
        volume: size,
      });

    const wasOpen = open;
    open = isTrading(time);
    if (fresh || (wasOpen && !open)) {
      report(kind.reset, 0, 0);
      for (const side of sides) side.sizes.clear();
    }
    fresh = false;
    if (!open) return changes;

    const last = tape.last(instrument, time);
    const bid = Math.round(last.price * perPoint) - (last.bought ? 1 : 0);
    for (const [index, side] of sides.entries()) {
      const best = (bid + index) / perPoint;
      const step = index ? 1 : -1;
      const sizes = new Map<number, number>();
      for (let away = 0; away < levelsShown; away++) {
        const level = bid + index + away * step;
        sizes.set(level / perPoint, restingSize(level, away, time));
      }
      const before = changes.length;
      for (const price of side.sizes.keys()) if (!sizes.has(price)) report(side.level, price, 0);
      for (const [price, size] of sizes) if (side.sizes.get(price) !== size) report(side.level, price, size);
      if (changes.length > before)
        report(side.at === best ? side.best : side.newBest, best, sizes.get(best)!);
      side.sizes = sizes;
      side.at = best;
    }
    return changes;
  };
}
