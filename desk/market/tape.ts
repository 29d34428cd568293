import { Random } from '../random';
import { Strip, split, type Trades, tradesOf } from '../strip';
import { dayShape, sessionMinutes } from './day-shape';
import { Days } from './days';
import { copyScene, join, playScene } from './scene';
import { tradedMinutes } from './trading-days';

/** Price step of both products, in points. */
export const tick = 0.25;

/** What one contract reads off the tape: its distance from the common price, in ticks, and its own volume. */
export interface Instrument {
  offset: number;
  volume: 'nq' | 'mnq' | 'trades';
  /** The tape of another market than the Nasdaq-100, with its ticks for one of the tape and in a point. */
  tape?: Tape;
  ratio?: number;
  perPoint?: number;
}

/** The price of a contract for a price of its tape. */
const priceOf = ({ offset, ratio = 1, perPoint = 1 / tick }: Instrument, ticks: number) =>
  Math.round((ticks + offset) * ratio) / perPoint;

/** One trade as the outside world reports it. */
export interface TapeTrade {
  time: number;
  price: number;
  volume: number;
  /** The buyer took the price. */
  bought: boolean;
}

/** One bar of history. */
export interface TapeBar {
  time: number;
  o: number;
  h: number;
  l: number;
  c: number;
  v: number;
}

/** Length of a bar: a number of trading days, or of ms on the grid of whole multiples since 1970. */
export type BarLength = { days: number } | { ms: number };

/** What sets a tape apart from the plain one of its seed. */
export interface TapeOptions {
  /** Makes it another market, which moves with the one of the seed as closely as `share` says. */
  related?: { seed: number; share: number };
  /** Whether nobody trades for a few minutes now and then at night. */
  hasHoles?(): boolean;
  /** Each day plays the trend with a made-up edge of `scene.ts`. */
  scene?: boolean;
}

/** Keeps what was made for a key. It forgets the oldest keys beyond a limit, and all of them when `variant` changes. */
function remembered<Value>(
  limit: number,
  make: (key: number) => Value,
  variant = () => false,
): (key: number) => Value {
  const kept = new Map<number, Value>();
  let known = false;
  return key => {
    if (known !== variant()) {
      known = !known;
      kept.clear();
    }
    let value = kept.get(key);
    if (value === undefined) {
      kept.set(key, (value = make(key)));
      if (kept.size > limit) kept.delete(kept.keys().next().value!);
    }
    return value;
  };
}

/** A day is cut into pieces of these lengths, each level from the one before it; the last one into trades. */
const levels = [15 * 60_000, 60_000, 5_000];
const piece = levels[2];
const sessionLength = sessionMinutes * 60_000;
const piecesInDay = sessionLength / piece;

/**
 * The one market of the simulated world. A day is cut into quarters of an hour, these into minutes, these into five
 * seconds and these into trades, each time exactly: any stretch can be read at once, and its bars are always those
 * of its trades.
 */
export class Tape {
  private readonly days: Days;

  constructor(
    private readonly seed = 1,
    private readonly options: TapeOptions = {},
  ) {
    this.days = new Days(this.random);
  }

  private readonly random = (...keys: number[]): Random => {
    const random = new Random(this.seed, ...keys);
    const { related } = this.options;
    return related ? random.mixedWith(new Random(related.seed, ...keys), related.share) : random;
  };

  private readonly hasHoles = () => this.options.hasHoles?.() ?? false;

  private tradedMinutes(day: number): number {
    return tradedMinutes(this.days.date(day));
  }

  /** The scene takes a whole day. */
  private playsScene(day: number): boolean {
    return this.hasScene && this.tradedMinutes(day) === sessionMinutes;
  }

  private plainQuarters(day: number): Strip {
    const strip = new Strip(sessionMinutes / 15);
    const shape = dayShape(this.days.date(day));
    const variance = new Float64Array(strip.length);
    const minutes = this.tradedMinutes(day);
    for (let at = 0; at < minutes; at++) variance[Math.floor(at / 15)] += shape[at];
    if (minutes) split(this.days.strip, day, strip, 0, variance, 60, this.random(2, day));
    return strip;
  }

