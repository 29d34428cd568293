import { randomBars } from '../../market-time/candles/random-bars.fixture';
import type { Bar } from '../../market-time/types';

export const minute = 60_000;
/** 10:00 New York on a Monday. */
export const start = Date.UTC(2025, 2, 3, 15);

/** Minutes of a random walk without a pause, for tests. */
export const testMinutes = (count: number, seed = 1): Bar[] =>
  randomBars(count, { seed }).map((bar, index) => ({ ...bar, time: start + index * minute }));
