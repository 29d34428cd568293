import type { JournalPass } from '../pass/record';
import type { JournalReaders } from '../readers';
import type { EntryAnswer } from './entry/entry-decision';
import { type ProjectionRequest, sizingProjectionForDuration } from './levels/level-projection';
import { pastTrades } from './past-trades';
import { journalManualTarget } from './targets/targets';
import type { JournalTargets, PassTrade, TradeIdea, TradeLevelProjection, TradeSide } from './types';

const isSide = (side: number | undefined): side is TradeSide => side === 1 || side === -1;

/** The entry of a side at the present price, with the target that the trader chose for it. */
function requestFor({ market }: JournalPass, side: TradeSide, targets: JournalTargets): ProjectionRequest {
  const { choices, tickSize, now, contract, nasdaq, quote } = market;
  return {
    side,
    entry: quote?.price ?? Number.NaN,
    tickSize,
    minutes: choices.tradeMinutes,
    rewardRisk: choices.rewardRisk,
    asOf: now,
    contract,
    nasdaq,
    manualTarget: journalManualTarget(targets, side),
    enforceRewardRisk: false,
  };
}

/**
 * The trade to size, with its levels: that of the trade call, else the one that an open position's short trend or the bias would make now. A target of the
 * trader that can't be placed keeps the levels that tell why.
 */
export function ideaToSize(
  pass: JournalPass,
  { counted, blocked, policy, levels }: EntryAnswer,
  targets: JournalTargets,
  exit: PassTrade['exit'],
): { idea?: TradeIdea; levels?: TradeLevelProjection } {
  const { market, bias } = pass;
  const side = exit?.shortTrend?.direction || bias.plan.direction;
  if (counted) return { idea: counted.idea, levels };
  // The entry that was found is that of the bias.
  const order = side === bias.plan.direction ? policy : undefined;
  if (!market.live || blocked || !isSide(side) || policy?.allowed === false) return { levels };
  const request = requestFor(pass, side, targets);
  if (request.manualTarget && levels?.side === side) return { levels };
  const projection = sizingProjectionForDuration(market.sources.execution, {
    ...request,
    entry: order?.entry ?? request.entry,
    invalidationPrice: order?.invalidationPrice,
  });
  const isTold = projection.ready || request.manualTarget !== undefined;
  return { idea: projection.idea, levels: levels ?? (isTold ? projection : undefined) };
}

/**
 * How trades like the one to size ended, where no trade call looked it up: its grade is then the same in the voice, the
 * sizing dialog and the cards. Only while somebody wants to know.
 */
export function pastOfIdea(
  { market }: JournalPass,
  { idea, levels, readStudy }: Pick<PassTrade, 'idea' | 'levels' | 'readStudy'>,
  { archive }: Pick<JournalReaders, 'archive'>,
): ReturnType<typeof pastTrades> {
  const { quote, wanted, choices, sources, contract, now: asOf } = market;
  if (!idea || !quote || !(wanted.has('predictions') || wanted.has('speech'))) return { pending: false };
  const history = {
    readStudy,
    contract,
    asOf,
    sourceFor: sources.execution,
    requestHistory: archive?.historicalPot,
  };
  return pastTrades(idea, quote.price, choices.tradeMinutes, history, levels);
}

/** What the trader's own targets give now, by side; nothing for a side without one. */
export function targetPreviews(
  pass: JournalPass,
  targets: JournalTargets,
  levels: TradeLevelProjection | undefined,
): PassTrade['previews'] {
  const { live, wanted, sources } = pass.market;
  const previews: PassTrade['previews'] = {};
  if (!live || !wanted.has('targets')) return previews;
  const sides = ([1, -1] as const).filter(side => journalManualTarget(targets, side));
  return Object.fromEntries(
    sides.map(side => [
      side,
      levels?.side === side
        ? levels
        : sizingProjectionForDuration(sources.execution, requestFor(pass, side, targets)),
    ]),
  );
}
