import { minute } from '../../market-time/time/clock';
import type { BacktestTrade } from '../run/types';
import type { HistoryBars } from '../types';
import { countUpTo, countWhile } from './search';

/** The history around one trade. */
export interface TradeReplayWindow {
  /** A view of the run's bars, not a copy. */
  bars: HistoryBars;
  requestedStart: number;
  /** Later than requested when the history before the entry is too short. */
  startTime: number;
  endTime: number;
  /** Periods of five minutes before the one of the requested start. */
  contextBars: number;
}

const lead = 5000;
const bucket = 5 * minute;
const mostContext = 60;

/** The bars from some hours before a trade, within its contract, to its exit. */
export function tradeReplaySelection(
  bars: HistoryBars,
  trade: Pick<BacktestTrade, 'entryTime' | 'exitTime'> & Partial<BacktestTrade>,
): TradeReplayWindow {
  const { exitIndex, contractCode } = trade;
  const requestedStart = trade.entryTime - lead;
  const limit = Number.isSafeInteger(exitIndex) ? exitIndex! + 1 : bars.length;
  const to = Math.min(countUpTo(bars, trade.exitTime), limit);
  const earliest = contractCode ? countWhile(to, index => bars.at(index)!.contractCode !== contractCode) : 0;
  const bucketStart = (time: number) => Math.max(earliest, countUpTo(bars, time - (time % bucket) - 1));
  let from = Math.min(to, bucketStart(requestedStart));
  let contextBars = 0;
  for (; from > earliest && contextBars < mostContext; contextBars++)
    from = bucketStart(bars.at(from - 1)!.time);
  const length = to - from;
  const view: HistoryBars = {
    length,
    at: index => (index >= 0 && index < length ? bars.at(from + index) : undefined),
  };
  return {
    bars: view,
    requestedStart,
    startTime: Math.max(requestedStart, view.at(0)?.time ?? requestedStart),
    endTime: trade.exitTime,
    contextBars,
  };
}
