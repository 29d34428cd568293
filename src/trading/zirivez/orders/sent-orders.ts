import { fromZirivezSide } from '../../sides';
import type { ZirivezOrder, ZirivezPosition, ZirivezTrade } from '../../types';
import { positionMoved } from '../account/inventory';
import type { Core } from '../account/state';
import { orderKind, type RecentOrder, recentOrderLife } from '../checks/recent-orders';
import { positionOn, scopeLabel, signedSize } from '../records';
import type { OrderBody, StayingWarning, ZirivezInventory, ZirivezScope } from '../types';
import { zirivezOrderLabel } from './wire';

/** For how many ms after its answer an order is looked for. */
const searchLife = 120_000;
/** A read begun this many ms after the acceptance is the last of those that follow a placement. */
const showsWithin = 1000;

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
  /** Hears of the order's id when it turns up after an answer that was no acceptance. */
  readonly onFound?: (orderId: number) => void;
  answer: 'awaited' | 'accepted' | 'refused' | 'unknown';
  answeredAt: number;
  orderId?: number;
  /** The orders with its tag that were seen working or filled. */
  readonly ids: Set<number>;
  /** A read begun after the answer has come back. */
  read: boolean;
  shown: boolean;
  /** The lists themselves have shown it, or a change of the position: they may be later than the hub. */
  listed?: boolean;
  /** What the trader is being warned of, and what he has put away. */
  finding?: 'twice' | 'stands' | 'missing';
  dismissed?: SentOrder['finding'];
}

/** Notes a placement before it leaves, so that it counts against the caps whatever becomes of it. */
export function recordSending(
  core: Core,
  scope: ZirivezScope,
  { tag, body, before, onFound }: Pick<SentOrder, 'tag' | 'body' | 'before' | 'onFound'>,
): SentOrder {
  const recent: RecentOrder = {
    account: core.accountId,
    id: tag,
    contractId: body.contractId,
    side: fromZirivezSide(body.side),
    quantity: body.size,
    kind: orderKind(body.type),
    positionBefore: signedSize(before),
    sentAt: Date.now(),
    until: Infinity,
  };
  core.services.recent.add(recent);
  const sent: SentOrder = {
    tag,
    body,
    before,
    onFound,
    recent,
    label: scopeLabel(scope),
    answer: 'awaited',
    answeredAt: Infinity,
    ids: new Set(),
    read: false,
    shown: false,
  };
  core.sent.push(sent);
  return sent;
}

/** Notes the answer. Only a sure refusal frees what the order had reserved. */
export function recordAnswer(
  core: Core,
  sent: SentOrder,
  answer: SentOrder['answer'],
  orderId?: number,
): void {
  sent.answer = answer;
  sent.answeredAt = Date.now();
  sent.orderId = orderId;
  sent.recent.id = orderId ?? sent.tag;
  sent.recent.until = sent.answeredAt + recentOrderLife;
  if (answer === 'refused') core.services.recent.delete(sent.recent);
}

const allIds = ({ ids, orderId }: SentOrder) => [...new Set(orderId === undefined ? ids : [orderId, ...ids])];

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
  else if (sent.shown) sent.finding = undefined;
  else if (overdue && ids.length) sent.finding = 'missing';
  if (ids.length && sent.recent.id === sent.tag) {
    sent.recent.id = ids[0];
    core.services.recent.add(sent.recent);
    if (sent.finding === 'stands') sent.onFound?.(ids[0]);
  }
  if (sent.finding === before) return;
  if (sent.finding) core.services.message(`VevozudU · ${findingText(sent)}`, 'warn');
  else core.services.message(`VevozudU · ${sent.label} · L’ordre #${sent.orderId} est bien visible.`, '');
  core.services.changed();
}

function match(sent: SentOrder, order: ZirivezOrder): void {
  // The protections of a bracket may inherit the tag of their entry.
  const tagged = order.customTag === sent.tag && order.side === sent.body.side;
  if (!tagged && order.id !== sent.orderId) return;
  sent.ids.add(order.id);
  sent.shown = true;
}

/** Takes an order that the hub shows filled. */
export function sightOrder(core: Core, order: ZirivezOrder): void {
  for (const sent of core.sent) {
    match(sent, order);
    judge(core, sent, false);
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
      const moved = positionMoved(sent.before, positionOn(read.accountPositions, body.contractId));
      sent.shown ||= body.type === 2 && moved;
      sent.listed ||= moved || read.accountOrders.some(({ id }) => sent.ids.has(id));
    }
    judge(core, sent, !!read && read.startedAt >= answeredAt + showsWithin);
  }
  core.sent = core.sent.filter(sent => !sent.read || now - sent.answeredAt < searchLife || isWarned(sent));
}

const isWarned = ({ finding, dismissed }: SentOrder) => finding !== undefined && finding !== dismissed;

/** An order of unknown fate has left for this contract, and nothing has been read since. */
export const awaitsRead = (core: Core, contractId: string): boolean =>
  core.sent.some(({ answer, read, body }) => answer === 'unknown' && !read && body.contractId === contractId);

/** An order that has just left for this contract may stand, though the lists don't show it yet. */
export const awaitsSight = (core: Core, contractId: string): boolean =>
  core.sent.some(
    ({ answer, listed, body, recent }) =>
      answer !== 'refused' && !listed && body.contractId === contractId && Date.now() < recent.until,
  );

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
