import { indicatorFrames } from '../../market-time/time/frames';
import { audioNumber } from '../formats';
import { objectiveSizingGrade, technicalSizingGrade } from '../sizing/provisional-grade';
import type { ProvisionalGrade } from '../sizing/types';
import { journalDailyFibonacciEntryBlock, journalEntryGuard } from '../trade/entry/entry-guards';
import type { TechnicalGradeEvidence } from '../trade/technical-evidence';
import { sideName } from '../trade/texts';
import type {
  EntryBlock,
  EntryReadings,
  GradeCandidate,
  TradeIdea,
  TradeSide,
  WaitingCandidate,
} from '../trade/types';
import { type HistoryIssue, journalHistoryIssue } from './history-issue';
import { journalTradeQuantity, unconfirmedEntry } from './quantity';
import { highRiskSetupGrade, journalSetupGrades, ungraded } from './scale';
import { matchingSizingAccount } from './sizing-account';
import type {
  DurationEstimate,
  GradedCard,
  PositionSizing,
  ScenarioCap,
  ScenarioCard,
  TechnicalRisk,
  TechnicalRiskVerdict,
  TradeCall,
  TradeQuantity,
  UngradedCard,
} from './types';

/** A side with its size, ready to be graded. */
export interface SizedCandidate extends GradeCandidate {
  report: PositionSizing;
  idealDuration?: DurationEstimate;
}

/** What a side may become: a graded scenario, or a note on what it waits for. */
export type ScenarioCandidate = SizedCandidate | WaitingCandidate;

/** The journal's trade call as it stands when the scenarios are graded. */
export interface TradeProposal {
  decision?: TradeCall;
  /** The account that was asked for a size. */
  accountKey?: string;
  /** Side of the trade that was sized. */
  side?: TradeSide;
  /** French text: why there is no call. */
  reason?: string;
}

/** What both scenarios are graded from. */
export interface ScenarioFacts {
  /** A replay, or a quote that is recent. */
  live: boolean;
  asOf: number;
  price?: number;
  /** Direction of the journal's bias. */
  direction?: number;
  candidates: readonly ScenarioCandidate[];
  entry: EntryReadings;
  /** The guard that stopped the journal's own call. */
  blocked?: EntryBlock;
  proposal: TradeProposal;
  technicalRisk?: TechnicalRisk;
  technicalEvidence?: TechnicalGradeEvidence;
  /** The chosen length of the trade. */
  durationMs?: number;
}

const fibonacciCode = 'daily-fibonacci-reaction';
/** Best score of an entry against the day's Fibonacci level, and its grade. */
const fibonacciCap = { score: 69, grade: 'B+' };
const ratioDust = 1e-8;

/** The selected unit when it leans to no side: an entry waits for it. */
export function neutralUnitLabel({ live, entry: { confluence } }: ScenarioFacts): string | undefined {
  return live && confluence?.direction === 0 ? `${confluence.label} neutre · Attendre` : undefined;
}

/** Whether a scenario is the very trade that the journal calls. */
export function isProposedTrade(
  { side, entry, stop, target, durationMs }: Omit<TradeIdea, 'orderType'>,
  decision: TradeCall | undefined,
): decision is TradeCall {
  return (
    decision !== undefined &&
    decision.side === (side > 0 ? 'buy' : 'sell') &&
    decision.entry === entry &&
    decision.stop === stop &&
    decision.target === target &&
    decision.durationMs === durationMs
  );
}

const hasSoundLevels = ({ side, entry, stop, target }: TradeIdea) =>
  entry > 0 && (entry - stop) * side > 0 && (target - entry) * side > 0 && Number.isFinite(stop + target);

/** What keeps an entry waiting, though the scenario can be graded. */
interface EntryHold {
  /** The background units don't bear the entry out, or the day's Fibonacci level stands against it. */
  pending?: EntryBlock;
  fibonacci?: EntryBlock;
  waitLabel?: string;
  riskFilterLabel?: string;
}

function riskFilterLabel({ unavailable, timeframe }: TechnicalRiskVerdict): string {
  const unit = indicatorFrames.find(({ key }) => key === timeframe)?.label;
  const label = unavailable ? 'Risque du compte à vérifier' : 'Filtre du compte';
  return unit ? `${label} · ${unit}` : label;
}

function readHold(
  side: TradeSide,
  facts: ScenarioFacts,
  restriction: EntryBlock | undefined,
  risk: TechnicalRiskVerdict | undefined,
): EntryHold {
  const { entry, price, asOf } = facts;
  const opposed = restriction?.code === 'timeframe-confluence' ? restriction : undefined;
  const waitLabel = opposed && neutralUnitLabel(facts);
  const fibonacci =
    price === undefined
      ? undefined
      : journalDailyFibonacciEntryBlock(entry.dailyFibonacci, side, price, asOf);
  return {
    pending: opposed ?? fibonacci,
    fibonacci,
    waitLabel,
    riskFilterLabel: waitLabel && risk?.allowed === false ? riskFilterLabel(risk) : undefined,
  };
}

