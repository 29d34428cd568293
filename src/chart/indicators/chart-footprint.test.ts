/*
 * Checks the traded volume per price level that is kept for displayed candles. Trades go into a
 * buffer, `chartFootprint` turns them into one map of levels per candle, and later calls with the
 * same buffer should add just what is new. One test compares that running count with a count from
 * an untouched buffer, another measures how many trades are read. The rest covers single trades,
 * 100-tick candles and the inputs that give an empty list.
 */
import { expect, test } from 'vitest';
import { createVolumeTradeBuffer } from '../../feeds/trade-buffer';
import type { TradeBuffer } from '../../feeds/types';
import { minute } from '../../market-time/time/clock';
import type { Bar, FootprintLevels } from '../../market-time/types';
import { addBarFootprint, addFootprintTrade, chartFootprint } from './chart-footprint';

const frame = { key: '1m', minutes: 1 };
/**
 * One-minute candles numbered `from` up to but without `to`. Their prices play no part, as the
 * rows depend on the candles' spans alone.
 */
const candles = (from: number, to: number): Bar[] =>
  Array.from({ length: to - from }, (_, index) => ({
    time: (from + index) * minute,
    o: 1,
    h: 1,
    l: 1,
    c: 1,
  }));

test('a level counts the volume of each side, and what is no trade is left out', () => {
  const levels: FootprintLevels = new Map();
  // With a tick of 0.25, 100.1 rounds to tick 400 and joins the level at 100. The volumes 0 and
  // NaN fail `volume > 0`; the prices NaN and 1e300 give no safe integer tick.
  for (const [price, volume, type] of [
    [100.1, 2, 0],
    [100, 3, 1],
    [100, 4, -1],
    [100, 0, 0],
    [100, NaN, 0],
    [NaN, 1, 0],
    [1e300, 1, 0],
  ])
    addFootprintTrade(levels, price, volume, type, 0.25);
  expect([...levels]).toEqual([[400, { price: 100, buy: 2, sell: 3, unknown: 4, total: 9 }]]);
});

/** A buffer that counts the trades that it hands over. */
function countingBuffer() {
  const buffer = createVolumeTradeBuffer();
  const counted = {
    handed: 0,
    add: buffer.add,
    read(start, end, receive) {
      buffer.read(start, end, (...trade) => {
        counted.handed++;
        receive(...trade);
      });
    },
    readSince(version, receive) {
      buffer.readSince(version, (...trade) => {
        counted.handed++;
        receive(...trade);
      });
    },
    // A getter, because the version moves with each added trade; a plain property would keep the
    // value it had when the object was built.
    get version() {
      return buffer.version;
    },
  } as TradeBuffer & { handed: number };
  return counted;
}

test('the rows stay those of a fresh count while trades come and the view moves', () => {
  const buffer = createVolumeTradeBuffer();
  const trades: [number, number, number, number][] = [];
  for (let step = 0; step < 100; step++) {
    // Some trades come late, some lie between the candles.
    for (let index = 0; index < 20; index++) {
      // Twenty trades 1.8 s apart fill the 36 s of a step. The one at index 7 goes five minutes
      // back, into a candle that may already be counted or no longer shown.
      const time = step * 36_000 + index * 1800 - (index === 7 ? 5 * minute : 0);
      trades.push([time, 100 + ((step + index) % 9) / 4, 1, index % 3]);
      buffer.add(...trades[trades.length - 1]);
    }
    // In steps 21 to 24 of each 25 the view jumps back twelve candles, so rows that were given up
    // must be read again.
    const last = Math.floor((step * 36_000) / minute) + 1 - (step % 25 > 20 ? 12 : 0);
    // Leaves out minutes 5, 12, 19 and so on; trades in these gaps belong to no row.
    const shown = candles(Math.max(0, last - 10), Math.max(1, last)).filter(
      ({ time }) => time % (7 * minute) !== 5 * minute,
    );
    // A changed key makes the kept rows useless, both on the way to the other unit and on the way
    // back.
    const unit = step % 30 > 27 ? { key: '5m', minutes: 0.5 } : frame;
    // Footprints are remembered per buffer object, so a new buffer is counted from nothing.
    const fresh = createVolumeTradeBuffer(10_000);
    for (const trade of trades) fresh.add(...trade);
    const rows = chartFootprint(shown, unit, buffer, 0.25);
    expect(rows).toEqual(chartFootprint(shown, unit, fresh, 0.25));
    // Identity matters here: an unchanged view gets the very same list back.
    expect(chartFootprint(shown, unit, buffer, 0.25)).toBe(rows);
  }
});

test('one more trade costs one trade, however many are held', () => {
  const buffer = countingBuffer();
  for (let index = 0; index < 50_000; index++) buffer.add((index / 50_000) * 10 * minute, 100, 1, 0);
  const total = () => chartFootprint(candles(0, 10), frame, buffer, 0.25)[9]?.get(400)?.total;
  expect(total()).toBe(5000);
  buffer.handed = 0;
  buffer.add(9.9 * minute, 100, 1, 0);
  expect(total()).toBe(5001);
  expect(buffer.handed).toBe(1);

  // A new candle reads its own trades only.
  buffer.handed = 0;
  // This trade is handed over twice: once by `readSince`, where the ten old rows drop it, and once
  // by `read` for the candle that has just appeared.
  buffer.add(10.1 * minute, 100, 1, 0);
  expect(chartFootprint(candles(1, 11), frame, buffer, 0.25)[9]?.get(400)?.total).toBe(1);
  expect(buffer.handed).toBe(2);
});

test('100-tick candles bring their own levels; without trades, unit or grid there are none', () => {
  const [bar, untraded] = candles(0, 2);
  addBarFootprint(bar, { timestamp: '', price: 100, volume: 2, type: 1 }, 0.25);
  expect(chartFootprint([bar, untraded], { key: 'tick' }, undefined, 0.25)).toEqual([
    new Map([[400, { price: 100, buy: 0, sell: 2, unknown: 0, total: 2 }]]),
    undefined,
  ]);
  const buffer = createVolumeTradeBuffer(10);
  expect(chartFootprint([bar], frame, undefined, 0.25)).toEqual([]);
  expect(chartFootprint([], frame, buffer, 0.25)).toEqual([]);
  expect(chartFootprint([bar], undefined, buffer, 0.25)).toEqual([]);
  expect(chartFootprint([bar], frame, buffer, 0)).toEqual([]);
});
