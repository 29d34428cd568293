import { clockAhead } from '../../feeds/market-clock';
import type { Contract, LiveMarketState } from '../../feeds/types';
import { messageOf } from '../../shell/net/failures';
import { type AccountKey, type Broker, brokerOf } from '../accounts/account-key';
import { type ActionResult, refused, unknown, unsent } from '../action-result';
import { type CheckTime, startCheckTime, tooSlow } from '../check-time';
import { bestPrice } from '../desk/best-price';
import { positionText } from '../desk/order-bar-state';
import { maxAge } from '../freshness';
import { validLinkedOrderId } from './grouped-links';
import { leftOut, manageAccounts } from './grouped-management';
import { brokersOf, chartRow, groupedReadiness, reconnected, suspendedText } from './linked-group';
import { scaledGroupQuantity } from './ratios';
import { gatherAnswers, noAnswer, reportAccounts } from './report';
import type {
  GroupAnswer,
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
const names: Record<Broker, string> = { zirivez: 'VevozudU', ibkr: 'IBKR', rithmic: 'Rithmic' };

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

/** Checks one broker after the other and stops at the first refusal, or once it takes too long. Nothing leaves. */
async function prepareLegs(
  brokers: GroupBroker[],
  lines: GroupLine[],
  order: GroupOrder,
  active: () => boolean,
  time: CheckTime,
): Promise<GroupLeg[] | ActionResult> {
  let asked = '';
  async function check(): Promise<GroupLeg[] | ActionResult> {
    const legs: GroupLeg[] = [];
    for (const broker of preparationOrder.flatMap(name => brokers.filter(({ broker }) => broker === name))) {
      if (!active()) return unsent(selectionChanged);
      asked = names[broker.broker];
      const prepared = await broker.prepareGroup(linesOf(broker, lines), order, active, time);
      if (!Array.isArray(prepared)) return prepared;
      legs.push(...prepared);
    }
    while (legs.some(({ checkedAt }) => Date.now() - checkedAt > checksHold)) {
      if (!active()) return unsent(selectionChanged);
      asked = 'Un compte';
      const refusal = (await Promise.all(legs.map(leg => leg.recheck()))).find(Boolean);
      if (refusal) return refusal;
    }
    return active() ? legs : unsent(selectionChanged);
  }
  const ended = new AbortController();
  const checking = check().catch(error => refused(messageOf(error)));
  try {
    const checked = await Promise.race([checking, time.over(ended.signal)]);
    return checked && time.end() ? checked : refused(tooSlow(asked), { technical: true });
  } finally {
    ended.abort();
  }
}

/** Something may stand at a broker. */
const mayStand = ({ outcome }: ActionResult) => outcome === 'accepted' || outcome === 'unknown';

/** An account's part of an entry, beside exits of the same click: the trader must see where that has opened something. */
function besideExits(context: GroupContext, key: AccountKey, result: ActionResult): ActionResult {
  if (mayStand(result)) return { ...result, text: `ENTRÉE · ${result.text}` };
  return withHolding(context, key, { ...result, text: `Pas d’entrée · ${result.text}` });
}

/** Sends all at once. What is accepted after the trader has cancelled one of the orders is cancelled, too. */
async function sendLegs(
  context: GroupContext,
  { keys, connections }: LinkedGroup,
  legs: GroupLeg[],
  { id, name }: Contract,
) {
  const about = { contract: id, symbol: name, mode: connections.ibkr };
  const entry = context.links.begin(about);
  const cancellations: GroupAnswer[] = [];
  async function leave({ key, send }: GroupLeg): Promise<ActionResult> {
    const result = await send().catch(() => unknown('résultat incertain'));
    const { outcome, orderId } = result;
    if (outcome !== 'accepted' || !validLinkedOrderId(key, orderId)) return result;
    const orders = entry.join(key, orderId);
    const accounts = legs.filter(leg => orders.has(leg.key)).map(leg => ({ ...leg, available: true }));
    const link = { ...about, orders };
    const task = { action: 'cancel-all', accounts, contract: { id, name }, link } as const;
    cancellations.push(...(await manageAccounts(context, task, () => true)));
    return result;
  }
  const hasExits = legs.length < keys.length;
  const sendings = legs.map(leg => {
    const tell = (result: ActionResult) => (hasExits ? besideExits(context, leg.key, result) : result);
    const label = `${leg.label} · ${leg.quantity} ct`;
    return { label, meanwhile: tell(noAnswer), answer: leave(leg).then(tell) };
  });
  const answers = await gatherAnswers(sendings, context.progress);
  entry.end();
  return reportAccounts([...answers, ...cancellations]);
}

/** Says yes for as long as the entry would go where the trader saw it go. */
function sameSelection(context: GroupContext, group: LinkedGroup): (keys: readonly AccountKey[]) => boolean {
  const market = context.market();
  const chartAccount = context.chartAccount();
  return keys =>
    !context.isReplay() &&
    context.market() === market &&
    context.state.armed() === group &&
    context.chartAccount() === chartAccount &&
    !brokersOf(keys, context.brokers).some(broker => reconnected(group, broker)) &&
    !groupedReadiness(keys, context.accounts(), market?.contract, context.brokers);
}

/** Enters on the accounts of the group that the order doesn't take out: all are checked first, then all leave at once. */
async function enter(
  context: GroupContext,
  group: LinkedGroup,
  keys: readonly AccountKey[],
  wish: GroupOrder,
  active: () => boolean,
  time: CheckTime,
): Promise<GroupResult> {
  if (context.state.armed() !== group) return refused(suspendedText);
  const market = context.market();
  const order = atBestPrice(wish, market);
  if (!order) return refused('Attends un meilleur prix acheteur ou vendeur récent pour l’ordre groupé.');
  if (order.objection) return refused(order.objection);
  if (!entryTypes.includes(order.type) || order.requireOco || context.visualBracket())
    return refused('Le groupe accepte les entrées sans bracket graphique.');

  const accounts = context.accounts().filter(({ key }) => keys.includes(key));
  const brokers = brokersOf(keys, context.brokers);
  const unready = groupedReadiness(keys, accounts, market?.contract, brokers);
  if (unready || !market?.contract) return refused(unready);
  if (brokers.some(broker => reconnected(group, broker)))
    return refused(`${checkGroup} La session a été renouvelée : réactive le groupe dans Multi-comptes.`);
  // The page itself may have been held up.
  if (time.isOver()) return refused(tooSlow('Un compte'), { technical: true });
  if (!active()) return refused(checkGroup);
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

  const legs = await prepareLegs(brokers, lines, order, active, time);
  if (!Array.isArray(legs)) return legs;
  return sendLegs(context, group, legs, market.contract);
}

/** What the account holds now, for an order that hasn't taken it out. */
export function withHolding(context: GroupContext, key: AccountKey, result: ActionResult): ActionResult {
  if (result.outcome === 'accepted') return result;
  const account = context.accounts().find(account => account.key === key);
  const row = account && chartRow(context, account);
  const holding = row && !row.isUnread ? positionText(row.position?.quantity ?? 0) : 'Position non lue';
  return { ...result, text: `${result.text} · ${holding}` };
}

/**
 * Sends a Market order on each account whose position it only makes smaller. Such a share is an exit: it leaves by
 * itself, whatever becomes of the others, also while the group is suspended.
 */
function sendMarketExits(context: GroupContext, group: LinkedGroup, order: GroupOrder, click: object) {
  const sendings: { label: string; answer: Promise<ActionResult> }[] = [];

  /** Gives the key back where the order is no exit. */
  async function leave(key: AccountKey): Promise<AccountKey[]> {
    const account = context.accounts().find(account => account.key === key);
    if (!account) return [key];
    const quantity = scaledGroupQuantity(order.quantity, group.ratios.get(key));
    const broker = context.brokers.find(({ broker }) => broker === brokerOf(key));
    // The same account would stand for other money.
    if (broker?.endsWithConnection && reconnected(group, broker)) return [key];
    const send = quantity && (await broker?.exit({ ...account, quantity }, order).catch(() => undefined));
    if (!send) return [key];
    const sending = context.operations.reduction(send, { click, account: key });
    sendings.push({
      label: `${account.label} · ${quantity} ct`,
      answer: sending.then(result => withHolding(context, key, result)),
    });
    return [];
  }

  return {
    /** The accounts on which it is no exit. By then all exits have begun. */
    others: Promise.all(group.keys.map(leave)).then(keys => keys.flat()),
    /** The exits that have begun. */
    sendings,
  };
}

/** What a refused entry is for each of its accounts: with one of them, all stay where they are. */
function refusedOn(context: GroupContext, keys: readonly AccountKey[], refusal: ActionResult): GroupAnswer[] {
  return keys.map(key => {
    const label = context.accounts().find(account => account.key === key)?.label ?? key;
    const reason = refusal.text.startsWith(`${label} · `)
      ? refusal.text.slice(label.length + 3)
      : refusal.text;
    return { label, result: besideExits(context, key, { ...refusal, text: reason }) };
  });
}

/** Puts first what a Market order has left open: the shown position, when the chart's account isn't of the group. */
function withShownPosition(
  context: GroupContext,
  { keys }: LinkedGroup,
  { side, type }: GroupOrder,
  result: GroupResult,
): GroupResult {
  const { answers } = result;
  if (!answers || type !== 'market' || !mayStand(result)) return result;
  const left = leftOut(context, keys, side);
  return left.length ? reportAccounts([...left, ...answers]) : result;
}

/**
 * Places one order on every account of the group. An account whose position it only makes smaller sends its share at
 * once; for the others it is an entry.
 */
export async function placeGroupedOrder(
  context: GroupContext,
  wish: GroupOrder,
  wanted: () => boolean,
): Promise<GroupResult> {
  const group = context.state.current();
  if (!group || context.isReplay() || !wanted()) return refused(checkGroup);
  const click = { market: wish.type === 'market' ? wish : undefined };
  const time = startCheckTime();
  const isSame = sameSelection(context, group);
  const mayExit = wish.type === 'market' && !context.market()?.contract?.microRoot;
  const exits = mayExit ? sendMarketExits(context, group, wish, click) : undefined;
  let entry: GroupResult | undefined;
  const entering = context.operations.entry(async stands => {
    // Already the look for exits may take seconds where an account is silent.
    context.progress('Vérification des comptes et de leurs règles de risque…');
    const keys = exits ? await exits.others : group.keys;
    const active = () => stands() && wanted() && isSame(keys) && !time.isOver();
    if (keys.length) entry = await enter(context, group, keys, wish, active, time);
    return entry ?? unsent(selectionChanged);
  }, click);
  const others = await exits?.others;
  const out = exits && (await gatherAnswers(exits.sendings, context.progress));
  const tell = (result: GroupResult) => withShownPosition(context, group, wish, result);
  if (!out?.length || !others) return tell(await entering);
  if (others.length && !entry) context.progress(reportAccounts(out).text);
  const result = others.length ? await entering : undefined;
  const entries = result ? (entry?.answers ?? refusedOn(context, others, result)) : [];
  return tell(reportAccounts([...entries, ...out]));
}
