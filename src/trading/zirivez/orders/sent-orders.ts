import type { StayingWarning } from '../../dangers/dangers';
import { fromZirivezSide } from '../../sides';
import type { ZirivezOrder, ZirivezPosition, ZirivezTrade } from '../../types';
import { positionMoved } from '../account/inventory';
import type { Core, HubConnection } from '../account/state';
import { orderKind, pendingOrders, type RecentOrder, settleRecentOrders } from '../checks/recent-orders';
import { positionOn, scopeLabel, signedSize } from '../records';
import { listLag } from '../times';
import type { OrderBody, ZirivezInventory, ZirivezScope } from '../types';
import { isOwnTag, orderTypes, zirivezOrderLabel } from './wire';

/** For how many ms after its answer an order is looked for. */
const searchLife = 120_000;
/** A read begun this many ms after the acceptance is the last of those that follow a placement. */
const showsWithin = 1000;
/** An answer that takes more ms may be that to a repeat. */
const slowAnswer = 1000;
/** For how many ms an order is searched for that the hub doesn't tell of, and how often: the lists may be late. */
const searchTime = 6000;
const searchSpacing = 900;
/** VevozudU's statuses of an order that was cancelled, expired or rejected. */
const endings = [3, 4, 5];

/**
 * A placement from the moment it leaves. Its answer isn't the last word: the browser repeats a request whose connection
 * broke, an answer can be lost, and VevozudU can reject what it first accepted.
 */
export interface SentOrder {
  readonly tag: string;
  readonly body: OrderBody;
  /** Account and contract, in words. */
  readonly label: string;
  readonly before?: ZirivezPosition;
  readonly recent: RecentOrder;
  /** On the monotonic clock. */
  readonly leftAt: number;
  /** It left as a close request, which carries no tag. */
  readonly untagged?: boolean;
  /** Hears of the order's id when it turns up after an answer that was no acceptance. */
  readonly onFound?: (orderId: number) => void;
  answer: 'awaited' | 'accepted' | 'refused' | 'unknown';
  answeredAt: number;
  orderId?: number;
  /** The orders with its tag that were seen working or filled. */
  readonly ids: Set<number>;
  /** When the first of them was. */
  foundAt?: number;
  /** A read begun after the answer has come back. */
  read: boolean;
  shown: boolean;
  /** The lists themselves have shown it, or a change of the position: they may be later than the hub. */
  listed?: boolean;
  /** The position has changed since: through this order or another. */
  moved?: boolean;
  /** VevozudU has rejected it after all. */
  rejected?: boolean;
  /** The order with its tag that was rejected before the answer had named the accepted one. */
  rejectedId?: number;
  /** Its answer took so long that the browser may have sent it again, and the hub may have told of one alone. */
  isSlow?: boolean;
  /** The hub connection over which it was to show. */
  readonly hub?: HubConnection;
  /** That very connection has told of it, so it would have told of a repeat as well. */
  told?: boolean;
  /** From when on, on the monotonic clock, its tag is searched for if the hub doesn't tell, and until when. */
  searchFrom?: number;
  searchUntil?: number;
  /** What the trader is being warned of, and what he has put away. */
  finding?: 'twice' | 'stands' | 'missing';
  dismissed?: SentOrder['finding'];
}

/** Notes a placement before it leaves, so that it counts against the caps whatever becomes of it. */
export function recordSending(
  core: Core,
  scope: ZirivezScope,
  order: Pick<SentOrder, 'tag' | 'body' | 'before' | 'onFound' | 'untagged'>,
): SentOrder {
  const { tag, body, before } = order;
  const recent: RecentOrder = {
    id: tag,
    contractId: body.contractId,
    side: fromZirivezSide(body.side),
    quantity: body.size,
    shown: 0,
    kind: orderKind(body.type),
    positionBefore: signedSize(before),
    sentAt: Date.now(),
  };
  const sent: SentOrder = {
    ...order,
    recent,
    leftAt: performance.now(),
    label: scopeLabel(scope),
    hub: core.connection?.inventorySocket,
    answer: 'awaited',
    answeredAt: Infinity,
    ids: new Set(),
    read: false,
    shown: false,
  };
  core.sent.push(sent);
  return sent;
}

/** VevozudU has rejected an order that it had accepted: the lists have nothing more to show of it. */
function noteRejection(sent: SentOrder): void {
  sent.rejected = sent.listed = true;
}

