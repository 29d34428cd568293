import type { RunOptions } from './types';

const sliceBars = 20_000;
/** A bar costs from a fraction of a µs to several ms, so a slice is also ended by the clock, read now and then. */
const sliceTime = 200;
const clockBars = 50;

/** Does a step for each position in [from, to), and lets others have their turn now and then. */
export async function pacedSteps(
  from: number,
  to: number,
  { signal, progress }: RunOptions,
  step: (index: number) => void,
): Promise<void> {
  let sliceEnd = 0;
  for (let index = from; index < to; index++) {
    if (index % sliceBars === 0 || (index % clockBars === 0 && performance.now() > sliceEnd)) {
      signal?.throwIfAborted();
      progress?.(index - from, to - from);
      await new Promise(resume => setTimeout(resume));
      sliceEnd = performance.now() + sliceTime;
    }
    step(index);
  }
}
