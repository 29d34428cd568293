import { post } from '../../../feeds/zirivez/zirivez-rest';
import { zirivezKey } from '../../accounts/account-key';
import { maxAge } from '../../freshness';
import type { ZirivezPosition } from '../../types';
import { watchOrderVisibility } from '../account/inventory';
import { awaitsSight, hearOfOrder, noteEnd } from '../account/open-now';
import { inTime } from '../account/read-open';
import type { Core } from '../account/state';
import { isSessionEnd, underSession } from '../account/under-session';
import { keepOthersBack } from '../checks/unseen-orders';
import { guardOf } from '../protection/guard';
import { reduces, scopeLabel, signedSize } from '../records';
import { longestDelay } from '../times';
import type { OrderBody, PriceFields, WritePath, ZirivezInventory } from '../types';
import { requireAwake } from './awake';
import type { Done } from './lane';
import { recordAnswer, recordSending } from './sent-orders';
import { requireScope, scopeChangedMidway, type Turn, WriteFailure, writeCode } from './turn';
import { orderTypes } from './wire';

/**
 * How long a request may go unanswered that opens no position, however late it takes effect. Behind it a position may
 * be without its stop, or the next close may be waiting.
 */
const exitPatience = 4500;

/** The acceptance of a write. */
export interface Receipt extends Done {
  orderId?: number;
}

/** The last tests before a write leaves. */
export function clearToSend(turn: Turn, path: WritePath, body: object): void {
  requireScope(turn, scopeChangedMidway);
  if (path !== '/Order/cancel') requireAwake(turn);
  const { core, scope } = turn;
  const { overtaken, waitsSince = Infinity } = turn;
  // An exit takes the account over from an entry that is slow. What that one sent now could follow the close. The timers
  // that tell of a slow one stand still while the computer sleeps.
  const isLate = overtaken || Date.now() - waitsSince > longestDelay;
  if (isLate && turn.leaveBy === undefined && path === '/Order/place')
    throw new Error('VevozudU répond trop lentement : ordre non envoyé.');
  const { authorizeWrite } = core.services;
  if (!authorizeWrite) return;
  const { account: record, observedAt = 0, accountUnavailable } = core.connection?.stats ?? {};
  const verified = record?.id === core.accountId && record.simulated === true && record.canTrade === true;
  if (
    scope.account.simulated !== true ||
    !verified ||
    accountUnavailable ||
    Date.now() - observedAt > maxAge.account
  )
    throw new Error('Attends la vérification d’un compte simulé autorisé par VevozudU.');
  authorizeWrite(scope, path, body, record);
}

/** A write is never aborted and never repeated. With `startedAt`, on the monotonic clock, its receipt is timed. */
export async function request(
  { core, scope, leaveBy, exit }: Turn,
  path: WritePath,
  body: object,
  startedAt?: number,
): Promise<Receipt> {
  const leftAt = performance.now();
  if (path === '/Position/closeContract') core.lane.closedAt = Date.now();
  if (exit && path !== '/Order/cancel') exit.leftAt ??= leftAt;
  let reply: Record<string, unknown>;
  try {
    // The session may have been renewed while an exit was on its way.
    const { token } = core.connection?.scope ?? scope;
    const sending = underSession(core, token, post(path, { accountId: core.accountId, ...body }, token));
    reply = await inTime(
      sending,
      path === '/Order/place' && leaveBy === undefined ? undefined : exitPatience,
    );
  } catch (error) {
    if (exit && isSessionEnd(error)) exit.leftAt = undefined;
    throw new WriteFailure(path, error);
  }
  const orderId =
    Number.isSafeInteger(reply.orderId) && Number(reply.orderId) > 0 ? Number(reply.orderId) : undefined;
  const named = orderId ?? ('orderId' in body ? body.orderId : undefined);
  const receipt =
    path === '/Position/closeContract'
      ? 'Fermeture acceptée'
      : `Demande acceptée${named ? ` · #${named}` : ''}.`;
  if (startedAt === undefined) return { text: receipt, orderId };
  const timing = ` · Vérifications ${Math.round(leftAt - startedAt)} ms · Réponse VevozudU ${Math.round(performance.now() - leftAt)} ms`;
  return { text: receipt + timing, orderId, timing };
}

