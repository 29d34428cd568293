/*
 * Decides whether an order may leave, in stages that each end the check when they refuse. First
 * come the account's lists and the request itself, then brackets and protections on the contract,
 * then the limits of the risk profile, and last the filters that need a quote. An exit passes
 * between the second and the third stage. The function only reads shared state, so its verdict
 * holds for the snapshot it was given.
 */
import type { AccountKey } from '../../../trading/accounts/account-key';
import { riskWeekStart } from '../../../trading/risk/limits/periods';
import { checkOrder, type OrderVerdict } from '../../../trading/risk/orders/check-order';
import { RiskOrderBlock } from '../../../trading/risk/orders/order-block';
import { orderRiskError, reducingOrder, workingQuantity } from '../../../trading/risk/orders/order-rules';
import { fromRelaySide } from '../../../trading/sides';
import { riskOrder } from '../../venue/order-rules';
import { type RithmicOrderRequest, rithmicExpiry } from '../rows';
import type { RithmicCore } from './core';
import { rithmicRiskMetrics } from './metrics';
import { overdueText } from './overdue';
import { hasLists, holding, type RithmicSnapshot } from './state';

const block = (text: string): OrderVerdict => ({ block: new RiskOrderBlock(text) });

/** Judges an order by what the account holds and by its rules; the first that refuses wins. */
export function checkRithmicOrder(
  core: RithmicCore,
  key: AccountKey,
  request: RithmicOrderRequest,
  snapshot: RithmicSnapshot | undefined,
): OrderVerdict {
  const { state, profiles } = core;
  if (core.overdue.has(key)) return block(overdueText);
  // Without both lists a position or an order could be overlooked, and everything below would
  // count it as absent.
  if (!hasLists(snapshot) || !state.ready(key))
    return block('Positions et ordres Rithmic en cours de synchronisation.');
  const { symbol, quantity, type, targetTicks, stopTicks, entryBrackets } = request;
  const contractId = rithmicExpiry(symbol);
  // The form's number can be NaN or a fraction, and isSafeInteger turns down both; the next test
  // excludes 0 and less.
  if (
    !contractId ||
    !['BUY', 'SELL'].includes(request.side) ||
    !Number.isSafeInteger(quantity) ||
    quantity < 1
  )
    return block('Vérifie le contrat, le sens et la quantité Rithmic.');
  const side = fromRelaySide(request.side);
  const here = holding(snapshot, contractId);
  const position = here.position?.quantity ?? 0;
  if (entryBrackets && !snapshot.entryBrackets)
    return block('Mets à jour le relais Rithmic pour utiliser plusieurs paliers TP/SL.');
  // A bracket needs a flat contract: a position of 1 or a single working order is enough to refuse
  // it.
  if ((targetTicks || stopTicks || entryBrackets) && (position || here.orders.length))
    return block('Le bracket Rithmic exige une position à plat et aucun ordre actif sur l’échéance.');
  if (here.orders.some(order => order.protection))
    return block('Une protection Rithmic est ouverte sur l’échéance.');
  // With no working orders, a reducing order passes here, before the profile is looked at, so a
  // profile that is still loading or a reached limit can't keep the trader in a position.
  if (!here.orders.length && reducingOrder(position, side, quantity)) return {};

  const { ready, saving, config } = profiles.profile(key);
  if (!ready || saving) return block('Gestion du risque Rithmic en cours de synchronisation.');
  // Read once, so that the week and the rules are judged at the same moment.
  const now = Date.now();
  const metrics = rithmicRiskMetrics(state, key);
  const orders = snapshot.orders.map(riskOrder);
  const positions = new Map(snapshot.positions.map(row => [row.conId, row.quantity]));
  const periods = { now, session: metrics.session!, week: riskWeekStart(now) };
  // The profile's own reason wins; the order's rules are asked only when it has none.
  const refusal =
    profiles.live(key, metrics).reason ||
    orderRiskError(config, { ...periods, positions, orders, contractId, side, quantity });
  if (refusal) return block(refusal);

  const market = core.orderMarket(contractId);
  const working = workingQuantity(orders, contractId, side);
  const order = { side, quantity, position, working, averagePrice: here.position?.entryPrice };
  const line = `${state.account(key)!.label} · ${symbol} · ${request.side} ${quantity} · ${type}`;
  const verdict = checkOrder(config, order, market, line);
  // A block without a price may come from the missing quote alone, so the text asks for one. A
  // bias review keeps its own block.
  const lacksQuote = verdict.block && !verdict.block.biasReview && market.price === undefined;
  return lacksQuote ? block('Cotation récente requise pour les filtres de risque Rithmic.') : verdict;
}
