/*
 * Turns a question about the market, the plan and the account into one trade call or a French
 * refusal. Placement comes first. A placed trade then becomes an idea, which is looked up among
 * past trades, and that sample goes to the sizer together with the break-even rate. The size and
 * the reward for the risk decide how many target and stop pairs are shown, and those pairs get
 * their own odds. What was found on the way is returned even when no decision is. A separate last
 * check drops a decision whose prices or size make no trade.
 */
import { spokenDuration, voiceLevels } from '../../arguments/spoken-forms';
import { closedBiasHistory } from '../../candles/closed-history';
import { meetsRewardRisk } from '../../sizing/reward-risk';
import { minimumPotCases, presentState } from '../../statistics/comparable-windows';
import { tradeIdeaOutcomes } from '../../statistics/idea-outcomes';
import type { OutcomeSample } from '../../statistics/types';
import type { JournalPlan } from '../../types';
import { dailyTradeSelection, journalTradeStatisticsFrame } from '../durations';
import { archivedPairs, type LevelPair, levelPairs, touchedPairs } from '../levels/decision-levels';
import { archivedTrades, type RequestHistory } from '../past-trades';
import { setupLabel } from '../setup-labels';
import type {
  DecisionLevel,
  PassTrade,
  ReadTradeStudy,
  ReadyProjection,
  TradeIdea,
  TradeSize,
  VoiceDecision,
} from '../types';
import { type PlacedTrade, type Placement, type PlacementRequest, placeEntry } from './entry-placement';
import { comparableRangeCase } from './range-rejection';

/** Tells how many contracts the selected account allows for a trade. */
export type SizeTrade = (
  idea: TradeIdea,
  plan: JournalPlan,
  sample: OutcomeSample | undefined,
  breakEven: number,
) => TradeSize | undefined;

/** Everything that a trade call is decided from. */
export interface EntryQuestion extends PlacementRequest {
  readStudy: ReadTradeStudy;
  requestHistory?: RequestHistory;
  /**
   * Without it no trade is refused for its size, and the pairs are limited by their reward alone.
   */
  sizeTrade?: SizeTrade;
}

/** A trade with its size and how such trades ended. */
interface CountedTrade extends Pick<PassTrade, 'size' | 'historyPending'> {
  idea: TradeIdea;
  sample?: OutcomeSample;
}

/** The trade call, or why there is none; and what was found on the way. */
export interface EntryAnswer extends Omit<Placement, 'trade'> {
  decision?: VoiceDecision;
  /**
   * Set as soon as a trade was placed, so a refusal for size still carries the idea, its sample
   * and the size of zero.
   */
  counted?: CountedTrade;
}

/**
 * Gathers what the statistics and the sizer need. The stops are the prices of every stop level,
 * not just the first, and completeGlobexSessions is true or undefined, not false.
 */
function ideaOf({ side, order, projection, durationMs }: PlacedTrade, minutes: number): TradeIdea {
  const { entry, stop, target, levels } = projection;
  const { orderType, marketImmediate } = order;
  return {
    side,
    entry,
    stop,
    target,
    durationMs,
    orderType,
    marketImmediate,
    entryPolicy: order,
    stops: levels.filter(({ kind }) => kind === 'stop').map(({ price }) => price),
    completeGlobexSessions: minutes > dailyTradeSelection || undefined,
  };
}

/** Looks up how such trades ended: in the archive, else in the loaded bars. The pairs to show get their own figures. */
function readPast(question: EntryQuestion, { side, rejection, projection }: PlacedTrade, idea: TradeIdea) {
  const { price, tickSize, asOf, minutes, contract, requestHistory } = question;
  const { entry, durationMs, completeGlobexSessions, orderType } = idea;
  // The statistics may use another unit than the trade itself. The duration is counted in whole
  // bars of that unit, rounded up: 50 minutes with a frame of 15 give 4 bars.
  const { key, minutes: frame } = journalTradeStatisticsFrame(minutes);
  const source = question.sourceFor(key);
  const bars = source ? closedBiasHistory(source) : [];
  // The rejections of a range are those of the trade's own unit.
  const study =
    rejection && key !== projection.frame
      ? undefined
      : question.readStudy(key, bars, Math.ceil(durationMs / (frame * 60_000)));
  // Narrows the study to cases like this rejection; a trade that follows the plan's direction sets
  // no such filter.
  const accepts = study && rejection ? comparableRangeCase(study, tickSize, side) : undefined;

  // A market order is measured from its entry, any other order from the current price, since its
  // entry may lie away from the market.
  const quote = orderType === 'market' ? entry : price;
  const archive = { requestHistory, contract, asOf, price: quote, bars, frame };
  const { sample: archived, pending } = archivedTrades(idea, archive);
  // The loaded bars speak for this trade if it is a range rejection, or if their present state
  // points to the trade's side. Otherwise the sample stays undefined rather than mixing in the
  // opposite direction.
  const isComparable = study && (rejection || presentState(study).direction === side);
  const loaded = !archived && isComparable ? tradeIdeaOutcomes(study, quote, idea, { accepts }) : undefined;

  function withOdds(pairs: readonly LevelPair[]): { pairs: readonly LevelPair[]; cases?: number } {
    // The pair with the idea's own target reuses the sample already found; the others are looked
    // up one by one.
    const sampleOf = (pair: TradeIdea) =>
      pair.target === idea.target ? archived : archivedTrades(pair, archive).sample;
    // The archive goes first here too, so that the pairs and the main sample come from the same
    // source. With neither archive nor study the pairs come back without odds or number of cases.
    if (archived) return { pairs: archivedPairs(pairs, idea, sampleOf), cases: archived.entered };
    if (!study) return { pairs };
    const deadline = { ms: durationMs, completeGlobexSessions };
    return touchedPairs(pairs, { study, entry, deadline, bias: rejection ? undefined : side, accepts });
  }
  // The archived sample is also returned on its own: the decision shows it as history, while the
  // sample may fall back on the loaded bars.
  return { archived, sample: archived ?? loaded, pending, isStudied: study?.pending === true, withOdds };
}