  private readonly quarters = remembered(12_000, day => {
    const strip = this.plainQuarters(day);
    if (this.playsScene(day)) playScene(strip, this.random(7, day));
    return strip;
  });

  /** A whole day as a strip and its place in it. */
  private wholeDay(day: number): [Strip, number] {
    if (!this.playsScene(day)) return [this.days.strip, day];
    const [quarters, whole] = [this.quarters(day), new Strip(1)];
    join(quarters, 0, quarters.length, whole, 0);
    return [whole, 0];
  }

  private readonly minutes = remembered(
    400,
    day => {
      const strip = new Strip(sessionMinutes);
      const quarters = this.quarters(day);
      const shape = dayShape(this.days.date(day));
      const random = this.random(3, day);
      for (let at = 0; at < quarters.length && quarters.trades[at]; at++) {
        const variance = shape.slice(at * 15, at * 15 + 15);
        split(quarters, at, strip, at * 15, variance, 4, random);
        const luck = this.hasHoles() && variance[0] < 0.5 && this.random(6, day, at);
        if (!luck || luck.next() >= 0.06) continue;
        const from = Math.floor(luck.next() * 11);
        variance.fill(0, from, from + 2 + Math.floor(luck.next() * 3));
        split(quarters, at, strip, at * 15, variance, 4, luck);
      }
      if (this.playsScene(day)) copyScene(playScene(this.plainQuarters(day), this.random(7, day)), strip);
      return strip;
    },
    this.hasHoles,
  );

  private readonly pieces = remembered(
    12,
    day => {
      const strip = new Strip(piecesInDay);
      const minutes = this.minutes(day);
      const random = this.random(4, day);
      const variance = new Float64Array(12);
      for (let at = 0; at < minutes.length; at++) {
        // Trading comes in waves; a quiet minute has room for few of them.
        const waves = Math.min(12, Math.floor(minutes.trades[at] / 4));
        variance.fill(0);
        for (let wave = 0; wave < waves; wave++) {
          const where = waves === 12 ? wave : Math.floor(random.next() * 12);
          variance[where] = 0.3 + 3 * random.next() ** 3;
        }
        if (waves) split(minutes, at, strip, at * 12, variance, 4, random);
      }
      return strip;
    },
    this.hasHoles,
  );

  private readonly strips = [this.quarters, this.minutes, this.pieces];

  private readonly pieceTrades = remembered(
    5_000,
    key => {
      const day = Math.floor(key / piecesInDay);
      return tradesOf(this.pieces(day), key % piecesInDay, piece, this.random(5, key));
    },
    this.hasHoles,
  );

  /** The made-up edge is played. */
  get hasScene(): boolean {
    return this.options.scene === true;
  }

  /** The same market with a trade in every minute. */
  withoutHoles(): Tape {
    return new Tape(this.seed, { ...this.options, hasHoles: undefined });
  }

  /** The trades of the five seconds that begin at a time; none while the market is closed or silent. */
  private tradesFrom(start: number): Trades | undefined {
    const day = this.days.at(start);
    const passed = start - this.days.start(day);
    if (passed >= sessionLength) return undefined;
    const at = passed / piece;
    return this.pieces(day).trades[at] ? this.pieceTrades(day * piecesInDay + at) : undefined;
  }

  /** The trades later than `after` and not later than `until`. */
  trades(instrument: Instrument, after: number, until: number): TapeTrade[] {
    const found: TapeTrade[] = [];
    for (let start = Math.floor((after + 1) / piece) * piece; start <= until; start += piece) {
      const trades = this.tradesFrom(start);
      if (!trades) continue;
      for (let at = 0; at < trades.time.length; at++) {
        const time = start + trades.time[at];
        if (time > until) break;
        if (time > after) found.push(read(instrument, trades, at, time));
      }
    }
    return found;
  }

