import type { PositionSizing } from '../../grades/types';
import type { JournalPass } from '../../pass/record';
import type { JournalReaders } from '../../readers';
import { readJournalSizing } from '../position-sizing';
import type { SizingSettings } from '../types';

/** A sizing report with the trade that it is about. Before the first pass it is empty. */
export interface SizingSnapshot extends Partial<PositionSizing> {
  symbol?: string;
  horizonLabel?: string;
  sideLabel?: string;
  asOf?: number;
}

/** Sizes the trade of a pass under some settings. */
export function readSizing(
  pass: JournalPass | undefined,
  policy: SizingSettings,
  archive: JournalReaders['archive'],
  horizonLabel: string | undefined,
): SizingSnapshot {
  const input = pass?.trade?.sizing;
  if (!input) return {};
  return {
    ...readJournalSizing({ ...input, policy }, archive),
    symbol: input.contract?.name,
    horizonLabel: horizonLabel ?? `${pass.market.choices.tradeMinutes} min`,
    sideLabel: input.idea && (input.idea.side > 0 ? 'Long' : 'Short'),
    asOf: input.asOf,
  };
}