/** The guard that forbids the side: the one that stopped the journal's call, else what the readings say now. */
function restrictionOf(side: TradeSide, { blocked, entry, price, asOf }: ScenarioFacts) {
  const isSaved = blocked && blocked.code !== fibonacciCode && (blocked.side ?? side) === side;
  const guard = isSaved ? blocked : journalEntryGuard(entry, side, price, asOf);
  return guard.allowed ? undefined : guard;
}

/** The grade under the ceiling of the day's Fibonacci level. */
function capFibonacci(
  { grade, score, rawScore, components, gradeCaps }: ProvisionalGrade,
  block: EntryBlock | undefined,
) {
  const caps: readonly ScenarioCap[] = gradeCaps;
  if (!block) return { grade, score, details: { rawScore, components, caps } };
  const isBetter = journalSetupGrades.indexOf(grade) < journalSetupGrades.indexOf(fibonacciCap.grade);
  const { score: maximum } = fibonacciCap;
  const cap = { maximum, code: block.code, reason: `${block.reason} Plafond ${fibonacciCap.grade}.` };
  return {
    grade: isBetter ? fibonacciCap.grade : grade,
    score: Math.min(score, maximum),
    details: { rawScore, components, caps: [...caps, cap] },
  };
}

/** How many contracts the scenario would have; none while the account or the day's level forbids its entry. */
function quantityOf(
  side: TradeSide,
  { report, idea }: SizedCandidate,
  { proposal }: ScenarioFacts,
  { fibonacci }: EntryHold,
  risk: TechnicalRiskVerdict | undefined,
): TradeQuantity {
  const nothing = { available: true, proposed: 0, text: 'Qté proposée : 0', rows: [] };
  if (risk?.allowed === false)
    return { ...nothing, reason: 'Filtre de risque actif', detail: risk.reason ?? '' };
  if (fibonacci) return { ...nothing, reason: fibonacci.label, detail: fibonacci.reason };
  const { decision, accountKey, reason } = proposal;
  return journalTradeQuantity(report, {
    decision: isProposedTrade(idea, decision) ? decision : undefined,
    accountKey,
    reason: proposal.side === side ? reason : undefined,
  });
}

/** Whether the trade call has a size that may be sent on its account. */
function hasSendableSize(decision: TradeCall | undefined, { rows }: TradeQuantity): boolean {
  const row = matchingSizingAccount(rows, decision?.sizing);
  if (!row || row.quantity === 0) return false;
  return row.simulated ? row.key === 'replay' : row.executableQuantity > 0 && !decision?.sizing?.conditional;
}

/** The first thing that withholds an order, in French. */
function entryIssueOf(
  { pending }: EntryHold,
  history: HistoryIssue | undefined,
  risk: TechnicalRiskVerdict | undefined,
  { available, proposed = 0, reason }: TradeQuantity,
  lacksOrderSize: boolean,
): string | undefined {
  if (risk?.allowed === false)
    return risk.unavailable ? 'Risque technique à vérifier' : 'Entrée filtrée par le risque';
  const held = pending?.label ?? history?.label;
  if (held) return held;
  if (!available) return 'Compte à vérifier';
  if (proposed === 0 && reason && reason !== unconfirmedEntry) return reason;
  return proposed > 0 && lacksOrderSize ? 'Quantité à valider' : undefined;
}

/** The best duration, where it can be trusted and lies within the chosen one. */
function fittingDuration(
  estimate: DurationEstimate | undefined,
  longest: number,
): DurationEstimate | undefined {
  if (!estimate?.available) return estimate;
  const { minutes = 0 } = estimate;
  return minutes > 0 && minutes * 60_000 <= longest ? estimate : undefined;
}

function rewardRiskNote({ idea, rewardRisk }: SizedCandidate): string | undefined {
  const ratio = (idea.target - idea.entry) / (idea.entry - idea.stop);
  return ratio + ratioDust < rewardRisk
    ? `R/R ${audioNumber(ratio)}:1 · visé ${audioNumber(rewardRisk)}:1`
    : undefined;
}

const cardBase = (side: TradeSide, risk: TechnicalRiskVerdict | undefined) => ({
  side,
  name: sideName(side) as 'LONG' | 'SHORT',
  technicalRisk: risk,
});

type CardBase = ReturnType<typeof cardBase>;

