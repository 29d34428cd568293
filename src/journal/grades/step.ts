import type { JournalPass } from '../pass/record';
import type { AnalyzeUnit } from '../pass/unit-analysis';
import type { JournalReaders } from '../readers';
import { readJournalSizing } from '../sizing/position-sizing';
import { journalTechnicalGradeEvidence } from '../trade/technical-evidence';
import type { PassTrade, TradeSide } from '../trade/types';
import { frameName } from '../units';
import { assessJournalTradeGrades } from './assess';
import { createDurations, type SizedTrade, sizedCandidates } from './candidates';
import { addedConsensusUnits } from './displayed-units';
import { type CheckedCall, filterTradeCall, judgeTradeCall, sizeTradeCall } from './gate';
import { journalRiskSignals } from './risk-signals';
import type { ScenarioCandidate } from './scenario-card';
import type {
  EntryProposal,
  PassGrades,
  ScenarioCard,
  TargetPreview,
  TechnicalRisk,
  TradeGradeSummary,
} from './types';

/** What the grades need beside the pass. */
export interface GradesNeeds {
  readers: JournalReaders;
  analyze: AnalyzeUnit;
  /** Keys of the units that the trader added to the consensus. */
  consensusUnits(): readonly string[];
  /** Asks for a pass when past trades have been counted. */
  refresh(): void;
}

/** How long in ms a comparison holds that only the consensus log wants: it tells whole seconds. */
const logPause = 1000;

const bothSides: readonly TradeSide[] = [1, -1];
const unitNames = new Map([
  [1, 'Long'],
  [-1, 'Short'],
  [0, 'neutre'],
]);

/** Both scenarios, and the grades that they get. */
interface Comparison {
  candidates: readonly ScenarioCandidate[];
  summary: TradeGradeSummary;
}

/** What somebody wants of a pass: the cards of both sides, the trader's own targets, or only the grades. */
interface Wishes {
  compared: boolean;
  targets: boolean;
  summary: boolean;
}

function readWishes({ market, bias }: JournalPass): Wishes {
  const { wanted, live } = market;
  const compared = wanted.has('predictions') || wanted.has('speech');
  const targets = wanted.has('targets');
  const tracked = wanted.has('consensus-log') && live && Boolean(bias.plan.direction);
  return { compared, targets, summary: compared || targets || tracked };
}

/** The side whose entry has lost its premise: to the day's Fibonacci level, a reversal or a failed break. */
function invalidatedSide({ bias }: JournalPass, { entry }: PassTrade): TradeSide | undefined {
  const { dailyFibonacci, reversal } = entry;
  if (dailyFibonacci?.status === 'held' && dailyFibonacci.confirmed) return dailyFibonacci.side;
  if (reversal && !reversal.pending) return reversal.side;
  const shift = bias.plan.regimeShift;
  return shift?.phase === 'invalidated' ? (shift.direction as TradeSide) : undefined;
}

/** The entry that the levels and the order policy of the pass make together. */
function proposedEntry(
  { policy, levels, durationMs }: PassTrade,
  confirmed: boolean,
): EntryProposal | undefined {
  if (!policy?.allowed || !levels?.ready) return undefined;
  const { side, entry, stop, target } = levels;
  const { orderType, reference, invalidationPrice } = policy;
  return { side, entry, stop, target, durationMs, orderType, reference, invalidationPrice, confirmed };
}

/** The better limit entry of the bias where one was found, else that of the pass. */
function trackedEntry(
  trade: PassTrade,
  card: ScenarioCard | undefined,
  candidates: readonly ScenarioCandidate[],
  confirmed: boolean,
): EntryProposal | undefined {
  const idea = card?.repositioned && candidates.find(({ side }) => side === card.side)?.idea;
  if (!idea) return proposedEntry(trade, confirmed);
  const { side, entry, stop, target, durationMs, orderType, entryPolicy } = idea;
  const { reference, invalidationPrice } = entryPolicy ?? {};
  return { side, entry, stop, target, durationMs, orderType, reference, invalidationPrice, confirmed: false };
}

/** What the trader's own targets give: with the grade of their card, else as the trade step has them. */
function targetPreviews(
  { previews }: PassTrade,
  { cards }: TradeGradeSummary,
  candidates: readonly ScenarioCandidate[],
): PassGrades['previews'] {
  const found: Partial<Record<TradeSide, TargetPreview>> = {};
  for (const { side, available, grade, objective, quantity } of cards) {
    const candidate = candidates.find(known => known.side === side);
    const graded = available && candidate?.idea ? candidate.objectiveProjection : undefined;
    const projection = graded ?? previews[side];
    if (!projection) continue;
    const provisional = graded && objective ? { provisionalGrade: grade, objective } : {};
    found[side] = { projection, quantity: quantity?.proposed, ...provisional };
  }
  return found;
}

/** The grades as the chart shows them: with the strong move of the last minutes before them. */
function shownGrades(summary: TradeGradeSummary, { session, context }: JournalPass): TradeGradeSummary {
  const { impulse } = session;
  const sentences = [impulse && `${impulse.detail}.`, summary.accessibleLabel, context.confluenceDetail];
  return { ...summary, impulse, accessibleLabel: sentences.filter(Boolean).join(' ') };
}

/** The trade call after its size and the account's rule, which is asked for the side of the bias where there is no call. */
function checkCall(
  { market, bias }: JournalPass,
  { trade, report }: SizedTrade,
  risk: TechnicalRisk | undefined,
): CheckedCall {
  const { decision, position } = trade;
  const call: CheckedCall = market.live && decision ? sizeTradeCall(decision, report) : {};
  const called = call.decision?.side;
  const side = called ? (called === 'buy' ? 1 : -1) : bothSides.find(each => each === bias.plan.direction);
  return side && !position ? filterTradeCall(call, risk?.[side]) : call;
}

