/** The first row that starts at or after a UTC second. */
export function firstRowFrom(time: Uint32Array, second: number): number {
  let low = 0;
  let high = time.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (time[middle] < second) low = middle + 1;
    else high = middle;
  }
  return low;
}

/** How many minutes had ended at a time in ms. */
export function rowsEndedBy(time: Uint32Array, ms: number): number {
  return firstRowFrom(time, Math.floor(ms / 1000) - 59);
}
