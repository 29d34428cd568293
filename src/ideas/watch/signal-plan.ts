import { minimumRewardRisk } from '../../journal/sizing/reward-risk';
import { adaptiveTradeLevels } from '../../journal/trade/levels/adaptive-levels';
import type { ReadyLevels, TradeIdea, TradeSide } from '../../journal/trade/types';
import { type TradeEntryRequest, tradeEntryPolicy } from '../model/entry-policy';
import { type FrameReading, signalSide } from './frame-study';

/** Least volume and range of a signal, against the bars before it. */
export const watchVolume = 1.5;
export const watchRange = 1.35;

/** Bars before a signal from which its levels are read. */
export const levelBars = 2000;

/** The trade that a signal asks for. */
export interface SignalIdea extends TradeIdea {
  adaptive: ReadyLevels;
  adaptivePair: 1;
}

/** The market around a signal; without a price the signal's close stands for it. */
export type SignalMarket = Omit<TradeEntryRequest, 'side' | 'tickSize'>;

/** The side of a bar that is strong enough to be a signal, and not stretched. */
export function qualifiedSide(signal: FrameReading, reversal: boolean): TradeSide | undefined {
  const { bar, atr, volume = 0, range = 0, rsi = Number.NaN, ema20 = Number.NaN } = signal;
  if (!(volume >= watchVolume && range >= watchRange && atr > 0)) return undefined;
  const side = signalSide(signal, reversal);
  if (side !== 1 && side !== -1) return undefined;
  const momentum = (rsi - 50) * side;
  const hasRoom = momentum < 20 && (reversal || momentum >= 0);
  const hasBody = (bar.c - bar.o) * side >= 0.35 * (bar.h - bar.l);
  return hasRoom && hasBody && Math.abs(bar.c - ema20) <= 2 * atr ? side : undefined;
}

/** Entry, stop and target for a bar, or in French why there are none; nothing for a bar that is no signal. */
export function watchSignalPlan(
  signal: FrameReading,
  tickSize: number,
  reversal: boolean,
  rewardRisk: number,
  market: SignalMarket,
): SignalIdea | { reason: string } | undefined {
  const side = qualifiedSide(signal, reversal);
  if (!side) return undefined;
  const entryPolicy = tradeEntryPolicy({ ...market, side, price: market.price ?? signal.bar.c, tickSize });
  if (!entryPolicy.allowed) return { reason: entryPolicy.reason };
  const { entry, orderType, marketImmediate } = entryPolicy;
  const { bars, horizonMs, frameMs, asOf } = market;
  const adaptive = adaptiveTradeLevels(bars, {
    entry,
    side,
    tickSize,
    horizonMs,
    frameMs,
    asOf,
    rewardRisk: minimumRewardRisk(rewardRisk),
    wickLookback: 3,
    bufferTicks: 10,
    minSamples: 30,
    maxBars: levelBars,
  });
  if (!adaptive.ready)
    return { reason: adaptive.reason || 'Protections ATR, mèches et volatilité à l’horizon indisponibles.' };
  const { stop, target } = adaptive;
  return {
    side,
    entry,
    stop,
    target,
    durationMs: horizonMs,
    adaptive,
    adaptivePair: 1,
    entryPolicy,
    orderType,
    marketImmediate,
  };
}