/**
 * Makes the step that has the last word on the journal's trade call: the size, the account's rule and the scenario's card
 * each may withdraw it.
 */
export function createGradesStep({
  readers,
  analyze,
  consensusUnits,
  refresh,
}: GradesNeeds): (pass: JournalPass) => PassGrades | undefined {
  const addDurations = createDurations(() => readers.archive, refresh);
  /** The last comparison that only the consensus log wanted, and what it was made for. */
  let logged: (Comparison & { asked: readonly unknown[] }) | undefined;

  function addUnits(summary: TradeGradeSummary, pass: JournalPass): TradeGradeSummary {
    const units = addedConsensusUnits(pass, consensusUnits(), analyze, readers);
    if (!units.length) return summary;
    const texts = units.map(
      ({ label, direction }) => `${label} ${unitNames.get(direction!) ?? 'indisponible'}`,
    );
    const accessibleLabel = `${summary.accessibleLabel} Unités supplémentaires · ${texts.join(' · ')}.`;
    return { ...summary, optionalTimeframes: units, accessibleLabel };
  }

  function grade(
    pass: JournalPass,
    sized: SizedTrade,
    call: CheckedCall,
    candidates: readonly ScenarioCandidate[],
    technicalRisk: TechnicalRisk | undefined,
  ): TradeGradeSummary {
    const { market, units, bias, context, study } = pass;
    const { trade } = sized;
    const { now, live, quote, choices } = market;
    const { timeframes } = context.consensus;
    const awaitsBars = candidates.some(candidate => !candidate.idea && candidate.awaitingBars);
    return assessJournalTradeGrades({
      live,
      candidates,
      technicalRisk,
      timeframes,
      asOf: now,
      price: quote?.price,
      direction: bias.plan.direction,
      biasLabel: bias.plan.label,
      entry: trade.entry,
      blocked: trade.blocked,
      proposal: {
        decision: call.decision,
        accountKey: trade.size?.key,
        side: trade.idea?.side,
        reason: call.message ?? trade.message,
      },
      technicalEvidence: awaitsBars
        ? journalTechnicalGradeEvidence(timeframes, units.chartRow, now)
        : undefined,
      frame: trade.setupFrame,
      label: bias.main?.label ?? (bias.general ? 'Général' : frameName(choices.horizon)),
      durationMs: trade.durationMs,
      riskSignals: journalRiskSignals(trade.setupRow, study?.extreme ?? false),
    });
  }

  function compare(
    pass: JournalPass,
    sized: SizedTrade,
    call: CheckedCall,
    technicalRisk: TechnicalRisk | undefined,
    { compared, targets }: Wishes,
  ): Comparison {
    const { market, bias } = pass;
    const sides = compared || targets ? bothSides : bothSides.filter(side => side === bias.plan.direction);
    const sizes = market.live ? sizedCandidates(pass, sized, sides) : [];
    const candidates = compared ? addDurations(pass, sized, sizes, technicalRisk) : sizes;
    const summary = grade(pass, sized, call, candidates, technicalRisk);
    return { candidates, summary: compared ? addUnits(summary, pass) : summary };
  }

  /** The comparison for the consensus log alone: the last one, while it holds. */
  function compareForLog({ market, bias }: JournalPass, make: () => Comparison): Comparison {
    const { state, choices, now } = market;
    const asked = [state, choices, bias.plan.direction];
    const age = logged ? now - logged.summary.asOf : logPause;
    const holds = age >= 0 && age < logPause && asked.every((part, index) => part === logged?.asked[index]);
    if (!logged || !holds) logged = { ...make(), asked };
    return logged;
  }

  return pass => {
    const { market, bias, trade } = pass;
    if (!trade) return undefined;
    const { now, live } = market;
    const { archive } = readers;
    const policy = readers.sizingPolicy?.();
    const report = readJournalSizing({ ...trade.sizing, policy }, archive);
    const sized: SizedTrade = { trade, report, policy, archive };
    const risk = live ? readers.technicalRisk?.(now) : undefined;
    const call = checkCall(pass, sized, risk);
    const grades: PassGrades = {
      ...call,
      report: live ? report : undefined,
      invalidatedSide: invalidatedSide(pass, trade),
      tracked: proposedEntry(trade, call.decision !== undefined),
      markerAllowed: live,
    };
    const wishes = readWishes(pass);
    // A call on the side of the bias is judged by its card in any case; the trade of a range has none.
    if (!wishes.summary && !(call.decision && bias.plan.direction)) return grades;

    const make = () => compare(pass, sized, call, risk, wishes);
    const isForLog = !wishes.compared && !wishes.targets && !call.decision;
    if (!isForLog) logged = undefined;
    const { candidates, summary } = isForLog ? compareForLog(pass, make) : make();
    if (!live) return { ...grades, summary, shown: wishes.compared ? shownGrades(summary, pass) : undefined };

    const card = summary.cards.find(({ side }) => side === bias.plan.direction);
    const { decision, message } = judgeTradeCall(call, card);
    return {
      ...grades,
      decision,
      message,
      summary: wishes.summary ? summary : undefined,
      shown: wishes.compared ? shownGrades(summary, pass) : undefined,
      card: wishes.compared ? card : undefined,
      previews: wishes.targets ? targetPreviews(trade, summary, candidates) : undefined,
      tracked: trackedEntry(trade, card, candidates, decision !== undefined),
      markerAllowed: !card?.historyReady || card.historyPassed,
    };
  };
}
