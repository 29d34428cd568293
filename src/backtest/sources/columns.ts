import type { HistoryBar, HistoryBars } from '../types';

const chunkBits = 14;
const chunkRows = 2 ** chunkBits;

/** The numbers of a history, in a form that passes between threads without a copy. */
export interface PackedBars {
  length: number;
  /** Numbers a row: time, price and volume of a trade, or time, four prices and volume of a bar. */
  width: 3 | 6;
  /** Small pieces, so that growing copies nothing and asks for no large free stretch of memory. */
  chunks: Float64Array<ArrayBuffer>[];
  /** The rows at which another contract begins. */
  contracts: { index: number; code?: string }[];
  /** The rows that follow a hole in the data. */
  breaks: Set<number>;
}

/** The history of a test: 48 bytes a bar or 24 a trade, where records would take four times as much. */
export class SourceColumns implements HistoryBars {
  constructor(public packed: PackedBars) {}

  /** Columns to be filled. */
  static empty(kind: 'bars' | 'trades'): SourceColumns {
    const width = kind === 'bars' ? 6 : 3;
    return new SourceColumns({ length: 0, width, chunks: [], contracts: [], breaks: new Set() });
  }

  /** The columns of a list that is in order. */
  static of(bars: Iterable<HistoryBar>, kind: 'bars' | 'trades' = 'bars'): SourceColumns {
    const columns = SourceColumns.empty(kind);
    for (const bar of bars) columns.addBar(bar);
    return columns;
  }

  get length(): number {
    return this.packed.length;
  }

  /** Appends a row; of a trade only the close is kept. Throws a `RangeError` when memory is refused. */
  add(time: number, o: number, h: number, l: number, c: number, v = Number.NaN, code?: string): void {
    const { length, width, chunks, contracts } = this.packed;
    if (length >> chunkBits === chunks.length) chunks.push(new Float64Array(chunkRows * width));
    const chunk = chunks[length >> chunkBits];
    let place = (length % chunkRows) * width;
    chunk[place++] = time;
    if (width === 6) {
      chunk[place++] = o;
      chunk[place++] = h;
      chunk[place++] = l;
    }
    chunk[place++] = c;
    chunk[place] = v;
    if (contracts[contracts.length - 1]?.code !== code) contracts.push({ index: length, code });
    this.packed.length++;
  }

  addBar({ time, o, h, l, c, v, contractCode, historyBreak }: HistoryBar): void {
    if (historyBreak) this.packed.breaks.add(this.length);
    this.add(time, o, h, l, c, v, contractCode);
  }

  /** The time of a row that exists, without making its record. */
  timeAt(index: number): number {
    return this.packed.chunks[index >> chunkBits][(index % chunkRows) * this.packed.width];
  }

  /** A new record at each call; nothing for a negative position. */
  at(index: number): HistoryBar | undefined {
    const { length, width, chunks, contracts, breaks } = this.packed;
    if (!(index >= 0 && index < length)) return undefined;
    const chunk = chunks[index >> chunkBits];
    const place = (index % chunkRows) * width;
    const c = chunk[place + width - 2];
    const v = chunk[place + width - 1];
    const bar: HistoryBar = {
      time: chunk[place],
      o: chunk[place + 1],
      h: width === 6 ? chunk[place + 2] : c,
      l: width === 6 ? chunk[place + 3] : c,
      c,
      v: Number.isNaN(v) ? undefined : v,
    };
    let period = contracts.length - 1;
    while (period >= 0 && contracts[period].index > index) period--;
    if (period >= 0) bar.contractCode = contracts[period].code;
    if (breaks.size && breaks.has(index)) bar.historyBreak = true;
    return bar;
  }

  /** The position of the first row at or after a time; the length when there is none. */
  indexFrom(time: number): number {
    let [low, high] = [0, this.length];
    while (low < high) {
      const middle = (low + high) >>> 1;
      if (this.timeAt(middle) < time) low = middle + 1;
      else high = middle;
    }
    return low;
  }

  /** The records of the rows in [from, to). */
  slice(from = 0, to = this.length): HistoryBar[] {
    const first = Math.max(0, from);
    return Array.from({ length: Math.min(to, this.length) - first }, (_, row) => this.at(first + row)!);
  }

  /**
   * These rows in rising time; themselves when they came so. Trades of one time keep their order, and of the bars of
   * one time the last stands.
   */
  sorted(): SourceColumns {
    const isBars = this.packed.width === 6;
    const leastStep = isBars ? 1 : 0;
    let row = 1;
    while (row < this.length && this.timeAt(row) - this.timeAt(row - 1) >= leastStep) row++;
    if (row >= this.length) return this;
    const order = new Uint32Array(this.length).map((_, index) => index);
    order.sort((a, b) => this.timeAt(a) - this.timeAt(b) || a - b);
    const result = SourceColumns.empty(isBars ? 'bars' : 'trades');
    order.forEach((index, place) => {
      const isReplaced =
        isBars && place + 1 < order.length && this.timeAt(order[place + 1]) === this.timeAt(index);
      if (!isReplaced) result.addBar(this.at(index)!);
    });
    return result;
  }
}
