import { decimal } from '../../shell/formats';
import type { OptionContract } from './types';

/** Whether the relay sent a number of 0 or more; it writes `null` for what it lacks. */
export const isAmount = (value: unknown): value is number => Number.isFinite(value) && (value as number) >= 0;

/** Whether the relay sent a number above 0. */
export const isPositive = (value: unknown): value is number => isAmount(value) && value > 0;

const twoDecimals = decimal({ maximumFractionDigits: 2, signDisplay: 'negative' });

/** A figure of the options: a ratio may be infinite. */
export const optionFigure = (value: number | undefined): string =>
  value === Infinity ? '∞' : twoDecimals(value);

/** Puts for each call: infinite without calls, nothing without both. */
export function putCallRatio(puts: unknown, calls: unknown): number | undefined {
  if (!isAmount(puts) || !isAmount(calls) || puts + calls === 0) return undefined;
  return calls ? puts / calls : Infinity;
}

/** The middle of a quote that isn't crossed. */
export function optionMid({ bid, ask }: Pick<OptionContract, 'bid' | 'ask'> = {}): number | undefined {
  return isAmount(bid) && isPositive(ask) && ask >= bid ? (bid + ask) / 2 : undefined;
}

/** What the quotes of a leg say against the price of its future; `spread` and `change` are in per cent. */
export function optionPriceMetrics(
  record: OptionContract,
  strike: number,
  spot: number | undefined,
  side: 'call' | 'put',
) {
  const { bid, ask, last, close } = record;
  const mid = optionMid(record);
  const intrinsic = isPositive(spot)
    ? Math.max(0, side === 'call' ? spot - strike : strike - spot)
    : undefined;
  return {
    mid,
    spread: mid ? ((ask! - bid!) / mid) * 100 : undefined,
    intrinsic,
    extrinsic: mid !== undefined && intrinsic !== undefined ? mid - intrinsic : undefined,
    change: isPositive(close) && isAmount(last) ? (last / close - 1) * 100 : undefined,
  };
}

/** What is known of the price of a leg. */
export type OptionPriceMetrics = ReturnType<typeof optionPriceMetrics>;
