/*
 * Takes a request from quote to placed trade: side, order, then stop and targets, stopping at the
 * first refusal. The side comes from the plan, or from a confirmed rejection when the market
 * trades in a range. The order policy may set an entry away from the quote, and the levels are
 * projected from that entry. Every refusal keeps the facts found up to that point, so the caller
 * can still show the confirmation, the policy or the levels.
 */
import type { Contract } from '../../../feeds/types';
import { roundToTick } from '../../../market-time/levels/price-grid';
import { closedBiasHistory } from '../../candles/closed-history';
import type { JournalForecast, JournalPlan, JournalSource } from '../../types';
import { dailyTradeSelection, journalTradeDurationMs, journalTradeFrame } from '../durations';
import { entryLevelProjection, globexClosed, type ProjectionRequest } from '../levels/level-projection';
import { entryOrderPolicy } from '../order-policy';
import { journalManualTarget, journalTargetConflict } from '../targets/targets';
import type {
  EntryConfirmation,
  EntryLevel,
  EntryOrder,
  EntryReadings,
  FastAverageEntryReading,
  JournalTargets,
  PassTrade,
  ReadyProjection,
  TradeSide,
} from '../types';
import {
  type EntryCheck,
  journalBreakoutConfirmation,
  usesRangeRejection,
  voiceEntryBlockReason,
} from './entry-blocks';
import { journalEntryGuard } from './entry-guards';
import { type RangeRejection, rangeProjection, rangeRejection } from './range-rejection';

/** The market, the plan and everything that an entry may rest on. */
export interface PlacementRequest extends EntryCheck {
  plan: JournalPlan;
  readings: EntryReadings;
  asOf: number;
  /** The duration that the trader chose. */
  minutes: number;
  /**
   * The projection gets it without enforcing it; the trade call later uses it to cut the pairs
   * that pay too little.
   */
  rewardRisk: number;
  targets: JournalTargets;
  contract?: Contract;
  /** A Nasdaq-100 future. */
  nasdaq?: boolean;
  forecast?: JournalForecast;
  fastEntry?: FastAverageEntryReading;
  confirmation?: EntryConfirmation;
  supports: readonly EntryLevel[];
  resistances: readonly EntryLevel[];
  sourceFor(key: string): JournalSource | undefined;
}

/** A trade whose entry, stop and targets stand. */
export interface PlacedTrade {
  side: TradeSide;
  /** It trades the rejection of a range's bound. */
  rejection?: RangeRejection;
  /**
   * Holds the entry price from which the projection was made, which may differ from the quote.
   */
  order: EntryOrder;
  projection: ReadyProjection;
  durationMs: number;
}

/** A placed trade, or the French reason for none; and what was found on the way. */
export interface Placement
  extends Pick<PassTrade, 'message' | 'blocked' | 'rangeReason' | 'confirmation' | 'policy' | 'levels'> {
  trade?: PlacedTrade;
}

const isSide = (side: number | undefined): side is TradeSide => side === 1 || side === -1;

/** The readings of the guards, with the plan's own range where no other was read. */
function guardReadings({ plan, reference, readings }: PlacementRequest): EntryReadings {
  // The plan's range goes before the reference's. Neither is used while an opening gap is in
  // progress or when the readings bring their own.
  const range = plan.range ?? reference.range;
  if (readings.range || plan.openingGap?.inProgress || !range) return readings;
  // With no confirmations there is no exception, so the whole middle third of this range is closed
  // to entries.
  return { ...readings, range: { low: range.low, high: range.high, confirmations: [] } };
}

/**
 * Looks for the side, the price and the levels of an entry. The guards are asked for the plan's side, for the trade's
 * side and once more at the price at which the order would stand.
 */
