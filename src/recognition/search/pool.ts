/** A window of a frame, named by its last candle, with its distance from the pattern. */
export interface PooledWindow {
  mse: number;
  candle: number;
}

/** The distance that a window must stay under to enter a pool. */
export const poolBound = (pool: readonly PooledWindow[], limit: number): number =>
  pool.length < limit ? Infinity : pool[0].mse;

/** Keeps the closest windows in a heap with the worst at its root. A tie goes to the one that came first. */
export function heapKeep(pool: PooledWindow[], window: PooledWindow, limit: number): void {
  if (window.mse >= poolBound(pool, limit)) return;
  let at = 0;
  if (pool.length < limit) {
    at = pool.length;
    for (let parent = (at - 1) >> 1; at && pool[parent].mse < window.mse; parent = (at - 1) >> 1) {
      pool[at] = pool[parent];
      at = parent;
    }
  } else {
    for (let child = 1; child < limit; child = 2 * at + 1) {
      if (child + 1 < limit && pool[child + 1].mse > pool[child].mse) child++;
      if (pool[child].mse <= window.mse) break;
      pool[at] = pool[child];
      at = child;
    }
  }
  pool[at] = window;
}
