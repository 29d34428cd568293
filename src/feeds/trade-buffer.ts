import type { TradeBuffer, TradeReceiver } from './types';

/** Trades that share one note of their earliest and latest time, so that a reader can pass them over at once. */
const blockLength = 1024;

/**
 * An empty ring of trades. Its storage is allocated once: adding a trade allocates nothing, and a full ring loses its
 * oldest trade.
 */
export function createVolumeTradeBuffer(capacity = 300_000): TradeBuffer {
  const times = new Float64Array(capacity);
  const prices = new Float64Array(capacity);
  const volumes = new Float64Array(capacity);
  const types = new Int8Array(capacity);
  const blocks = Math.ceil(capacity / blockLength);
  const earliest = new Float64Array(blocks).fill(Infinity);
  const latest = new Float64Array(blocks).fill(-Infinity);
  let cursor = 0;
  let version = 0;

  const blockOf = (slot: number) => Math.floor(slot / blockLength);
  const blockEnd = (block: number) => Math.min((block + 1) * blockLength, capacity);

  function noteTime(block: number, time: number) {
    if (time < earliest[block]) earliest[block] = time;
    if (time > latest[block]) latest[block] = time;
  }

  /** Hands over the newest `count` trades, as far as their time lies in the range. */
  function hand(count: number, start: number, end: number, receive: TradeReceiver) {
    let left = Math.min(count, version, capacity);
    let slot = cursor >= left ? cursor - left : cursor - left + capacity;
    while (left > 0) {
      const block = blockOf(slot);
      const stop = Math.min(slot + left, blockEnd(block));
      left -= stop - slot;
      if (latest[block] >= start && earliest[block] < end)
        for (; slot < stop; slot++) {
          const time = times[slot];
          if (time >= start && time < end) receive(time, prices[slot], volumes[slot], types[slot]);
        }
      slot = stop === capacity ? 0 : stop;
    }
  }

  return {
    add(time, price, volume, type) {
      times[cursor] = time;
      prices[cursor] = price;
      volumes[cursor] = volume;
      types[cursor] = type === 0 || type === 1 ? type : -1;
      const block = blockOf(cursor);
      noteTime(block, time);
      cursor++;
      version++;
      if (cursor < blockEnd(block)) return;
      // The block now holds new trades only: forget the times of those that they replaced.
      earliest[block] = Infinity;
      latest[block] = -Infinity;
      for (let slot = block * blockLength; slot < cursor; slot++) noteTime(block, times[slot]);
      if (cursor === capacity) cursor = 0;
    },
    read: (start, end, receive) => hand(capacity, start, end, receive),
    readSince: (known, receive) => hand(version - known, -Infinity, Infinity, receive),
    get version() {
      return version;
    },
  };
}
