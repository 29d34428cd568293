import type { Bar } from '../../market-time/types';
import type { BarList } from './types';

const hourSeconds = 3600;

/** The 3600 seconds of one hour that holds trades. */
interface PackedHour {
  /** Open, high, low, close and volume of each second. */
  prices: Float64Array<ArrayBuffer>;
  /** The milliseconds, plus 1, of the trades that set open, close, high and low; 0 in an empty second. */
  fractions: Uint16Array<ArrayBuffer>;
}

/** Packed seconds as plain data, which a worker can hand over without a copy. */
export interface PackedHours {
  /** By the number of the hour since 1970. */
  hours: Map<number, PackedHour>;
  /** The filled seconds in rising time, counted from `origin`. */
  offsets: Uint32Array<ArrayBuffer>;
  origin: number;
}

/** Collects one-second bars in 173 kB an hour, where a list of records takes several times as much. */
export class PackedReplaySeconds {
  private readonly hours = new Map<number, PackedHour>();
  private count = 0;

  /** Adds a trade to the second that starts at `time`; `stamp` has its milliseconds. Any order will do. */
  add(time: number, price: number, volume: number, stamp: number): void {
    const second = time / 1000;
    const number = Math.floor(second / hourSeconds);
    const slot = second - number * hourSeconds;
    const { prices, fractions } = this.hour(number);
    const [p, f] = [slot * 5, slot * 4];
    const fraction = stamp - time + 1;
    prices[p + 4] += volume;
    if (!fractions[f]) {
      this.count++;
      prices.fill(price, p, p + 4);
      fractions.fill(fraction, f, f + 4);
      return;
    }
    if (fraction < fractions[f]) {
      prices[p] = price;
      fractions[f] = fraction;
    }
    if (fraction >= fractions[f + 1]) {
      prices[p + 3] = price;
      fractions[f + 1] = fraction;
    }
    if (price > prices[p + 1] || (price === prices[p + 1] && fraction < fractions[f + 2])) {
      prices[p + 1] = price;
      fractions[f + 2] = fraction;
    }
    if (price < prices[p + 2] || (price === prices[p + 2] && fraction < fractions[f + 3])) {
      prices[p + 2] = price;
      fractions[f + 3] = fraction;
    }
  }

  /** Adds a finished bar of one second. */
  addBar({ time, o, h, l, c, v = 0 }: Bar): void {
    const start = Math.floor(time / 1000) * 1000;
    for (const price of [o, h, l]) this.add(start, price, 0, start);
    this.add(start, c, v, start);
  }

  /** The filled seconds in their order. No trade may follow. */
  finish(): ReplaySecondIndex {
    const numbers = [...this.hours.keys()].sort((a, b) => a - b);
    const origin = (numbers[0] ?? 0) * hourSeconds;
    const offsets = new Uint32Array(this.count);
    let filled = 0;
    for (const number of numbers) {
      const { fractions } = this.hours.get(number)!;
      for (let slot = 0; slot < hourSeconds; slot++)
        if (fractions[slot * 4]) offsets[filled++] = number * hourSeconds - origin + slot;
    }
    return new ReplaySecondIndex({ hours: this.hours, offsets, origin });
  }

  private hour(number: number): PackedHour {
    let found = this.hours.get(number);
    if (!found) {
      found = { prices: new Float64Array(hourSeconds * 5), fractions: new Uint16Array(hourSeconds * 4) };
      this.hours.set(number, found);
    }
    return found;
  }
}

/** A view of packed seconds that reads like a list. Each reading makes a new record. */
export class ReplaySecondIndex implements BarList {
  readonly packed: PackedHours;
  readonly length: number;
  private readonly start: number;

  constructor(packed: PackedHours, start = 0, end = packed.offsets.length) {
    this.packed = packed;
    this.start = start;
    this.length = Math.max(0, end - start);
  }

  at(index: number): Bar | undefined {
    const position = index < 0 ? index + this.length : index;
    if (!(position >= 0 && position < this.length)) return undefined;
    const { hours, offsets, origin } = this.packed;
    const offset = offsets[this.start + position];
    const slot = offset % hourSeconds;
    const { prices, fractions } = hours.get((origin + offset - slot) / hourSeconds)!;
    const time = (origin + offset) * 1000;
    const p = slot * 5;
    return {
      time,
      o: prices[p],
      h: prices[p + 1],
      l: prices[p + 2],
      c: prices[p + 3],
      v: prices[p + 4],
      hTime: time + fractions[slot * 4 + 2] - 1,
      lTime: time + fractions[slot * 4 + 3] - 1,
    };
  }

  slice(from: number, to = this.length): ReplaySecondIndex {
    return new ReplaySecondIndex(this.packed, this.start + from, this.start + Math.min(to, this.length));
  }

  *[Symbol.iterator](): Iterator<Bar> {
    for (let index = 0; index < this.length; index++) yield this.at(index)!;
  }
}
