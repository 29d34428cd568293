import { audioNumber } from '../formats';
import type { ConsensusTimeframe } from '../outlook/types';
import { journalConfluenceEntryBlock } from '../trade/entry/entry-guards';
import { isProposedTrade, neutralUnitLabel, type ScenarioFacts } from './scenario-card';
import type { ProposedOrder, ScenarioCard, TradeCall, TradeConsensus } from './types';

/** The journal's bias beside the scenarios. */
export interface ConsensusFacts extends ScenarioFacts {
  biasLabel?: string;
  timeframes: readonly ConsensusTimeframe[];
}

/** The order of the trade call, when nothing on its card speaks against it. */
export function proposedOrder(
  card: ScenarioCard | undefined,
  decision: TradeCall | undefined,
): ProposedOrder | undefined {
  if (!card?.available || !isProposedTrade(card, decision)) return undefined;
  const { entryBlocked, entryIssue, hasOrderSize, objective, repositioned } = card;
  if (entryBlocked || entryIssue || !hasOrderSize || objective || repositioned) return undefined;
  const { orderType, marketImmediate, entry } = decision;
  if (orderType === 'limit') return { type: 'limit', price: entry };
  return marketImmediate ? { type: 'market' } : undefined;
}

/** Why the card proposes no order, as a line under the verdict. */
export function waitingLabel(card: ScenarioCard): string {
  if (!card.available) return card.status;
  const { technicalRisk, entryIssue, objective, repositioned, historyReady, entry } = card;
  const isIndicative = objective?.anchored || (repositioned && !historyReady);
  if (isIndicative && technicalRisk?.allowed !== false) return `Entrée indicative · ${audioNumber(entry)}`;
  return entryIssue ?? 'Entrée à confirmer';
}

const directionNames = new Map([
  [1, 'LONG'],
  [-1, 'SHORT'],
  [0, 'ATTENDRE'],
]);

/** The verdict on the side of the journal's bias. */
export function consensusVerdict(facts: ConsensusFacts, cards: readonly ScenarioCard[]): TradeConsensus {
  const { live, entry, proposal, biasLabel } = facts;
  const direction = live ? facts.direction : undefined;
  const timeframes = live ? facts.timeframes : [];
  const card = cards.find(({ side }) => side === direction);
  const { confluence } = entry;
  const opposed = live ? journalConfluenceEntryBlock(confluence, direction ?? 0) : undefined;
  const neutral = neutralUnitLabel(facts);
  const isSelectedNeutral =
    neutral !== undefined &&
    timeframes.some(unit => unit.selected && unit.key === confluence!.key && unit.direction === 0);
  const waitLabel = direction !== undefined || isSelectedNeutral ? neutral : undefined;

  const order = opposed ? undefined : proposedOrder(card, proposal.decision);
  const { entry: price, stop, target } = card ?? {};
  let orderLabel: string | undefined;
  if (order)
    orderLabel = order.type === 'limit' ? `Limit Order · ${audioNumber(order.price)}` : 'Market Order';
  else if (opposed) orderLabel = waitLabel || !neutral ? opposed.label : undefined;
  else if (card) orderLabel = waitingLabel(card);

  const name = directionNames.get(direction ?? (isSelectedNeutral ? 0 : Number.NaN)) ?? 'INDISPONIBLE';
  const code = card?.entryBlockCode;
  const waitsForLevel = code === 'opposing-reversal' || code === 'daily-fibonacci-reaction';
  let context = biasLabel ?? 'Biais du Journal';
  if (direction === undefined) {
    if (isSelectedNeutral) context = 'Biais global indisponible';
    else context = live ? 'Historique du biais insuffisant' : 'Cotation à actualiser';
  }
  return {
    direction,
    label: waitsForLevel ? `${name} · ATTENDRE` : name,
    grade: card?.grade,
    highRisk: card?.highRisk ?? false,
    context,
    order,
    entryLevels: order && { entry: price!, stop: stop!, target: target! },
    orderLabel,
    waitLabel,
    timeframes,
    confluenceBlocked: opposed !== undefined,
    entryBlockCode: code,
    technicalRisk: card?.technicalRisk,
  };
}
