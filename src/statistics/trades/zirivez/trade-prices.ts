import { minute } from '../../../market-time/time/clock';
import { tradeChartWindow } from '../journal/trade-chart';
import type { RoundTrip, TradeChart } from '../types';
import { type PriceRequest, readBars, unlessFinal } from './price-blocks';

const candleLimit = 180;

/** Reads the candles around a trade: in seconds for a short one while the broker has them, else in minutes or more. */
export async function readTradeCandles(request: PriceRequest, trade: RoundTrip): Promise<TradeChart> {
  async function read(minimumStep: number): Promise<TradeChart> {
    const { from, to, step } = tradeChartWindow(trade, minimumStep);
    const span = { from, to: Math.min(to, Date.now()), step };
    return { step, bars: await readBars(request, span, { limit: candleLimit, partial: true }) };
  }

  if (tradeChartWindow(trade).step < minute) {
    const chart = await read(1000).catch(unlessFinal);
    const begun = trade.entry.time ?? trade.exit.time;
    if (chart?.bars.some(({ time }) => time + chart.step > begun)) return chart;
  }
  return read(minute);
}
