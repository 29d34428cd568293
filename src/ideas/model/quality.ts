import type { IdeaSignal, TradeBiasPlan } from '../../journal/review/types';
import type { QualityEvidence } from '../../journal/sizing/types';
import type { TradeIdea } from '../../journal/trade/types';
import type { JournalSource } from '../../journal/types';

type Side = Pick<TradeIdea, 'side'>;

/** Whether the plan's Fibonacci context weakens the idea. */
export function fibonacciSizingWeak(plan: TradeBiasPlan | undefined, { side }: Side): boolean {
  const context = plan?.fibonacciContext;
  if (!context?.available) return false;
  return Boolean(context.pending || context.violentGiveback || (context.vote ?? 0) * side < 0);
}

/** What a plan alone tells of a setup's quality. */
export function planQuality(plan: TradeBiasPlan | undefined, idea: Side): QualityEvidence {
  const { direction, candleSequence, fibonacciContext, extreme, regimeConflict } = plan ?? {};
  const isWeak = candleSequence?.available && candleSequence.strength === 'weak';
  return {
    trendDirection: direction,
    candleSequence,
    fibonacci: fibonacciContext,
    uncertain: Boolean(extreme || regimeConflict || isWeak || fibonacciSizingWeak(plan, idea)),
  };
}

/** The same for an idea of the trader, which may also go against the plan or into an unconfirmed break. */
export function typedIdeaQuality(plan: TradeBiasPlan | undefined, idea: Side): QualityEvidence {
  const quality = planQuality(plan, idea);
  const phase = plan?.regimeShift?.phase;
  return {
    ...quality,
    countertrend: Boolean(plan?.direction) && plan?.direction !== idea.side,
    uncertain: quality.uncertain || phase === 'forming' || phase === 'testing',
  };
}

/** What the journal's signals and the live candle add to it. */
export function marketQuality(
  signals: readonly IdeaSignal[],
  source: JournalSource | undefined,
): QualityEvidence {
  const bar = source?.current ?? source?.closed.at(-1);
  const isSound = bar && Number.isFinite(bar.o + bar.h + bar.l + bar.c) && bar.h >= bar.l && !source?.partial;
  const regression = signals.find(({ key, direction }) => key === 'regression' && direction !== undefined);
  return { momentumDirection: regression?.direction, dataQuality: isSound ? 'good' : undefined };
}