/** A scenario that waits for its levels; trend and momentum may give it a note meanwhile. */
function waitingCard(
  base: CardBase,
  candidate: WaitingCandidate | undefined,
  { technicalEvidence }: ScenarioFacts,
  { pending, waitLabel, riskFilterLabel }: EntryHold,
): UngradedCard {
  const note = candidate?.awaitingBars ? technicalSizingGrade(base.side, technicalEvidence) : undefined;
  const units = technicalEvidence?.labels.join(' / ');
  const reason = candidate?.reason || 'L’entrée, le stop ou l’objectif du scénario reste à déterminer.';
  return {
    ...base,
    grade: note?.grade ?? ungraded,
    available: false,
    highRisk: false,
    status: candidate?.status || 'Niveaux en attente',
    message: note ? `Note technique sur ${units}. ${reason}` : reason,
    entryBlocked: note !== undefined || pending !== undefined,
    entryBlockCode: pending?.code,
    entryDetail: pending?.reason,
    waitLabel,
    riskFilterLabel,
    rewardRiskShortfall: candidate?.rewardRiskShortfall,
    ...(note && {
      score: note.score,
      technicalOnly: true,
      noteUnits: units,
      gradeDetails: { rawScore: note.rawScore, components: note.components, caps: note.gradeCaps },
    }),
  };
}

function gradedCard(
  base: CardBase,
  candidate: SizedCandidate,
  facts: ScenarioFacts,
  hold: EntryHold,
): GradedCard {
  const { side, technicalRisk: risk } = base;
  const { idea, report, pending: counting, repositioned = false, objectiveFit, tradeType } = candidate;
  const { probability, calibrationCases, validationCases, validationPassed } = report;
  const anchored = idea.entryPolicy?.allowed === true;
  const provisional = objectiveSizingGrade(report, objectiveFit, anchored);
  const { grade, score, details } = capFibonacci(provisional ?? report, hold.fibonacci);
  const highRisk = highRiskSetupGrade(grade);

  const historyReady = probability.frequency !== undefined && probability.n > 0;
  const history = journalHistoryIssue(probability, counting);
  const { decision } = facts.proposal;
  const called = isProposedTrade(idea, decision) ? decision : undefined;
  const quantity = quantityOf(side, candidate, facts, hold, risk);
  const hasOrderSize = hasSendableSize(called, quantity);
  const entryIssue = entryIssueOf(hold, history, risk, quantity, called !== undefined && !hasOrderSize);
  const { pending, waitLabel, riskFilterLabel } = hold;
  const showsDuration = !entryIssue && !highRisk && side === facts.direction;
  const isHistoryIssue = history !== undefined && entryIssue === history.label;
  const objectiveMessage = provisional && 'Note technique provisoire · historique TP/SL insuffisant';
  const { entry, stop, target, durationMs } = idea;
  return {
    ...base,
    grade,
    score,
    highRisk,
    entry,
    stop,
    target,
    durationMs,
    tradeType,
    repositioned,
    available: true,
    gradeDetails: { ...details, calibrationCases, validationCases, validationPassed, probability },
    objective: provisional && { ...objectiveFit!, anchored },
    sampleSize: probability.n,
    historyReady,
    historyPassed: historyReady && probability.allowed && probability.favorable,
    historyDetail: history?.detail,
    entryIssue,
    hasOrderSize,
    entryBlocked: pending !== undefined,
    entryBlockCode: pending?.code,
    entryDetail: pending?.reason ?? (isHistoryIssue ? history.detail : undefined),
    waitLabel,
    riskFilterLabel,
    rewardRiskNote: rewardRiskNote(candidate),
    quantity,
    idealDuration: showsDuration
      ? fittingDuration(candidate.idealDuration, facts.durationMs ?? durationMs)
      : undefined,
    message:
      waitLabel ??
      objectiveMessage ??
      (highRisk ? 'Trade à haut risque' : (entryIssue ?? 'Qualité du setup')),
  };
}

/** The scenario of one side: its grade, levels and size, or what it waits for. */
export function scenarioCard(side: TradeSide, facts: ScenarioFacts): ScenarioCard {
  const risk = facts.live ? facts.technicalRisk?.[side] : undefined;
  const base = cardBase(side, risk);
  const closed = { ...base, grade: ungraded, available: false, highRisk: false } as const;
  if (!facts.live)
    return {
      ...closed,
      status: 'Cotation à actualiser',
      message: 'Une cotation récente est nécessaire pour actualiser cette carte.',
    };

  const restriction = restrictionOf(side, facts);
  const hold = readHold(side, facts, restriction, risk);
  if (restriction && restriction.code !== 'timeframe-confluence' && restriction.code !== fibonacciCode)
    return {
      ...closed,
      status: restriction.label || 'Milieu du range · Attendre',
      message: restriction.reason,
      entryBlocked: true,
      entryBlockCode: restriction.code,
    };

  const candidate = facts.candidates.find(found => found.side === side);
  if (!candidate?.idea) return waitingCard(base, candidate, facts, hold);
  return hasSoundLevels(candidate.idea)
    ? gradedCard(base, candidate, facts, hold)
    : waitingCard(base, undefined, facts, hold);
}
