import { globexSession } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';

/** A seeded walk of one-second bars on a quarter-point grid, one each `every` ms while the market is open. */
export function walkedSeconds(from: number, to: number, every = 1000, seed = 1): Bar[] {
  const bars: Bar[] = [];
  let state = seed;
  const random = (most: number) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % (most + 1);
  };
  let c = 20_000;
  let isOpen = true;
  for (let time = from; time < to; time += every) {
    if (time === from || time % 3_600_000 < every) isOpen = globexSession(time).open;
    if (!isOpen) continue;
    const o = c;
    c = o + (random(8) - 4) / 4;
    const h = Math.max(o, c) + random(2) / 4;
    bars.push({ time, o, h, l: Math.min(o, c) - random(2) / 4, c, v: 1 + random(40) });
  }
  return bars;
}
