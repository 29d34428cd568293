import type { Bar } from '../../market-time/types';
import { minuteLength } from './minutes';

/** Complete one-minute bars of [from, to) for tests; `price` gives the close of each, which the next one opens at. */
export function testMinutes(
  from: string,
  to: string,
  price: (index: number) => number = () => 21_000,
): Bar[] {
  const start = Date.parse(from);
  return Array.from({ length: (Date.parse(to) - start) / minuteLength }, (_, index) => {
    const [o, c] = [price(Math.max(0, index - 1)), price(index)];
    return {
      time: start + index * minuteLength,
      o,
      h: Math.max(o, c) + 1,
      l: Math.min(o, c) - 1,
      c,
      v: 100,
    };
  });
}
