import { completeSourceBar, emptyMarket, isMarketBreak, type MarketPlan, openSourceBar } from '../run/market';
import { pacedSteps } from '../run/pace';
import type { BacktestConfig, RunOptions } from '../run/types';
import type { HistoryBars } from '../types';
import { createBacktestMarketBias } from './backtest-market-bias';
import { type BarRange, verdictCode } from './verdicts';

/** Bars before a range in which its last closed unit is looked for. */
const leadBars = 10_000;

/** The last bar before another at which a unit of the signals closed. */
function findLead(bars: HistoryBars, config: BacktestConfig, from: number): number {
  const frames = createBacktestMarketBias(config)!.signalFrames;
  const plan: MarketPlan = { config, rules: [], currentRules: [], frames, asksBias: false };
  let lead = Math.max(0, from - leadBars);
  const market = emptyMarket(plan);
  for (let index = lead; index < from; index++) {
    const bar = bars.at(index)!;
    openSourceBar(market, plan, bar);
    completeSourceBar(market, plan, bar);
    if (market.changed.size) lead = index;
  }
  return lead;
}

/** What has to be read for the signals from one bar to another: the first turn is one from the reading before it. */
export const signalRange = (
  bars: HistoryBars,
  config: BacktestConfig,
  from: number,
  to: number,
): BarRange => ({
  from: findLead(bars, config, from),
  to: Math.max(from, to),
  isFirst: true,
});

/**
 * Reads, for entries by bias, what the bias says wherever one of its units has closed another bar. It needs all bars
 * before the range, but analyses only those from just before it on.
 */
export async function readBiasSignals(
  bars: HistoryBars,
  config: BacktestConfig,
  { from, to, isFirst }: BarRange,
  options: RunOptions = {},
): Promise<Uint8Array<ArrayBuffer>> {
  const { frames, signalFrames } = createBacktestMarketBias(config)!;
  const plan: MarketPlan = { config, rules: [], currentRules: [], frames, asksBias: true };
  const signals = new Uint8Array(to - from);
  // Elsewhere a reading counts when it differs from the one before the range.
  const lead = isFirst ? from : findLead(bars, config, from);
  let market = emptyMarket(plan);
  let code: string | undefined;
  let last: string | undefined;
  await pacedSteps(0, to, options, index => {
    const bar = bars.at(index)!;
    if (isMarketBreak(bar, code)) {
      market = emptyMarket(plan);
      last = undefined;
    }
    code = bar.contractCode;
    openSourceBar(market, plan, bar);
    if (index >= lead && signalFrames.some(frame => market.changed.has(frame))) {
      const { stamp, objection } = market.bias!.signal(market.states, bar.time, config.side);
      if (stamp !== last && index >= from) signals[index - from] = verdictCode(objection);
      last = stamp;
    }
    completeSourceBar(market, plan, bar);
  });
  return signals;
}
