import { guard } from '../../shell/guard';
import { fieldsOf } from '../../shell/values/records';
import { shownSetupGrade } from '../grades/scale';
import type { TradeGradeSummary } from '../grades/types';
import { entriesOf, isTime, textOf } from './stored-values';
import type { JournalTradeReason, TradeReasonSnapshot } from './types';
import { snapshotVisual } from './visual-snapshot';

const reasonLimit = 300;

function snapshotReason(value: unknown, asOf: number): TradeReasonSnapshot | undefined {
  const reason = fieldsOf(value);
  const { side, contribution } = reason;
  const id = textOf(reason.id, 512);
  const label = textOf(reason.label, 900);
  if (!id || !label || (side !== 1 && side !== -1 && side !== 0)) return undefined;
  return {
    id,
    label,
    side,
    frame: textOf(reason.frame, 80),
    contribution:
      typeof contribution === 'number' && contribution >= 0 && contribution < Infinity
        ? contribution
        : undefined,
    description: textOf(reason.description, 1000),
    visual: snapshotVisual(reason.visual, asOf),
  };
}

/**
 * Reasons as a log stores them, with nothing that wasn't known at their time. What comes back from the storage is
 * checked by the same rules. Nothing when there is no list or no valid time.
 */
export function snapshotJournalTradeReasons(
  reasons: unknown,
  asOf: unknown,
): TradeReasonSnapshot[] | undefined {
  if (!Array.isArray(reasons) || !isTime(asOf)) return undefined;
  const kept = new Map<string, TradeReasonSnapshot>();
  for (const entry of entriesOf(reasons, reasonLimit)) {
    const reason = snapshotReason(entry, asOf);
    if (reason && !kept.has(reason.id)) kept.set(reason.id, reason);
  }
  return [...kept.values()];
}

/** What the grade of the consensus was made of, where no argument is known. */
function gradeReasons({ consensus, cards, frame }: TradeGradeSummary): JournalTradeReason[] {
  const card = cards.find(({ side }) => side === consensus.direction);
  if (!card?.available) return [];
  const { grade, gradeDetails } = card;
  return gradeDetails.components
    .filter(({ label }) => label.trim())
    .map(({ label, detail }, index) => ({
      id: `grade:${frame}:${index}`,
      side: 0,
      frame,
      label: `Critère de la note ${shownSetupGrade(grade)} · ${label}`,
      description: detail,
    }));
}

/**
 * The reasons behind a consensus: those of the journal, else those of the closed bars, else the criteria of its grade.
 * A reader that fails is passed over.
 */
export function consensusTradeReasonSnapshot(
  summary: TradeGradeSummary,
  ...readers: readonly (() => readonly JournalTradeReason[] | undefined)[]
): readonly TradeReasonSnapshot[] | undefined {
  for (const read of [...readers, () => gradeReasons(summary)]) {
    const found = snapshotJournalTradeReasons(guard('consensus reasons', read), summary.asOf);
    if (found?.length) return found;
  }
  return undefined;
}
