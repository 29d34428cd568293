import type { TradeBuffer, TradePrint } from '../../feeds/types';
import { tickPrice } from '../../market-time/levels/price-grid';
import { candleBounds } from '../../market-time/time/clock';
import type { Bar, FootprintLevels, Frame } from '../../market-time/types';

/** Adds a trade to the levels of its candle. `type` is 0 for a buy and 1 for a sell. */
export function addFootprintTrade(
  levels: FootprintLevels,
  price: number,
  volume: number,
  type: number | undefined,
  tickSize: number,
): void {
  const tick = Math.round(price / tickSize);
  if (!Number.isSafeInteger(tick) || !(volume > 0)) return;
  let level = levels.get(tick);
  if (!level) {
    level = { price: tickPrice(tick, tickSize), sell: 0, buy: 0, unknown: 0, total: 0 };
    levels.set(tick, level);
  }
  level.total += volume;
  if (type === 0) level.buy += volume;
  else if (type === 1) level.sell += volume;
  else level.unknown += volume;
}

/** Adds a live trade to the footprint of its 100-tick bar. */
export function addBarFootprint(bar: Bar, trade: TradePrint, tickSize: number): void {
  bar.footprint ??= new Map();
  addFootprintTrade(bar.footprint, trade.price, trade.volume, trade.type, tickSize);
}

/** The span of one displayed candle and what was traded in it. */
interface FootprintRow {
  start: number;
  end: number;
  levels: FootprintLevels;
}

interface KnownFootprint {
  unit: string;
  tickSize: number;
  /** Version of the buffer up to which its trades are counted. */
  version: number;
  rows: FootprintRow[];
  levels: FootprintLevels[];
}

const footprints = new WeakMap<TradeBuffer, KnownFootprint>();

/**
 * The traded levels of each displayed candle, aligned with the candles. The buffer can hold hundreds of thousands of
 * trades: those already counted are never read again while their candle is shown. The same list is answered until the
 * candles change, with new trades added in place: the buffer's version tells of them.
 */
export function chartFootprint(
  bars: readonly Bar[],
  frame: Pick<Frame, 'key' | 'minutes'> | undefined,
  buffer: TradeBuffer | undefined,
  tickSize: number | undefined,
): readonly (FootprintLevels | undefined)[] {
  if (!bars.length || !frame || !(tickSize! > 0)) return [];
  // Two 100-tick candles can share a millisecond, so a span of time can't tell their trades apart.
  if (frame.key === 'tick') return bars.map(bar => bar.footprint);
  if (!buffer) return [];

  let known = footprints.get(buffer);
  if (known?.unit !== frame.key || known.tickSize !== tickSize) known = undefined;
  if (known) {
    const place = placeInto(known.rows, known.tickSize);
    buffer.readSince(known.version, place);
    known.version = buffer.version;
  }
  const spans = bars.map(bar => candleBounds(frame, bar));
  const isSame = ({ start, end }: FootprintRow, index: number) =>
    start === spans[index].start && end === spans[index].end;
  if (known?.rows.length === spans.length && known.rows.every(isSame)) return known.levels;

  const kept = new Map(known?.rows.map(row => [row.start, row]));
  const missing: FootprintRow[] = [];
  const rows = spans.map(({ start, end }) => {
    const row = kept.get(start);
    if (row?.end === end) return row;
    const fresh: FootprintRow = { start, end, levels: new Map() };
    missing.push(fresh);
    return fresh;
  });
  if (missing.length)
    buffer.read(missing[0].start, missing[missing.length - 1].end, placeInto(missing, tickSize!));
  const levels = rows.map(row => row.levels);
  footprints.set(buffer, { unit: frame.key, tickSize: tickSize!, version: buffer.version, rows, levels });
  return levels;
}

/** Puts trades into the row that holds their time; those between two rows are dropped. */
function placeInto(rows: readonly FootprintRow[], tickSize: number) {
  // Trades come nearly in order: the row of the last one is the place to look first.
  let index = rows.length - 1;
  return (time: number, price: number, volume: number, type: number) => {
    while (index + 1 < rows.length && rows[index + 1].start <= time) index++;
    while (index > 0 && time < rows[index].start) index--;
    const { start, end, levels } = rows[index];
    if (time >= start && time < end) addFootprintTrade(levels, price, volume, type, tickSize);
  };
}
