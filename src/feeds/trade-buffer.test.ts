/*
 * Checks the trade buffer against a plain array of everything added, both before the ring is full
 * and after it has begun to overwrite, and then how it stores sides.
 */
import { expect, test } from 'vitest';
import { createVolumeTradeBuffer } from './trade-buffer';

type Trade = [time: number, price: number, volume: number, type: number];

test('the ring hands over exactly the trades that it still holds, late ones among them', () => {
  const capacity = 2500;
  const buffer = createVolumeTradeBuffer(capacity);
  const added: Trade[] = [];
  const collect = (read: (receive: (...trade: Trade) => void) => void) => {
    const trades: Trade[] = [];
    read((...trade) => trades.push(trade));
    return trades;
  };
  for (let index = 0; index < 6000; index++) {
    // Every hundredth trade comes long after its time.
    const trade: Trade = [index % 100 ? index : index / 2, 100 + (index % 7), 1 + (index % 3), index % 2];
    buffer.add(...trade);
    added.push(trade);
    if (index % 977) continue;
    const held = added.slice(-capacity);
    // Starts are inclusive and ends exclusive. At index 3908 the third window is 1944 to 1955,
    // which holds trade 3900, dated 1950, after the on-time trades; the last window is always
    // empty.
    for (const [start, end] of [
      [-Infinity, Infinity],
      [index - 900, index - 600],
      [index / 2 - 10, index / 2 + 1],
      [index + 1, index + 2],
    ])
      expect(collect(receive => buffer.read(start, end, receive))).toEqual(
        held.filter(([time]) => time >= start && time < end),
      );
    // `readSince` takes a count of trades added, not a time, so late trades come in order of
    // arrival.
    const known = Math.max(0, index - 400);
    expect(collect(receive => buffer.readSince(known, receive))).toEqual(added.slice(known));
  }
  expect(buffer.version).toBe(6000);
  // Trades 0 to 3499 are overwritten, so reading starts at the oldest one held.
  expect(collect(receive => buffer.readSince(0, receive))).toEqual(added.slice(-capacity));
  expect(collect(receive => buffer.readSince(6000, receive))).toEqual([]);
});

test('a side that is neither a buy nor a sell is unknown', () => {
  const buffer = createVolumeTradeBuffer(4);
  for (const type of [0, 1, 7, undefined]) buffer.add(1, 100, 1, type);
  const types: number[] = [];
  buffer.read(1, 2, (_time, _price, _volume, type) => types.push(type));
  expect(types).toEqual([0, 1, -1, -1]);
});
