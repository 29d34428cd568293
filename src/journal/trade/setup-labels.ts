import { bounceBackLabel } from '../readings/range-reentries';
import type { EntryOrderDecision, FastAverageEntryReading, JournalSetup, TradeIdea } from './types';

/** What a setup rests on. */
export type SetupKind = 'breakout' | 'pullback' | 'horizontal' | 'retest' | 'bounce';

/** The names of the setups: of a short, then of a long. */
export const setupLabels: Readonly<Record<SetupKind, readonly [short: string, buy: string]>> = {
  breakout: ['Short the Support Breakout', 'Buy the Resistance Breakout'],
  pullback: ['Short the Pullback', 'Buy the Dip'],
  horizontal: ['Short the Resistance', 'Buy the Support'],
  retest: ['Short the Support · retest', 'Buy the Resistance · retest'],
  bounce: [bounceBackLabel(-1), bounceBackLabel(1)],
};

/** The name of a setup for a side. */
export const setupLabel = (kind: SetupKind, direction: number): string =>
  setupLabels[kind][direction > 0 ? 1 : 0];

const fastTradeLabels = ['Short the Bounce on EMA/SMA 9/10', 'Buy the Dip on EMA/SMA 9/10'] as const;

/** What the type of a trade is told by. */
export interface TradeTypeFacts {
  setup?: JournalSetup;
  fastEntry?: FastAverageEntryReading;
  /** That of the idea unless another one is given. */
  entryPolicy?: EntryOrderDecision;
}

/** The name of a trade on the fast averages or on a breakout; nothing for any other. */
export function journalTradeType(
  { side, entry, entryPolicy: ownPolicy }: Pick<TradeIdea, 'side' | 'entry' | 'entryPolicy'>,
  { setup, fastEntry, entryPolicy = ownPolicy }: TradeTypeFacts,
): string | undefined {
  const action = side > 0 ? 'buy' : 'sell';
  const isOwn = entryPolicy?.allowed && entryPolicy.action === action && entryPolicy.entry === entry;
  const reference = isOwn ? entryPolicy.reference : undefined;
  const candidate =
    fastEntry?.side === side && fastEntry.rejectionConfirmed ? fastEntry.candidate : undefined;
  const trigger = candidate?.triggerReached ? candidate : undefined;

  const isFast =
    reference?.kind === 'fast-average-zone' ||
    (reference?.kind === 'confirmed-immediate-trigger' && reference.price === trigger?.triggerPrice) ||
    (!reference && trigger?.entry === entry);
  if (isFast) return fastTradeLabels[side > 0 ? 1 : 0];

  const breakout = setupLabel('breakout', side);
  const isBreakout =
    reference?.kind === 'confirmed-breakout' ||
    (setup?.side === action && setup.setupLabel === breakout && (entry - setup.level) * side >= 0);
  return isBreakout ? breakout : undefined;
}
