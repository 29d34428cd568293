import type { Contract } from '../../feeds/types';
import { number } from '../../shell/formats';
import { closedBiasHistory } from '../candles/closed-history';
import { ratioFormat } from '../formats';
import { evaluateTradeProbability } from '../sizing/trade-probability';
import type { SizingReport, SizingSettings } from '../sizing/types';
import type { OutcomeSample } from '../statistics/types';
import type { JournalForecast, JournalSource } from '../types';
import { journalTradeDurationMs, journalTradeFrame } from './durations';
import { journalEntryGuard } from './entry/entry-guards';
import { type ProjectionRequest, sizingProjectionForDuration } from './levels/level-projection';
import { entryOrderPolicy } from './order-policy';
import { pastTrades, type RequestHistory } from './past-trades';
import { journalTradeType } from './setup-labels';
import { journalManualTarget, journalTargetFit } from './targets/targets';
import type {
  EntryLevel,
  EntryOrder,
  EntryOrderDecision,
  EntryReadings,
  FastAverageEntryReading,
  GradeCandidate,
  JournalSetup,
  JournalTargets,
  ReadTradeStudy,
  RewardRiskShortfall,
  TargetFit,
  TradeIdea,
  TradeLevelProjection,
  TradeSide,
  WaitingCandidate,
} from './types';

/** What a better entry may be looked for with. */
export interface CandidateContext {
  readings: EntryReadings;
  forecast?: JournalForecast;
  supports: readonly EntryLevel[];
  resistances: readonly EntryLevel[];
}

/** The market and the journal's own trade, from which both sides are made into trades to grade. */
export interface CandidateRequest {
  sourceFor(key: string): JournalSource | undefined;
  /** The current quote. */
  price?: number;
  tickSize?: number;
  /** The duration that the trader chose. */
  minutes: number;
  rewardRisk: number;
  asOf: number;
  contract?: Contract;
  /** A Nasdaq-100 future. */
  nasdaq?: boolean;
  readStudy: ReadTradeStudy;
  requestHistory?: RequestHistory;
  /** What the journal has chosen for its own side. */
  selectedIdea?: TradeIdea;
  selectedReport?: SizingReport;
  selectedSample?: OutcomeSample;
  selectedHistoryPending?: boolean;
  selectedEntryPolicy?: EntryOrderDecision;
  selectedProjection?: TradeLevelProjection;
  setup?: JournalSetup;
  fastEntry?: FastAverageEntryReading;
  manualTargets?: JournalTargets;
  entryContext?: CandidateContext;
  /** The costs that a target must cover. */
  policy?: Pick<SizingSettings, 'commission' | 'slippageTicks'>;
  sides?: readonly TradeSide[];
  enforceRewardRisk?: boolean;
}

/** A trade of one side with everything that is known of it. */
interface Scenario extends Pick<GradeCandidate, 'report' | 'sample' | 'pending' | 'repositioned'> {
  idea?: TradeIdea;
  projection?: TradeLevelProjection;
  fit?: TargetFit;
}

const fitDust = 1e-9;

function shortfallText(shortfall: RewardRiskShortfall, isChosen: boolean): string {
  const { best, required, stopDistance, targetDistance, stopSource, targetSource } = shortfall;
  const target = isChosen ? 'TP choisi' : 'TP maximal';
  return `R/R maximal ${ratioFormat(best)}:1 · minimum ${ratioFormat(required)}:1. SL minimal ${number(stopDistance)} pts (${stopSource}). ${target} ${number(targetDistance)} pts (${targetSource}).`;
}

/** Why a side makes no trade. */
function waitingCandidate(
  side: TradeSide,
  projection: TradeLevelProjection | undefined,
  { minutes, manualTargets = {} }: CandidateRequest,
): WaitingCandidate {
  const reason = projection?.reason || 'Vérifier la durée du trade et les niveaux du scénario.';
  const awaitingBars = /ATR 14|bougies clôturées continues/.test(reason);
  const shortfall = projection?.ready ? undefined : projection?.rewardRiskShortfall;
  const { key, minutes: barMinutes } = journalTradeFrame(minutes);
  let status = 'Niveaux à vérifier';
  if (shortfall) status = 'Ratio R/R insuffisant';
  else if (awaitingBars) status = `Bougies ${key === '1d' ? 'Daily' : `${barMinutes} min`} en attente`;
  const isChosen = journalManualTarget(manualTargets, side) !== undefined;
  return {
    side,
    status,
    reason: shortfall ? `${reason} ${shortfallText(shortfall, isChosen)}` : reason,
    awaitingBars,
    rewardRiskShortfall: shortfall,
  };
}

/** The limit order on a known level that a side could wait with; nothing where the guards refuse it. */
function betterEntry(side: TradeSide, request: CandidateRequest): EntryOrder | undefined {
  const { price, tickSize, minutes, asOf, entryContext, fastEntry, sourceFor, enforceRewardRisk } = request;
  if (!entryContext) return undefined;
  const { readings, forecast, supports, resistances } = entryContext;
  if (!journalEntryGuard(readings, side, price, asOf).allowed) return undefined;
  const source = sourceFor(journalTradeFrame(minutes).key);
  const policy = entryOrderPolicy({
    side,
    price,
    tickSize,
    asOf,
    horizonMs: journalTradeDurationMs(minutes, asOf),
    forecast,
    fastEntry: fastEntry?.side === side ? fastEntry : undefined,
    supports,
    resistances,
    wicks: source ? closedBiasHistory(source).slice(-3) : [],
    allowExtendedPullback: enforceRewardRisk === false,
  });
  const isUsable =
    policy.allowed &&
    policy.orderType === 'limit' &&
    journalEntryGuard(readings, side, policy.entry, asOf).allowed;
  return isUsable ? policy : undefined;
}

