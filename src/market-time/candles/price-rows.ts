import type { Bar } from '../types';

/** The bar fields that an average can follow. */
export type PriceField = 'o' | 'h' | 'l' | 'c';

/** The prices of a list of bars, one row a field. */
export type PriceRows = Readonly<Record<PriceField, Float64Array>>;

type Prices = Partial<Pick<Bar, PriceField>>;

interface KnownRows {
  /** The first two bars and the last one when the rows were read. */
  first?: Prices;
  second?: Prices;
  last?: Prices;
  count: number;
  /** Place of the first bar in `room`. */
  start: number;
  room: PriceRows;
  rows: PriceRows;
}

const knownRows = new WeakMap<readonly Prices[], KnownRows>();

function makeRoom(length: number): PriceRows {
  return {
    o: new Float64Array(length),
    h: new Float64Array(length),
    l: new Float64Array(length),
    c: new Float64Array(length),
  };
}

function write({ o, h, l, c }: PriceRows, place: number, bar: Prices): void {
  o[place] = bar.o!;
  h[place] = bar.h!;
  l[place] = bar.l!;
  c[place] = bar.c!;
}

/** The prices of a list of bars as it stands now; a missing price is not a number. */
export function readPrices(bars: readonly Prices[]): PriceRows {
  const rows = makeRoom(bars.length);
  for (let i = 0; i < bars.length; i++) write(rows, i, bars[i]);
  return rows;
}

function cut({ o, h, l, c }: PriceRows, start: number, end: number): PriceRows {
  return {
    o: o.subarray(start, end),
    h: h.subarray(start, end),
    l: l.subarray(start, end),
    c: c.subarray(start, end),
  };
}

/**
 * The prices of a list of closed bars, for indicators that go through all of them whenever a bar closes: bars lie
 * scattered in memory, and reading them takes longer than the indicators. A list that has closed one more bar since,
 * and may have dropped its oldest one, costs that bar only. The last bar may still change, those before it may not. The
 * rows are good until the list is read again.
 */
export function priceRows(bars: readonly Prices[]): PriceRows {
  const count = bars.length;
  const [first, second] = bars;
  const last = bars[count - 1];
  const known = knownRows.get(bars);
  if (known && known.count === count && known.first === first && known.last === last) {
    if (last) write(known.rows, count - 1, last);
    return known.rows;
  }

  let start = 0;
  let room: PriceRows;
  const dropped = known ? known.count + 1 - count : 0;
  const continues =
    known !== undefined &&
    count > 2 &&
    known.last === bars[count - 2] &&
    ((dropped === 0 && known.first === first) || (dropped === 1 && known.second === first));
  if (continues) {
    ({ room } = known);
    start = known.start + dropped;
    if (start + count > room.c.length) {
      // Room for as many bars again, so that the rows move once in a while only.
      const kept = cut(room, start, start + count - 1);
      if (room.c.length < 2 * count) room = makeRoom(3 * count);
      for (const field of ['o', 'h', 'l', 'c'] as const) room[field].set(kept[field]);
      start = 0;
    }
    write(room, start + count - 2, bars[count - 2]);
    write(room, start + count - 1, last);
  } else {
    room = readPrices(bars);
  }
  const rows = cut(room, start, start + count);
  knownRows.set(bars, { first, second, last, count, start, room, rows });
  return rows;
}
