import type { MinuteVisitor } from '../../market-time/minute-file/read';
import { dateText } from '../../market-time/time/clock';
import { nextTask } from '../../shell/next-task';

const blockRows = 16_384;
const priceScale = 10_000;

interface Block {
  /** Minutes since the epoch, as the New York clock counts them. */
  times: Int32Array;
  prices: Int32Array;
  volumes: Float64Array;
  /** Prices with more than four decimals, by their place. */
  exact?: Map<number, number>;
  rows: number;
}

/** Keeps the minutes of a file that begins with the newest one, to hand them over from the oldest on. */
export function createDescendingMinutes() {
  const blocks: Block[] = [];

  return {
    add(time: number, prices: readonly number[], volume: number | undefined): void {
      let block = blocks.at(-1);
      if (!block || block.rows === blockRows) {
        block = {
          times: new Int32Array(blockRows),
          prices: new Int32Array(4 * blockRows),
          volumes: new Float64Array(blockRows),
          rows: 0,
        };
        blocks.push(block);
      }
      const row = block.rows++;
      block.times[row] = time;
      block.volumes[row] = volume ?? Number.NaN;
      for (let index = 0; index < 4; index++) {
        const at = 4 * row + index;
        block.prices[at] = Math.round(prices[index] * priceScale);
        if (block.prices[at] / priceScale === prices[index]) continue;
        block.exact ??= new Map();
        block.exact.set(at, prices[index]);
      }
    },

    /** Hands over all minutes and lets go of them. `report` gets the share that is left. */
    async replay(
      visit: MinuteVisitor,
      report: (left: number) => void,
      signal: AbortSignal | undefined,
    ): Promise<void> {
      const total = blocks.reduce((sum, { rows }) => sum + rows, 0);
      let left = total;
      let block = blocks.pop();
      while (block) {
        signal?.throwIfAborted();
        const { times, prices, volumes, exact } = block;
        for (let row = block.rows - 1; row >= 0; row--) {
          const minute = times[row] % 1440;
          const price = (index: number) =>
            exact?.get(4 * row + index) ?? prices[4 * row + index] / priceScale;
          visit(
            dateText((times[row] - minute) * 60_000),
            Math.floor(minute / 60),
            (minute % 60) * 60_000,
            price(0),
            price(1),
            price(2),
            price(3),
            Number.isNaN(volumes[row]) ? undefined : volumes[row],
          );
        }
        left -= block.rows;
        report(left / total);
        block = blocks.pop();
        if (block) await nextTask();
      }
    },
  };
}
