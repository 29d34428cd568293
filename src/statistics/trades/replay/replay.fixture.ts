import type { Bar } from '../../../market-time/types';
import type { ReplayOrder } from '../../../trading/simulated/types';
import type { RecordedReplay } from './types';

/** 10:00 in New York. */
export const start = Date.parse('2026-03-05T15:00Z');

/** The bar of a second after the start. */
export const bar = (second: number, c: number, h = c, l = c): Bar => ({
  time: start + second * 1000,
  o: c,
  h,
  l,
  c,
});

/** Filled Market orders: second, contracts (below 0 sold) and price. */
export const fills = (...rows: [number, number, number][]) =>
  rows.map(([second, size, price], index) => ({
    id: index + 1,
    side: size > 0 ? 'buy' : 'sell',
    quantity: Math.abs(size),
    fill: { time: start + second * 1000, price, sequence: index + 1 },
  })) as ReplayOrder[];

/** Moves a replay to where so many bars are played. */
export function playTo(state: RecordedReplay, revealed: number): RecordedReplay {
  const { time, c } = state.replayData.bars.at(revealed - 1)!;
  return Object.assign(state, { revealed, last: { time, price: c } });
}

/** A replay of NQ without costs, at its last bar. */
export function replayAt(
  bars: Bar[],
  orders: ReplayOrder[],
  more: Partial<RecordedReplay> = {},
): RecordedReplay {
  const state = {
    statsId: 'one',
    statsCreated: 1,
    statsStart: start,
    startingBalance: 50_000,
    revealed: 0,
    contract: { name: 'NQH6', tickSize: 0.25, tickValue: 5 },
    costs: { commission: 0, fee: 0 },
    orders,
    replayData: { bars },
    ...more,
  };
  return playTo(state, bars.length);
}
