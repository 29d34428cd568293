import type { Bar } from '../types';

/**
 * One-minute bars of a random walk for tests and benchmarks: the same seed gives the same bars. With `tick` 0 the prices
 * lie on no grid. Now and then the market jumps or pauses.
 */
export function randomBars(
  count: number,
  { seed = 1, tick = 0.25, price = 21_000 } = {},
): Required<Pick<Bar, 'time' | 'o' | 'h' | 'l' | 'c' | 'v'>>[] {
  let state = seed;
  const random = () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
  const snap = (value: number) => (tick ? Math.round(value / tick) * tick : value);
  const step = price / 4000;
  let time = Date.UTC(2025, 2, 3);
  let close = price;
  return Array.from({ length: count }, () => {
    const jump = random() < 0.02;
    time += 60_000 * (jump ? 30 : 1);
    const o = snap(close + (jump ? 8 : 0.2) * step * (random() - 0.5));
    const c = snap(o + 2 * step * (random() - 0.5));
    const h = snap(Math.max(o, c) + step * random() ** 2);
    const l = snap(Math.min(o, c) - step * random() ** 2);
    // Pulls the walk back to its first price, so that long series stay in range.
    close = c + (price - c) / 500;
    return { time, o, h, l, c, v: Math.floor(1 + 2000 * random()) };
  });
}