/** How many pairs pay enough for their risk; the first one always stays. */
function payingPairs(pairs: readonly LevelPair[], { entry }: ReadyProjection, rewardRisk: number): number {
  const isShort = ({ stop, target }: LevelPair) =>
    !meetsRewardRisk({ entry, stop: stop.price, target: target.price }, rewardRisk);
  // Cuts at the first pair that pays too little, even if a later one would pay enough. If the
  // second of three falls short, the count is 1.
  const short = pairs.findIndex((pair, index) => index > 0 && isShort(pair));
  return short < 0 ? pairs.length : short;
}

function decide(question: EntryQuestion, trade: PlacedTrade): Omit<EntryAnswer, keyof Placement> & Placement {
  const { plan, minutes, rewardRisk, sizeTrade } = question;
  const { side, rejection, order, projection, durationMs } = trade;
  const { entry, stop, target, atr, frame } = projection;
  const idea = ideaOf(trade, minutes);
  const { archived, sample, pending, isStudied, withOdds } = readPast(question, trade, idea);
  const risk = Math.abs(entry - stop);
  const reward = Math.abs(target - entry);
  // In a range the side comes from the rejection and may differ from the plan's direction, so the
  // sizer gets a plan that states the side really traded.
  const sized = rejection ? { ...plan, direction: side } : plan;
  // The last argument is the share of wins that breaks even: a risk of 10 for a reward of 20 gives
  // 10 / 30, one win in three.
  const size = sizeTrade?.(idea, sized, sample, risk / (risk + reward));
  const counted: CountedTrade = { idea, sample, size, historyPending: pending || isStudied };
  // Just a size of exactly zero refuses the trade. An undefined size means that none was worked
  // out, and the call goes on.
  if (size?.suggested === 0)
    return {
      counted,
      message:
        'Le budget risque du compte sélectionné ne couvre pas un contrat au stop prévu. Rester à l’écart permet de respecter la limite de perte de ce compte.',
    };

  const pairs = levelPairs(projection);
  // Each pair shown stands for at least one contract. A sizer that suggests no number leaves room
  // for one pair.
  const allowed = sizeTrade ? (size?.suggested ?? 1) : pairs.length;
  const count = Math.min(payingPairs(pairs, projection, rewardRisk), allowed);
  const shown = withOdds(pairs.slice(0, count));
  const levels: DecisionLevel[] = [
    ...shown.pairs.map(pair => pair.target),
    ...shown.pairs.map(pair => pair.stop),
  ];
  // Below the least number of cases the win rate stays undefined, while the sample itself is still
  // passed on.
  const isKnown = sample !== undefined && sample.entered >= minimumPotCases;
  const { orderType, marketImmediate, conditional } = order;
  // The rewardRisk given here is the ratio that these prices reach, not the minimum asked for. The
  // suggested size is lowered to the number of pairs shown: 5 contracts with 3 paying pairs become
  // 3.
  const decision: VoiceDecision = {
    side: side > 0 ? 'buy' : 'sell',
    entry,
    stop,
    target,
    durationMs,
    orderType,
    marketImmediate,
    conditional,
    entryPolicy: order,
    levelAnalysis: projection,
    levels: voiceLevels(levels, entry, side),
    window: spokenDuration(durationMs),
    atr,
    atrFrame: frame,
    cases: shown.cases,
    winRate: isKnown ? sample.count.target / sample.entered : undefined,
    sample,
    history: archived,
    historyPending: pending,
    rewardRisk: reward / risk,
    sizing: size && { ...size, suggested: size.suggested && Math.min(size.suggested, count) },
    rangeTrade: rejection !== undefined,
    setupLabel: rejection && setupLabel('horizontal', side),
  };
  return { counted, decision };
}

/**
 * The journal's trade call: one entry with its levels, its size and how such trades ended, or the French reason for
 * none.
 */
export function entryDecision(question: EntryQuestion): EntryAnswer {
  const { trade, ...placement } = placeEntry(question);
  // The spread order matters: a refusal for size sets its message over the facts of the placement.
  return trade ? { ...placement, ...decide(question, trade) } : placement;
}

/** The decision, when its prices and its size make a trade. */
export function usableVoiceDecision<Decision extends VoiceDecision>(
  decision: Decision | undefined,
): Decision | undefined {
  if (!decision) return undefined;
  const { entry, stop, target, sizing } = decision;
  const side = decision.side === 'buy' ? 1 : -1;
  // NaN fails both comparisons, so a missing or broken price drops the decision as zero or
  // infinity does.
  const arePrices = [entry, stop, target].every(price => price > 0 && price < Infinity);
  // Multiplying by the side lets one test serve both directions. A sale at 100 with its stop at
  // 105 and its target at 90 gives 10 and 5, both positive; a stop equal to the entry gives 0 and
  // fails.
  const isOrdered = (target - entry) * side > 0 && (entry - stop) * side > 0;
  return arePrices && isOrdered && sizing?.suggested !== 0 ? decision : undefined;
}
