import type { Bar } from '../../../market-time/types';
import type { PointValue, ReplayCosts, ReplayOrder } from '../../../trading/simulated/types';
import type { ReplayBetaSeries } from '../returns/beta-series';
import type { CashFlow } from '../returns/cash-flows';
import type { RecordedSession } from '../view/feeds';

/** Bars in rising time that are read by position only. */
export interface PlacedBars {
  readonly length: number;
  at(index: number): Bar | undefined;
}

/** What the statistics read of a running replay. */
export interface RecordedReplay {
  statsId: string;
  statsCreated: number;
  statsStart: number;
  contract: PointValue & { name: string };
  costs: ReplayCosts;
  orders: readonly ReplayOrder[];
  last?: { time: number; price: number };
  startingBalance: number;
  cashFlowsKnown?: boolean;
  cashFlows?: readonly CashFlow[];
  /** The bars hold the future too: only the first `revealed` have been played. */
  replayData: { bars: PlacedBars; executionPeriod?: number };
  revealed: number;
}

/** One replay as it is stored. Its trades are gross: the costs are taken off when it is shown. */
export interface ReplaySessionSnapshot extends RecordedSession {
  startingBalance: number;
  capitalPolicy: 'replay-realized-capital-v1' | 'replay-external-flows-unknown';
  cashFlows: readonly CashFlow[];
  beta: ReplayBetaSeries;
}
