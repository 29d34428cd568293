/** A candle that is gathered from minutes in any order. */
export interface Bucket {
  open: number;
  high: number;
  low: number;
  close: number;
  firstTime: number;
  lastTime: number;
}

/** Adds a minute to the bucket under a key; `time` only orders it there. */
export function addToBucket(
  buckets: Map<number, Bucket>,
  key: number,
  time: number,
  open: number,
  high: number,
  low: number,
  close: number,
): void {
  const bucket = buckets.get(key);
  if (!bucket) {
    buckets.set(key, { open, high, low, close, firstTime: time, lastTime: time });
    return;
  }
  if (high > bucket.high) bucket.high = high;
  if (low < bucket.low) bucket.low = low;
  if (time < bucket.firstTime) {
    bucket.open = open;
    bucket.firstTime = time;
  }
  if (time >= bucket.lastTime) {
    bucket.close = close;
    bucket.lastTime = time;
  }
}