/** Whether a target fits better from one entry than from another; of equal fits the better ratio wins. */
function fitsBetter(fit: TargetFit, before: TargetFit | undefined): boolean {
  if (!before) return true;
  const gain = fit.score - before.score;
  return gain > fitDust || (Math.abs(gain) <= fitDust && fit.ratio >= before.ratio);
}

/** Moves a trade with the trader's own target to a better entry, where there is one. */
function repositioned(
  side: TradeSide,
  scenario: Scenario,
  request: CandidateRequest,
  projected: ProjectionRequest,
): Scenario | undefined {
  const { selectedProjection, selectedEntryPolicy, sourceFor, contract, policy } = request;
  const ofSide = selectedProjection?.side === side ? selectedProjection : undefined;
  const missesRatio = ofSide?.ready === false && ofSide.rewardRiskShortfall !== undefined;
  // Levels that an entry policy chose and refused are refused for good, unless only their ratio was too low.
  const isOpen = scenario.projection?.ready || !ofSide || !selectedEntryPolicy || missesRatio;
  const order = isOpen ? betterEntry(side, request) : undefined;
  if (!order || order.entry === scenario.idea?.entry) return undefined;
  const projection = sizingProjectionForDuration(sourceFor, {
    ...projected,
    entry: order.entry,
    invalidationPrice: order.invalidationPrice,
    targetLimit: ofSide?.basis?.targetLimit,
  });
  const fit = journalTargetFit(projection, contract, policy);
  if (!projection.ready || !projection.idea || !fit || !fitsBetter(fit, scenario.fit)) return undefined;
  const idea: TradeIdea = {
    ...projection.idea,
    orderType: 'limit',
    marketImmediate: false,
    entryPolicy: order,
  };
  return { idea, projection, fit, repositioned: true, pending: false };
}

function candidateFor(side: TradeSide, request: CandidateRequest): GradeCandidate | WaitingCandidate {
  const { price = 0, tickSize, minutes, rewardRisk, asOf, contract, nasdaq, sourceFor, policy } = request;
  const { selectedIdea, selectedReport, selectedSample, selectedProjection, enforceRewardRisk } = request;
  const isSelected = selectedIdea?.side === side && selectedReport !== undefined;
  const isQuoted = price > 0 && price < Infinity;
  if (!isSelected && !isQuoted)
    return {
      side,
      status: 'Cotation en attente',
      reason: 'Une cotation récente est nécessaire pour calculer l’entrée, le SL et le TP.',
      awaitingBars: false,
    };

  const manualTarget = journalManualTarget(request.manualTargets, side);
  const projected: ProjectionRequest = {
    entry: price,
    side,
    tickSize,
    minutes,
    rewardRisk,
    asOf,
    contract,
    nasdaq,
    manualTarget,
    enforceRewardRisk,
  };
  const ofSide = selectedProjection?.side === side ? selectedProjection : undefined;
  const isKept = isSelected || (manualTarget !== undefined && ofSide?.ready === false);
  const projection = isKept ? ofSide : sizingProjectionForDuration(sourceFor, projected);
  const idea = isSelected ? selectedIdea : projection?.ready ? projection.idea : undefined;

  /** Adds how such trades ended; a report that was made without it has to be made again. */
  const counted = (scenario: Scenario): Scenario =>
    scenario.idea && isQuoted
      ? {
          ...scenario,
          ...pastTrades(scenario.idea, price, minutes, request, scenario.projection),
          report: undefined,
        }
      : scenario;
  let scenario: Scenario = {
    idea,
    projection,
    fit: manualTarget && projection && journalTargetFit(projection, contract, policy),
    report: isSelected ? selectedReport : undefined,
    sample: isSelected ? selectedSample : undefined,
    pending: isSelected && selectedSample !== undefined && request.selectedHistoryPending === true,
  };
  if (!scenario.sample) scenario = counted(scenario);
  const isKnown = evaluateTradeProbability(scenario.idea, contract, scenario.sample, undefined).enough;
  if (manualTarget && isQuoted && !isKnown) {
    const better = repositioned(side, scenario, request, projected);
    if (better) scenario = counted(better);
  }

  if (!scenario.idea) return waitingCandidate(side, scenario.projection, request);
  const { fit, projection: measured, ...trade } = scenario;
  const { setup, fastEntry, selectedEntryPolicy } = request;
  const entryPolicy = scenario.idea.entryPolicy ?? (isSelected ? selectedEntryPolicy : undefined);
  return {
    ...trade,
    side,
    idea: scenario.idea,
    rewardRisk,
    objectiveFit: fit,
    objectiveProjection: fit && measured,
    tradeType: journalTradeType(scenario.idea, { setup, fastEntry, entryPolicy }),
  };
}

/**
 * The long and the short as trades to grade, each with the outcomes of past trades like it. A side that makes no trade
 * now tells why.
 */
export function journalDirectionalGradeCandidates(
  request: CandidateRequest,
): (GradeCandidate | WaitingCandidate)[] {
  const { sides = [1, -1] } = request;
  return sides.map(side => candidateFor(side, request));
}
