import { post } from '../../../feeds/zirivez/zirivez-rest';
import type { ZirivezOrder } from '../../types';
import { inTime, rowsOf } from '../account/read-open';
import type { Core } from '../account/state';
import { clockDoubt } from '../account/stats';
import { isSessionEnd, underSession } from '../account/under-session';
import { unexplained } from '../protection/left-orders';
import { adoptRepeats, findOrders, type SentOrder } from './sent-orders';

const retryDelay = 3000;
/** How long ago in ms an earlier page may have sent what it could no longer follow. */
const pastTime = 120_000;
/** When its orders are looked at, in ms after this page has first met the account: the lists may be late. */
const surveys = [0, 5000];

/** Nobody knows yet whether the order was repeated: the hub would have told only if it was there all the time. */
function isUntold(
  core: Core,
  { answer, told, hub, untagged, isSlow, searchFrom = Infinity }: SentOrder,
): boolean {
  if (untagged || searchFrom === Infinity) return false;
  const isWatched = hub !== undefined && hub === core.connection?.inventorySocket;
  return isSlow || !(isWatched && (told || answer === 'refused'));
}

/** The account must stay followed until a search has told what became of its orders. */
export const awaitsSearch = (core: Core): boolean => core.sent.some(sent => isUntold(core, sent));

/** An order that was told by the time of its first search needs none, whatever becomes of the hub later. */
function isDue(core: Core, sent: SentOrder): boolean {
  if (performance.now() < (sent.searchFrom ?? Infinity)) return false;
  const isNeeded = isUntold(core, sent);
  if (!isNeeded) sent.searchFrom = Infinity;
  return isNeeded;
}

function isSurveyDue(core: Core): boolean {
  core.metAt ??= performance.now();
  return performance.now() - core.metAt >= (surveys[core.surveyed ?? 0] ?? Infinity);
}

/** Asks VevozudU for the orders that the hub may have missed: the browser repeats one whose connection broke. */
export async function searchSentOrders(core: Core): Promise<void> {
  const { connection, accountId } = core;
  const due = core.sent.filter(sent => isDue(core, sent));
  if (!connection || performance.now() < (core.nextSearchAt ?? 0)) return;
  const isSurvey = isSurveyDue(core);
  const doubted = unexplained(core, 'order');
  if (!due.length && !isSurvey && !doubted.length) return;
  core.nextSearchAt = Infinity;
  const now = Date.now();
  // The order that has opened a position may have waited for long.
  const today = doubted.length ? connection.ledger.session?.start : undefined;
  const since = Math.min(now - pastTime, today ?? now, ...due.map(({ recent }) => recent.sentAt));
  const span = {
    startTimestamp: new Date(since - clockDoubt).toISOString(),
    endTimestamp: new Date(now + clockDoubt).toISOString(),
  };
  try {
    const { token } = connection.scope;
    const request = post('/Order/search', { accountId, ...span }, token, connection.ended.signal);
    const { orders } = await inTime(underSession(core, token, request));
    if (!Array.isArray(orders)) throw new Error('The orders are unreadable.');
    const rows = rowsOf<ZirivezOrder>(orders, accountId);
    core.nextSearchAt = 0;
    for (const sent of due) findOrders(core, sent, rows);
    for (const guard of doubted) {
      const order = rows.find(({ id }) => id === guard.doubt?.openedBy);
      if (order) guard.opener = order;
    }
    if (doubted.length) core.after.executions();
    if (!isSurvey) return;
    core.surveyed = (core.surveyed ?? 0) + 1;
    const from = now - connection.scope.clockAhead - pastTime;
    const recent = rows.filter(({ creationTimestamp }) => Date.parse(creationTimestamp ?? '') >= from);
    adoptRepeats(core, connection.scope, recent);
  } catch (error) {
    // One that ended with its session goes on in the next.
    const hasEnded = connection.ended.signal.aborted || isSessionEnd(error);
    core.nextSearchAt = hasEnded ? 0 : performance.now() + retryDelay;
  }
}