/** Notes the answer. Only a sure refusal frees what the order had reserved. */
export function recordAnswer(sent: SentOrder, answer: SentOrder['answer'], orderId?: number): void {
  sent.answer = answer;
  sent.answeredAt = Date.now();
  sent.isSlow = performance.now() - sent.leftAt > slowAnswer;
  sent.orderId = orderId;
  if (orderId !== undefined && orderId === sent.rejectedId) noteRejection(sent);
  sent.recent.id = orderId ?? sent.tag;
  sent.recent.isSettled ||= answer === 'refused';
  sent.searchFrom = performance.now() + showsWithin;
  sent.searchUntil = sent.searchFrom + searchTime;
}

const allIds = ({ ids, orderId }: SentOrder) => [...new Set(orderId === undefined ? ids : [orderId, ...ids])];

/**
 * The orders that may work on a contract and that this page has placed so lately that the lists needn't show them. What else
 * the hub tells of may be a stop: that of another window, or of an order that has just filled. `listed` doesn't count here:
 * it may come from another order's fill.
 */
export const placedLately = ({ sent, ended }: Core, contractId: string): number[] =>
  sent
    .filter(
      ({ body, answeredAt }) =>
        body.contractId === contractId &&
        body.type !== orderTypes.market &&
        Date.now() < answeredAt + listLag,
    )
    .flatMap(allIds)
    .filter(id => !ended.has(id));

function findingText(sent: SentOrder): string {
  const ids = allIds(sent).map(id => `#${id}`);
  const order = `${sent.label} · ${zirivezOrderLabel(sent.body)}`;
  if (sent.finding === 'twice')
    return `${order} · Ordre reçu en double par VevozudU : ${ids.join(', ')}. Vérifie les ordres et la position.`;
  if (sent.finding === 'stands')
    return `${order} · L’ordre ${ids[0]} est bien passé chez VevozudU. Ne le renvoie pas.`;
  return `${order} · ${ids[0]} introuvable, vérifie VevozudU`;
}

function judge(core: Core, sent: SentOrder, overdue: boolean): void {
  if (sent.answer === 'awaited') return;
  const ids = allIds(sent);
  const before = sent.finding;
  if (ids.length > 1) sent.finding = 'twice';
  else if (sent.answer !== 'accepted') sent.finding = ids.length ? 'stands' : undefined;
  else if (sent.shown && !sent.rejected) sent.finding = undefined;
  else if (overdue && ids.length) sent.finding = 'missing';
  if (ids.length && sent.recent.id === sent.tag) {
    sent.recent.id = ids[0];
    sent.recent.isSettled = false;
    if (sent.finding === 'stands') sent.onFound?.(ids[0]);
  }
  if (sent.finding === before) return;
  if (sent.finding) core.services.message(`VevozudU · ${findingText(sent)}`, 'warn');
  else core.services.message(`VevozudU · ${sent.label} · L’ordre #${sent.orderId} est bien visible.`, '');
  core.services.changed();
}

/** The order is the one that was sent, or a repeat of it. The protections of a bracket may inherit its tag. */
const isOurs = (sent: SentOrder, { id, customTag, side }: ZirivezOrder) =>
  id === sent.orderId || (customTag === sent.tag && side === sent.body.side);

function match(sent: SentOrder, order: ZirivezOrder): void {
  if (!isOurs(sent, order)) return;
  sent.ids.add(order.id);
  sent.foundAt ??= Date.now();
  sent.shown = true;
}

/** The order is over without a fill. */
export const hasEnded = ({ status, fillVolume }: ZirivezOrder) => endings.includes(status!) && !fillVolume;

/** Takes whatever the hub tells of an order. */
export function hearOrder(core: Core, order: ZirivezOrder): void {
  for (const sent of core.sent) {
    if (!isOurs(sent, order)) continue;
    sent.told ||= sent.hub !== undefined && sent.hub === core.connection?.inventorySocket;
    if (!hasEnded(order)) match(sent, order);
    else if (sent.answer === 'awaited') sent.rejectedId = order.status === 5 ? order.id : sent.rejectedId;
    else if (order.id === sent.orderId) {
      sent.recent.ended = true;
      if (order.status === 5) noteRejection(sent);
    }
    judge(core, sent, !!sent.rejected);
  }
}

