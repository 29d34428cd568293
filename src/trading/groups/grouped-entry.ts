import { clockAhead } from '../../feeds/market-clock';
import type { LiveMarketState } from '../../feeds/types';
import { messageOf } from '../../shell/net/failures';
import { type AccountKey, type Broker, brokerOf } from '../accounts/account-key';
import { type ActionResult, refused, unknown, unsent } from '../action-result';
import { bestPrice } from '../desk/best-price';
import { maxAge } from '../freshness';
import { validLinkedOrderId } from './grouped-links';
import { brokersOf, groupedReadiness, reconnected, suspendedText } from './linked-group';
import { scaledGroupQuantity } from './ratios';
import { reportAccounts } from './report';
import type {
  GroupBroker,
  GroupContext,
  GroupLeg,
  GroupLine,
  GroupOrder,
  GroupResult,
  LinkedGroup,
} from './types';

const entryTypes = ['market', 'limit', 'stop-market', 'stop-limit', 'trailing'];
const preparationOrder: Broker[] = ['ibkr', 'zirivez', 'rithmic'];
const selectionChanged = 'La sélection des comptes a changé.';
const checkGroup = 'Vérifie les comptes du groupe.';
/** How long an account's checks hold while the trader answers questions about the others. */
const checksHold = 10_000;
const mostRechecks = 3;

/** A join becomes a limit at one price for all accounts. */
function atBestPrice(order: GroupOrder, market: LiveMarketState | undefined): GroupOrder | undefined {
  if (order.type !== 'join-bid' && order.type !== 'join-ask') return order;
  const limit = bestPrice(market, order.type === 'join-bid' ? 'bid' : 'ask', Date.now());
  if (limit === undefined) return undefined;
  return { ...order, type: 'limit', limit, stop: undefined, trail: undefined };
}

function orderError(order: GroupOrder, market: LiveMarketState): string | undefined {
  const { side, type, quantity } = order;
  const price = order.stop ?? order.limit ?? order.trail;
  const isValid =
    Number.isSafeInteger(quantity) &&
    quantity > 0 &&
    (side === 'buy' || side === 'sell') &&
    (type === 'market' || price! > 0);
  if (!isValid) return 'Vérifie le sens, la quantité et le prix de l’ordre.';
  // Some brokers want the distance from the last price to the trigger.
  if (type === 'trailing' && Date.now() - clockAhead(market) - (market.last?.time ?? 0) > maxAge.price)
    return 'Attends une cotation récente pour envoyer un stop suiveur groupé.';
}

const linesOf = ({ broker }: GroupBroker, lines: GroupLine[]) =>
  lines.filter(({ key }) => brokerOf(key) === broker);

/** Checks one broker after the other and stops at the first refusal. Nothing leaves. */
async function prepareLegs(
  brokers: GroupBroker[],
  lines: GroupLine[],
  order: GroupOrder,
  active: () => boolean,
): Promise<GroupLeg[] | ActionResult> {
  const legs: GroupLeg[] = [];
  for (const broker of preparationOrder.flatMap(name => brokers.filter(({ broker }) => broker === name))) {
    if (!active()) return unsent(selectionChanged);
    const prepared = await broker.prepareGroup(linesOf(broker, lines), order, active);
    if (!Array.isArray(prepared)) return prepared;
    legs.push(...prepared);
  }
  for (let round = 0; legs.some(({ checkedAt }) => Date.now() - checkedAt > checksHold); round++) {
    if (!active()) return unsent(selectionChanged);
    if (round === mostRechecks)
      return refused('Les comptes répondent trop lentement. Aucun ordre n’a été envoyé.');
    const refusal = (await Promise.all(legs.map(leg => leg.recheck()))).find(Boolean);
    if (refusal) return refusal;
  }
  return active() ? legs : unsent(selectionChanged);
}

async function sendLegs(legs: GroupLeg[]) {
  const settled = await Promise.allSettled(legs.map(async leg => leg.send()));
  const orders = new Map<AccountKey, number | string>();
  const answers = legs.map(({ key, label, quantity }, index) => {
    const answer = settled[index];
    const result = answer.status === 'fulfilled' ? answer.value : unknown('résultat incertain');
    if (result.outcome === 'accepted' && validLinkedOrderId(key, result.orderId))
      orders.set(key, result.orderId);
    return { label: `${label} · ${quantity} ct`, result };
  });
  return { orders, result: reportAccounts(answers) };
}

/** Says yes for as long as the entry would go where the trader saw it go. */
function sameSelection(context: GroupContext, group: LinkedGroup): () => boolean {
  const market = context.market();
  const chartAccount = context.chartAccount();
  return () =>
    !context.isReplay() &&
    context.market() === market &&
    context.state.armed() === group &&
    context.chartAccount() === chartAccount &&
    !brokersOf(group.keys, context.brokers).some(broker => reconnected(group, broker)) &&
    !groupedReadiness(group.keys, context.accounts(), market?.contract, context.brokers);
}

/** Places one entry on every account of the group: all are checked first, then all leave at once. */
export async function placeGroupedOrder(
  context: GroupContext,
  wish: GroupOrder,
  wanted: () => boolean,
): Promise<GroupResult> {
  const group = context.state.armed();
  if (!group) return refused(context.state.current() ? suspendedText : checkGroup);
  const market = context.market();
  const order = atBestPrice(wish, market);
  if (!order) return refused('Attends un meilleur prix acheteur ou vendeur récent pour l’ordre groupé.');
  if (!entryTypes.includes(order.type) || order.requireOco || context.visualBracket())
    return refused('Le groupe accepte les entrées sans bracket graphique.');

  const accounts = context.accounts().filter(({ key }) => group.keys.includes(key));
  const brokers = brokersOf(group.keys, context.brokers);
  const unready = groupedReadiness(group.keys, accounts, market?.contract, brokers);
  if (unready || !market?.contract) return refused(unready);
  if (brokers.some(broker => reconnected(group, broker)))
    return refused(`${checkGroup} La session a été renouvelée : réactive le groupe dans Multi-comptes.`);
  const isSame = sameSelection(context, group);
  if (accounts.length < 2 || !wanted() || !isSame()) return refused(checkGroup);
  const invalid = orderError(order, market);
  if (invalid) return refused(invalid);

  const lines: GroupLine[] = [];
  for (const account of accounts) {
    const quantity = scaledGroupQuantity(order.quantity, group.ratios.get(account.key));
    if (!quantity)
      return refused(
        `${account.label} · Le ratio donne une quantité hors limites. Ajuste le ratio ou la quantité du leader.`,
      );
    lines.push({ ...account, quantity });
  }
  const objection = brokers.map(broker => broker.objection?.(linesOf(broker, lines), order)).find(Boolean);
  if (objection) return refused(objection);

  const { id, name } = market.contract;
  return context.operations.entry(async stands => {
    context.progress('Vérification des comptes et de leurs règles de risque…');
    const active = () => stands() && wanted() && isSame();
    const legs = await prepareLegs(brokers, lines, order, active).catch(error => refused(messageOf(error)));
    if (!Array.isArray(legs)) return legs;
    const { orders, result } = await sendLegs(legs);
    context.links.remember({ contract: id, symbol: name, mode: group.connections.ibkr, orders });
    return result;
  });
}