/** How a placement leaves. */
export interface Placement {
  tag: string;
  /** The read on which it was judged. */
  read?: ZirivezInventory;
  startedAt?: number;
  onFound?(orderId: number): void;
  /** The position for whose sake it leaves without its bracket. */
  reduces?: ZirivezPosition;
}

/** Has an exit without bracket watched. What an order opens once the lists have caught up is the trader's own wish. */
export function noteStray({ core, scope }: Turn, reduces: ZirivezPosition | undefined): void {
  const { id } = scope.contract;
  const guard = reduces ? guardOf(core.guards, id, scopeLabel(scope)) : core.guards.get(id);
  if (!guard || guard.leftovers) return;
  if (reduces) guard.stray = { position: reduces, since: Date.now() };
  else if (!awaitsSight(core, id)) guard.stray = undefined;
}

/** Notes a Market order that is no exit from the position. Gives what to call if it is refused. */
function noteEntry(core: Core, { type, side, size, contractId }: OrderBody, held?: ZirivezPosition) {
  if (type !== orderTypes.market || reduces({ side, size }, held)) return () => {};
  const contracts = side === 0 ? size : -size;
  return core.services.sentOrders.enter(zirivezKey(core.accountId), contractId, contracts);
}

/** Sends an order that has passed the entry gate. */
export async function placeOrder(
  turn: Turn,
  body: OrderBody,
  { tag, read, startedAt, onFound, reduces }: Placement,
): Promise<Receipt> {
  const { core, scope } = turn;
  const tagged = { ...body, customTag: tag };
  clearToSend(turn, '/Order/place', tagged);
  const before = (read ?? core.connection?.view)?.position;
  noteStray(turn, reduces);
  const sent = recordSending(core, scope, { tag, body, before, onFound });
  if (turn.exit) turn.exit.part = sent;
  core.services.ownOrders.note(core.accountId, tag, body, signedSize(before));
  keepOthersBack(core);
  const account = zirivezKey(core.accountId);
  const withdraw = noteEntry(core, body, reduces ?? before);
  try {
    const answer = request(turn, '/Order/place', tagged, startedAt);
    const receipt = await core.services.sentOrders.follow(account, answer);
    recordAnswer(sent, 'accepted', receipt.orderId);
    if (receipt.orderId) core.services.ownOrders.amend([tag], { id: receipt.orderId });
    if (receipt.orderId && core.connection?.scope === scope)
      watchOrderVisibility(core.connection, receipt.orderId, body.type, before);
    return receipt;
  } catch (error) {
    const outcome = error instanceof WriteFailure ? error.outcome : 'unknown';
    recordAnswer(sent, outcome);
    if (outcome === 'refused') withdraw();
    throw error;
  }
}

/** Gives an order new prices. */
export async function modifyOrder(turn: Turn, body: { orderId: number } & PriceFields): Promise<Receipt> {
  clearToSend(turn, '/Order/modify', body);
  return request(turn, '/Order/modify', body);
}

/** VevozudU's status of a cancelled order. */
const cancelled = 3;

function noteCancelled(core: Core, orderId: number): void {
  const listed = core.known?.read.accountOrders.find(({ id }) => id === orderId);
  const told = core.toldOrders.get(orderId)?.order;
  // The answer doesn't say what the order had filled: the later of both words on that counts.
  const order = (told?.fillVolume ?? 0) > (listed?.fillVolume ?? 0) ? told : listed;
  if (order) hearOfOrder(core, { ...order, status: cancelled });
  else noteEnd(core, orderId);
}

/** Cancels an order. */
export async function cancelOrder(turn: Turn, orderId: number): Promise<Receipt> {
  clearToSend(turn, '/Order/cancel', { orderId });
  try {
    const receipt = await request(turn, '/Order/cancel', { orderId });
    noteCancelled(turn.core, orderId);
    return receipt;
  } catch (error) {
    // VevozudU no longer knows it: late lists that still show it hold up no close.
    if (writeCode(error) === 2) noteEnd(turn.core, orderId);
    throw error;
  }
}

/** Waits for a cancellation; an order that VevozudU no longer knows counts as cancelled. */
export async function cancelledOrGone(cancelling: Promise<unknown>): Promise<void> {
  try {
    await cancelling;
  } catch (error) {
    if (writeCode(error) !== 2) throw error;
  }
}