/** Takes all orders since a placement, as a search has found them. */
export function findOrders(core: Core, sent: SentOrder, orders: readonly ZirivezOrder[]): void {
  for (const order of orders) {
    const isOwn = order.id === sent.orderId;
    if (isOwn && order.status === 5) noteRejection(sent);
    if (!hasEnded(order) || (isOwn && !sent.rejected)) match(sent, order);
  }
  // The lists are in the order of time: with the accepted one they show those that it repeats.
  const isDone = sent.answer === 'accepted' && orders.some(({ id }) => id === sent.orderId);
  const next = performance.now() + searchSpacing;
  sent.searchFrom = isDone || next > sent.searchUntil! ? Infinity : next;
  judge(core, sent, true);
}

/** Takes over the repeated orders that an earlier page has sent, and may not have told of before it ended. */
export function adoptRepeats(core: Core, scope: ZirivezScope, orders: readonly ZirivezOrder[]): void {
  const standing = orders.filter(order => !hasEnded(order)).sort((a, b) => a.id - b.id);
  for (const order of standing) {
    const { customTag: tag, contractId, type, side, size } = order;
    if (!isOwnTag(tag) || core.sent.some(sent => sent.tag === tag)) continue;
    // The protections of a bracket come after their entry, and inherit its tag.
    const isRepeat = (other: ZirivezOrder) =>
      other !== order && other.customTag === tag && other.side === side && other.type === type;
    if (!standing.some(isRepeat)) continue;
    const sent = recordSending(core, scope, { tag, body: { contractId, type, side, size } });
    recordAnswer(sent, 'accepted', order.id);
    sent.recent.isSettled = true;
    Object.assign(sent, { read: true, listed: true, searchFrom: Infinity });
    findOrders(core, sent, standing);
  }
}

/** Looks for the orders that have left in the day's executions and, if there is one, in a read. */
export function lookForSentOrders(
  core: Core,
  executions: readonly ZirivezTrade[],
  read?: ZirivezInventory,
): void {
  const now = Date.now();
  for (const sent of core.sent) {
    const { body, orderId, answeredAt } = sent;
    sent.shown ||= orderId !== undefined && executions.some(trade => trade.orderId === orderId);
    if (read) {
      for (const order of read.accountOrders) match(sent, order);
      sent.read ||= read.startedAt >= answeredAt;
      sent.moved ||= positionMoved(sent.before, positionOn(read.accountPositions, body.contractId));
      sent.listed ||= sent.moved || read.accountOrders.some(({ id }) => sent.ids.has(id));
    }
    // Another order may have moved the position: then only a search tells what became of this one.
    const isOpen = body.type === orderTypes.market && sent.moved;
    const isOverdue = !isOpen && !!read && read.startedAt >= answeredAt + showsWithin;
    judge(core, sent, !!sent.rejected || isOverdue);
  }
  const seen = read ?? core.known?.read;
  if (seen) settleRecentOrders(pendingOrders(core), seen, executions);
  core.sent = core.sent.filter(sent => !sent.read || now - sent.answeredAt < searchLife || isWarned(sent));
}

const isWarned = ({ finding, dismissed }: SentOrder) => finding !== undefined && finding !== dismissed;

/** The orders that were to bring a stop, once VevozudU has named them. */
export const stoppedOrders = (core: Core): readonly { sent: SentOrder; id: number }[] =>
  core.sent.flatMap(sent => {
    const [id] = allIds(sent);
    return sent.body.stopLossBracket && id !== undefined ? { sent, id } : [];
  });

/** An order of unknown fate has left for this contract, and nothing has been read since. */
export const awaitsRead = (core: Core, contractId: string): boolean =>
  core.sent.some(({ answer, read, body }) => answer === 'unknown' && !read && body.contractId === contractId);

/** What turned out otherwise than its answer said. */
export function sentOrderWarnings(core: Core): StayingWarning[] {
  return core.sent.filter(isWarned).map(sent => ({
    key: `${sent.finding}:${sent.tag}`,
    accountId: core.accountId,
    text: findingText(sent),
    urgent: sent.finding !== 'missing',
    actions: [
      {
        label: 'Compris',
        run() {
          sent.dismissed = sent.finding;
          core.services.changed();
        },
      },
    ],
  }));
}
