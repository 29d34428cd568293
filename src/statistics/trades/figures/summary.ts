import type { Closing } from '../types';
import { tradeDuration } from './duration-bins';
import { resultOf } from './result';

/** The figures of a list of closings. A figure without cases is absent. */
export interface TradeSummary {
  net: number;
  wins: number;
  defeats: number;
  flat: number;
  /** The largest fall of the running sum; its peak starts at 0. */
  drawdown: number;
  /** 0, then the running sum after each closing. */
  curve: number[];
  winRate?: number;
  factor?: number;
  averageWin?: number;
  averageLoss?: number;
  averageDuration?: number;
  averageWinDuration?: number;
  averageLossDuration?: number;
  contracts: number;
  longs: number;
  best?: number;
  worst?: number;
}

const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0);
const mean = (values: readonly number[]) => (values.length ? sum(values) / values.length : undefined);
const meanDuration = (closings: readonly Closing[]) =>
  mean(closings.map(tradeDuration).filter(Number.isFinite));

/** Sums up closings in the order given, which decides the curve and the drawdown. */
export function summarizeReplayTrades(closings: readonly Closing[]): TradeSummary {
  const curve = [0];
  let [net, peak, drawdown] = [0, 0, 0];
  let best: number | undefined;
  let worst: number | undefined;
  for (const result of closings.map(resultOf)) {
    net += result;
    peak = Math.max(peak, net);
    drawdown = Math.max(drawdown, peak - net);
    best = Math.max(best ?? result, result);
    worst = Math.min(worst ?? result, result);
    curve.push(net);
  }
  const won = closings.filter(closing => resultOf(closing) > 0);
  const lost = closings.filter(closing => resultOf(closing) < 0);
  const [gains, losses] = [won.map(resultOf), lost.map(resultOf)];
  return {
    net,
    wins: won.length,
    defeats: lost.length,
    flat: closings.length - won.length - lost.length,
    drawdown,
    curve,
    winRate: closings.length ? won.length / closings.length : undefined,
    factor: won.length || lost.length ? sum(gains) / Math.abs(sum(losses)) : undefined,
    averageWin: mean(gains),
    averageLoss: mean(losses),
    averageDuration: meanDuration(closings),
    averageWinDuration: meanDuration(won),
    averageLossDuration: meanDuration(lost),
    contracts: sum(closings.map(({ quantity }) => quantity)),
    longs: closings.filter(({ direction }) => direction > 0).length,
    best,
    worst,
  };
}
