import { randomBars } from '../src/market-time/candles/random-bars.fixture';
import { historyLimit } from '../src/market-time/time/frames';
import type { Bar, BarSeries } from '../src/market-time/types';

/** A unit in which one more candle closes at each call. A live list drops its oldest one, a replay keeps all. */
export function closingUnit(count: number): () => BarSeries {
  const closed: Bar[] = randomBars(count);
  const source: BarSeries = { closed, revision: 0 };
  const news = randomBars(count, { seed: 2 });
  let { time } = closed[count - 1];
  return () => {
    time += 60_000;
    closed.push({ ...news[source.revision++ % count], time });
    if (count <= historyLimit) closed.shift();
    return source;
  };
}
