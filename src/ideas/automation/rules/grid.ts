import { adaptiveTradeLevels } from '../../../journal/trade/levels/adaptive-levels';
import type { TradeIdea, TradeSide } from '../../../journal/trade/types';
import { type TradeEntryRequest, tradeEntryPolicy } from '../../model/entry-policy';
import type { AdaptiveOrigin } from '../../model/narration';

/** One pair of stop and target for a horizon. */
export interface Candidate extends TradeIdea, AdaptiveOrigin {}

/** The pairs of a horizon in their order. `reason` tells in French why the entry or the levels are refused. */
export interface Grid {
  candidates: readonly Candidate[];
  reason?: string;
}

/** Up to three pairs of stop and target around the entry that the policy allows, each worth `rewardRisk` or more. */
export function proposalGrid(request: TradeEntryRequest & { side: TradeSide }, rewardRisk: number): Grid {
  const entryPolicy = tradeEntryPolicy(request);
  if (!entryPolicy.allowed) return { candidates: [], reason: entryPolicy.reason };
  const { side, tickSize, horizonMs, frameMs, asOf, bars } = request;
  const adaptive = adaptiveTradeLevels(bars, {
    entry: entryPolicy.entry,
    side,
    tickSize,
    horizonMs,
    frameMs,
    asOf,
    rewardRisk,
    wickLookback: 3,
    bufferTicks: 10,
    historyBars: bars,
    minSamples: 30,
    maxBars: 2000,
  });
  if (!adaptive.ready) return { candidates: [], reason: adaptive.reason };

  const { entry, levels } = adaptive;
  const { orderType, marketImmediate } = entryPolicy;
  const shared = { side, entry, durationMs: horizonMs, adaptive, entryPolicy, orderType, marketImmediate };
  const candidates: Candidate[] = [];
  for (const adaptivePair of [1, 2, 3]) {
    const price = (wanted: string) =>
      levels.find(({ kind, index }) => kind === wanted && index === adaptivePair)?.price ?? 0;
    const stop = price('stop');
    const target = price('target');
    const risk = (entry - stop) * side;
    const reward = (target - entry) * side;
    const isWorthIt = stop > 0 && target > 0 && risk > 0 && reward / risk + 1e-8 >= rewardRisk;
    if (isWorthIt && !candidates.some(each => each.stop === stop && each.target === target))
      candidates.push({ ...shared, stop, target, adaptivePair });
  }
  return { candidates, reason: adaptive.reason };
}
