import { firstBarFrom } from '../../../market-time/candles/bars';
import { calendarDay } from '../../../market-time/time/clock';
import type { Bar } from '../../../market-time/types';
import type { RoundTrip, TradeChart } from '../types';

const steps = [1, 5, 15, 30, 60, 120, 300, 900, 1800, 3600, 14_400, 86_400].map(seconds => seconds * 1000);
const candlesAcross = 150;
const candlesBefore = 18;

type Timed = Pick<RoundTrip, 'entry' | 'exit'>;

/** The stretch and the candle length of a trade's chart, which ends with the candle of the exit. */
export function tradeChartWindow({ entry, exit }: Timed, minimumStep = 1000) {
  const start = Number.isFinite(entry.time) ? entry.time! : exit.time;
  const needed = Math.max(minimumStep, (exit.time - start) / candlesAcross);
  const step = steps.find(length => length >= needed) ?? Math.ceil(needed / calendarDay) * calendarDay;
  return {
    from: (Math.floor(start / step) - candlesBefore) * step,
    to: (Math.floor(exit.time / step) + 1) * step,
    step,
  };
}

/** Folds a replay's bars, each `barLength` ms long, into a trade's chart. Nothing after the exit is read. */
export function replayTradeChart(
  bars: { readonly length: number; at(index: number): Bar | undefined },
  trade: Timed,
  tickSize: number | undefined,
  barLength = 1000,
): TradeChart {
  const { from, step } = tradeChartWindow(trade, barLength);
  const candles: Bar[] = [];
  for (let index = firstBarFrom(bars, from); index < bars.length; index++) {
    const { time, o, h, l, c } = bars.at(index)!;
    if (time > trade.exit.time) break;
    const start = Math.floor(time / step) * step;
    const last = candles.at(-1);
    if (last?.time === start) Object.assign(last, { h: Math.max(last.h, h), l: Math.min(last.l, l), c });
    else candles.push({ time: start, o, h, l, c });
  }
  return { bars: candles, step, tickSize };
}
