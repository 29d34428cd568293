import { commentaryBiasDecision, commentaryRiskRules } from '../../../journal/outlook/bias-filter';
import type { BiasDecision } from '../../../journal/outlook/types';
import { conditionalEntryBlock } from '../../../tables-alerts/conditions/entry-filter';
import type { Side } from '../../sides';
import { technicalOrderBlock } from '../technical/rules';
import type { BiasApproval, BiasReview, CheckedOrder, OrderMarket, RiskConfig } from '../types';
import { biasCancellation, biasChanged, ReviewNeeded, RiskOrderBlock } from './order-block';
import { blocksLosingPositionAdds, losingPositionAddBlock, reducingOrder } from './order-rules';

/** Why the entry conditions or the technical rules refuse a side, whatever the account holds. */
export function technicalSignal(config: RiskConfig, side: Side, market: OrderMarket): string | undefined {
  const { price, source } = market;
  return (
    conditionalEntryBlock(config, side, Number.isFinite(price) ? source : undefined) ??
    technicalOrderBlock(config.technical, side, price, source)
  );
}

/** Why the rule on losing positions, the entry conditions or the technical rules refuse an order. */
function technicalBlock(config: RiskConfig, order: CheckedOrder, market: OrderMarket): string | undefined {
  const { side, quantity, position, averagePrice, working = 0, amendment } = order;
  const losing = blocksLosingPositionAdds(config)
    ? losingPositionAddBlock(position, side, averagePrice, market.price)
    : undefined;
  if (losing) return losing;
  if (reducingOrder(position, side, quantity + (amendment ? 0 : working))) return undefined;
  return technicalSignal(config, side, market);
}

/** What the account's bias filter says of an order. One that only reduces a position isn't asked about. */
export function biasDecision(
  config: RiskConfig,
  { side, quantity, position, working = 0 }: CheckedOrder,
  market: OrderMarket,
): BiasDecision | undefined {
  if (!commentaryRiskRules(config).length || reducingOrder(position, side, quantity + working))
    return undefined;
  if (!market.stock) return commentaryBiasDecision(config, side, market.bias());
  const message = 'Le filtre de biais actif sur ce compte exige une analyse de contrats à terme.';
  return { mode: 'block', code: 'unavailable', unavailable: true, message, horizons: [], signature: '' };
}

/** A refusal, a warning that the trader must confirm, or neither. */
export interface OrderVerdict {
  block?: RiskOrderBlock;
  warning?: BiasDecision & { order: string };
}

/** Judges an order by all the account's rules on the market. `line` describes it in a review. */
export function checkOrder(
  config: RiskConfig,
  order: CheckedOrder,
  market: OrderMarket,
  line: string,
): OrderVerdict {
  const refusal = technicalBlock(config, order, market);
  if (refusal) return { block: new RiskOrderBlock(refusal) };
  const decision = biasDecision(config, order, market);
  if (!decision) return {};
  const review = { ...decision, order: line };
  return decision.mode === 'warn'
    ? { warning: review }
    : { block: new RiskOrderBlock(review.message, review) };
}

/** Fails unless an order may leave without a question: the last test, made inside the account's lock. */
export function requireApproved({ block, warning }: OrderVerdict, approval: BiasApproval): void {
  if (block) throw block;
  if (warning && warning.signature !== approval.signature) throw new Error(biasChanged);
}

/**
 * Fails unless an entry may leave. A warning that the trader has yet to read ends this attempt: the lane asks him with
 * nothing held, and runs the operation once more.
 */
export function confirmBias(verdict: OrderVerdict, approval: BiasApproval): void {
  const { block, warning } = verdict;
  if (!block && warning && approval.signature === undefined && !approval.transmitted)
    throw new ReviewNeeded(warning);
  requireApproved(verdict, approval);
}

/**
 * Fails unless an order may go on, after asking the trader about a warning that he hasn't accepted yet. Call it
 * outside every lock and busy flag: no exit may wait for his answer.
 */
export async function approveOrder(
  verdict: OrderVerdict,
  approval: BiasApproval,
  review: (request: BiasReview) => Promise<boolean>,
): Promise<void> {
  const { block, warning } = verdict;
  if (!block && warning && approval.signature === undefined) {
    const ask = () => review(warning);
    if (!(await (approval.aside?.(ask) ?? ask()))) throw new Error(biasCancellation);
    approval.signature = warning.signature;
  }
  requireApproved(verdict, approval);
}