  /** The latest trade at or before a time. */
  last(instrument: Instrument, time: number): TapeTrade {
    for (let start = Math.floor(time / piece) * piece; ; start -= piece) {
      const trades = this.tradesFrom(start);
      for (let at = (trades?.time.length ?? 0) - 1; at >= 0; at--)
        if (start + trades!.time[at] <= time) return read(instrument, trades!, at, start + trades!.time[at]);
    }
  }

  /** The start and the end of the bar that holds a time; in a closed market that of the last daily bar. */
  bounds(length: BarLength, time: number): { start: number; end: number } {
    if ('ms' in length) {
      const start = Math.floor(time / length.ms) * length.ms;
      return { start, end: start + length.ms };
    }
    const day = this.days.at(time);
    const first = day - (day % length.days);
    return { start: this.days.start(first), end: this.days.start(first + length.days - 1) + sessionLength };
  }

  /**
   * The newest bars, `limit` at most, that start at `from` or later, made of the trades before `until`; in rising
   * time. A bar without a trade does not exist.
   */
  bars(instrument: Instrument, length: BarLength, from: number, until: number, limit: number): TapeBar[] {
    const { volume } = instrument;
    const step = 'ms' in length ? length.ms : 0;
    const bars: TapeBar[] = [];
    let bar: TapeBar | undefined;
    let dailyStart = 0;

    /** Puts earlier trading before what was read so far; false once the list is complete. */
    const add = (time: number, o: number, h: number, l: number, c: number, v: number): boolean => {
      const start = step ? Math.floor(time / step) * step : dailyStart;
      if (bar?.time !== start) {
        if (start < from || bars.length >= limit) return false;
        bars.push((bar = { time: start, o, h, l, c, v }));
        return true;
      }
      bar.o = o;
      if (h > bar.h) bar.h = h;
      if (l < bar.l) bar.l = l;
      bar.v += v;
      return true;
    };
    const addPiece = (time: number, strip: Strip, at: number) =>
      add(time, strip.o[at], strip.h[at], strip.l[at], strip.c[at], strip[volume][at]);

    const addTrades = (start: number, trades: Trades): boolean => {
      for (let at = trades.time.length - 1; at >= 0; at--) {
        const time = start + trades.time[at];
        const price = trades.price[at];
        if (time < until && !add(time, price, price, price, price, trades[volume][at])) return false;
      }
      return true;
    };

    const addLevel = (level: number, day: number, first: number, count: number): boolean => {
      const strip = this.strips[level](day);
      const width = levels[level];
      for (let at = first + count - 1; at >= first; at--) {
        const time = this.days.start(day) + at * width;
        if (time >= until || !strip.trades[at]) continue;
        const inside = width / levels[level + 1];
        const more =
          step % width === 0 && time + width <= until
            ? addPiece(time, strip, at)
            : inside
              ? addLevel(level + 1, day, at * inside, inside)
              : addTrades(time, this.pieceTrades(day * piecesInDay + at));
        if (!more) return false;
      }
      return true;
    };

    for (let day = this.days.at(until - 1); day >= 0; day--) {
      if (!this.tradedMinutes(day)) continue;
      const start = this.days.start(day);
      if ('days' in length) dailyStart = this.days.start(day - (day % length.days));
      const whole = !step && start + sessionLength <= until;
      if (!(whole ? addPiece(start, ...this.wholeDay(day)) : addLevel(0, day, 0, sessionMinutes / 15))) break;
    }
    for (const found of bars)
      for (const key of ['o', 'h', 'l', 'c'] as const) found[key] = priceOf(instrument, found[key]);
    return bars.reverse();
  }
}

function read(instrument: Instrument, trades: Trades, at: number, time: number): TapeTrade {
  return {
    time,
    price: priceOf(instrument, trades.price[at]),
    volume: trades[instrument.volume][at],
    bought: trades.bought[at] === 1,
  };
}
