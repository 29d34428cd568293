import type { Tape, TapeTrade } from './tape';

/** Lets the market trade so many times a second, at the prices that it has anyway and a tick above. */
export function tradeAt(tape: Tape, rate: number): void {
  const step = 1000 / rate;
  let count = 0;
  tape.trades = (instrument, after, until) => {
    const trades: TapeTrade[] = [];
    let time = (Math.floor(after / step) + 1) * step;
    if (time > until) return trades;
    const { price } = tape.last(instrument, until);
    for (; time <= until; time += step) {
      const bought = (count++) ** 2 % 11 < 3;
      trades.push({
        time: Math.floor(time),
        price: price + (bought ? 0.25 : 0),
        volume: 1 + (count % 5),
        bought,
      });
    }
    return trades;
  };
}
