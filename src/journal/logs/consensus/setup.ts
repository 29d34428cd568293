import { journalSetupGrades } from '../../grades/scale';
import type { GradedCard, TradeConsensus } from '../../grades/types';
import { isTime } from '../../reasons/stored-values';
import type {
  ConsensusLogRow,
  ConsensusObservation,
  ConsensusSetup,
  EntryEvidence,
  ObservedSummary,
} from '../types';
import { areSoundLevels, isDuration, technicalRiskRecord } from './rows';

/** Longest age in ms of an analysis that still speaks for now. */
export const analysisLife = 15_000;

/** What one analysis says to the log. */
export interface ConsensusReading {
  /** The time of the analysis. */
  at: number;
  /** It speaks for now. */
  fresh: boolean;
  neutral: boolean;
  directional: boolean;
  setup?: ConsensusSetup;
}

/** Whether the consensus, or the unit that leads it, has no side. */
export const isNeutral = ({ direction, timeframes = [] }: Partial<TradeConsensus>): boolean =>
  direction === 0 || timeframes.some(unit => unit.selected && unit.direction === 0);

/** The scenario that the consensus grades, unless something speaks against proposing it. */
function proposedCard({ consensus, cards = [] }: ObservedSummary): GradedCard | undefined {
  const { direction, grade = '', confluenceBlocked, entryBlockCode } = consensus;
  if (confluenceBlocked || entryBlockCode === 'daily-fibonacci-reaction') return undefined;
  const card = cards.find(({ side }) => side === direction);
  if (!card?.available || (card.historyReady && !card.historyPassed)) return undefined;
  return journalSetupGrades.includes(grade) && card.grade === grade ? card : undefined;
}

function signalKeyOf(frame: string, reference: EntryEvidence['reference']): string | undefined {
  if (!reference?.kind) return undefined;
  const time = isTime(reference.time) ? reference.time : null;
  const price = Number.isFinite(reference.price) ? reference.price : null;
  return time === null && price === null ? undefined : JSON.stringify([frame, reference.kind, time, price]);
}

/** The trade that an analysis proposes, if it does. */
function setupFor(summary: ObservedSummary, evidence: EntryEvidence | undefined): ConsensusSetup | undefined {
  const card = proposedCard(summary);
  const { frame, label, durationMs, consensus } = summary;
  if (!card || !frame) return undefined;
  const { side, grade, objective, tradeType } = card;
  // An order that the account's filter forbids is no order.
  const order = consensus.technicalRisk?.allowed === false ? undefined : consensus.order;
  const { entry, stop, target } = (order && consensus.entryLevels) ?? card;
  if (!areSoundLevels({ side, entry, stop, target })) return undefined;
  if (order?.type === 'limit' && order.price !== entry) return undefined;

  const own = evidence?.side === side ? evidence : undefined;
  const limit = own?.entry === entry ? own.invalidationPrice : undefined;
  const technicalRisk = technicalRiskRecord(consensus.technicalRisk);
  return {
    frame,
    side,
    grade,
    tradeType,
    entry,
    stop,
    target,
    technicalRisk,
    label: label || frame,
    provisional: objective !== undefined,
    orderType: order?.type ?? 'indicative',
    plannedDurationMs: [card.durationMs, durationMs].find(isDuration),
    lastTechnicalBlock: technicalRisk?.allowed === false ? technicalRisk : undefined,
    signalKey: signalKeyOf(frame, own?.reference),
    invalidationPrice: (entry - limit!) * side > 0 ? limit : undefined,
  };
}

/** Reads an analysis; one from before `since` no longer speaks for now. */
export function readConsensus(
  { time, observed, summary, evidence }: ConsensusObservation,
  since = 0,
): ConsensusReading {
  const { asOf: at, consensus } = summary;
  const fresh = observed && isTime(at) && at <= time && time - at <= analysisLife && at >= since;
  const neutral = fresh && isNeutral(consensus);
  const directional = fresh && Math.abs(consensus.direction ?? 0) === 1;
  const setup = directional && !neutral ? setupFor(summary, evidence) : undefined;
  return { at, fresh, neutral, directional, setup };
}

/** Whether an analysis still proposes the trade of a row: its signal, or where that isn't known its levels. */
export function isSameProposal(row: ConsensusLogRow, setup: ConsensusSetup | undefined): boolean {
  if (!setup || row.side !== setup.side || row.frame !== setup.frame) return false;
  if (row.tradeType && setup.tradeType && row.tradeType !== setup.tradeType) return false;
  if (row.signalKey && setup.signalKey) return row.signalKey === setup.signalKey;
  return row.entry === setup.entry && row.stop === setup.stop && row.target === setup.target;
}
