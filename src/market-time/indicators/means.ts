/**
 * The mean, taken as the distance from the first value: values that are all equal give exactly that value, so a flat
 * market has no width and no slope.
 */
export function mean(values: ArrayLike<number>): number {
  const origin = values[0];
  let distance = 0;
  for (let i = 0; i < values.length; i++) distance += values[i] - origin;
  return origin + distance / values.length;
}

/**
 * The mean of the last `length` values of a stream: each call takes the next value and answers the mean once there
 * are `length` of them. `window` is its room for that many values.
 *
 * The running sum carries its rounding errors along. After thousands of prices a plain one is off by more than
 * the last digit, enough to put a close on the wrong side of its average.
 */
export function runningMean(
  length: number,
  // Typed, so that the numbers are changed in place: this runs for every bar of every average.
  window: Float64Array = new Float64Array(length),
): (value: number) => number | undefined {
  const totals = new Float64Array(2);
  const [sum, lost] = [0, 1];
  let count = 0;
  let slot = 0;
  let equalValues = 0;

  function add(value: number) {
    const before = totals[sum];
    const after = before + value;
    const added = after - before;
    totals[lost] += before - (after - added) + (value - added);
    totals[sum] = after;
  }

  return value => {
    equalValues = count && value === window[slot] ? equalValues + 1 : 1;
    slot = slot + 1 === length ? 0 : slot + 1;
    if (count === length) add(-window[slot]);
    else count++;
    add(value);
    window[slot] = value;
    if (count < length) return undefined;
    return equalValues >= length ? value : (totals[sum] + totals[lost]) / length;
  };
}