export function placeEntry(request: PlacementRequest): Placement {
  const { plan, reference, price, tickSize, asOf, minutes, rewardRisk, contract, nasdaq } = request;
  const readings = guardReadings(request);
  // Shared by the two helpers below: forbid stores the reason of an exception here, and refuse
  // adds the latest one to its answer.
  let rangeReason: string | undefined;
  const refuse = (message: string, facts?: Placement): Placement => ({ ...facts, rangeReason, message });
  // Returns a refusal to hand back, or undefined to go on. Side 0 is reported as no side at all.
  function forbid(side: number, at: number, facts?: Placement): Placement | undefined {
    const guard = journalEntryGuard(readings, side, at, asOf);
    if (!guard.allowed)
      return refuse(guard.reason, { ...facts, blocked: { ...guard, side: isSide(side) ? side : undefined } });
    // A later check without a reason keeps the one found before.
    rangeReason = guard.reason ?? rangeReason;
    return undefined;
  }

  const quote = roundToTick(price, tickSize);
  // A plan without direction is asked as 0. The guards tied to a side then stay silent, but an
  // unclear bias or the middle of a range still refuses.
  const forbidden = forbid(plan.direction ?? 0, price);
  if (forbidden) return forbidden;
  const reason = voiceEntryBlockReason(plan, { ...request, price: quote });
  if (reason) return refuse(reason);

  const source = request.sourceFor(journalTradeFrame(minutes).key);
  // Closed bars alone are used here; without a source the list is empty and the steps below have
  // to do with that.
  const bars = source ? closedBiasHistory(source) : [];
  const isRange = usesRangeRejection(plan, reference);
  const rejection = isRange ? rangeRejection(bars, tickSize, quote) : undefined;
  // In a range the plan's direction is ignored, so no rejection means no side and the trade ends
  // below.
  const side = isRange ? rejection?.side : plan.direction;
  if (!isSide(side))
    return refuse(
      'En range, j’attends un rejet confirmé près d’une borne testée. Rester à l’écart du milieu du range évite une entrée sans point d’invalidation clair.',
    );
  // Asked again because a rejection may trade against the plan's direction, or supply a side where
  // the plan had none.
  const forbiddenSide = forbid(side, price);
  if (forbiddenSide) return forbiddenSide;

  const durationMs = journalTradeDurationMs(minutes, asOf);
  // For the daily choice, no time left means that the session is closed.
  if (minutes === dailyTradeSelection && !durationMs) return refuse(globexClosed);
  // A confirmation that came with the request goes before one worked out from the plan.
  const confirmation = request.confirmation ?? journalBreakoutConfirmation(plan, side, asOf, durationMs);
  const policy = entryOrderPolicy({
    ...request,
    side,
    horizonMs: durationMs,
    confirmation,
    wicks: bars.slice(-3),
    allowExtendedPullback: true,
  });
  const ordered: Placement = { confirmation, policy };
  if (!policy.allowed) return refuse(policy.reason, ordered);
  // The entry can fall where the quote did not: in a range from 120 to 180 a quote of 160 passes,
  // but a limit at 150 is in the middle third.
  const forbiddenEntry = forbid(side, policy.entry, ordered);
  if (forbiddenEntry) return forbiddenEntry;

  const manualTarget = journalManualTarget(request.targets, side);
  const projected: ProjectionRequest = {
    entry: policy.entry,
    side,
    tickSize,
    minutes,
    rewardRisk,
    asOf,
    contract,
    nasdaq,
    manualTarget,
    invalidationPrice: policy.invalidationPrice,
    enforceRewardRisk: false,
  };
  // A rejection gets its levels from the range that it traded; other entries use the general
  // projection. Both answer in the same form, so what follows needn't tell them apart.
  const levels = rejection
    ? rangeProjection(rejection, bars, projected)
    : entryLevelProjection(bars, projected);
  const found: Placement = { ...ordered, levels };
  if (!levels.ready) {
    // With a target set by the trader the message names the conflict with it. An empty text falls
    // back on the general sentence.
    const text = manualTarget ? journalTargetConflict(levels) : levels.reason;
    return refuse(text || 'Placement SL/TP indisponible pour cette entrée.', found);
  }
  // The reason of a range exception is added here, since the facts gathered so far don't hold it.
  return { ...found, rangeReason, trade: { side, rejection, order: policy, projection: levels, durationMs } };
}
