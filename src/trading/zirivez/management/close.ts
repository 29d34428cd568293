import { pause } from '../../../shell/abortable';
import { onThisContract } from '../account/elsewhere';
import { heardOpen, withoutEnded } from '../account/heard';
import { abandonRead, closeReadAheadWindow, usableCloseRead, watchManualClose } from '../account/inventory';
import { mayBeHidden } from '../account/last-known';
import type { InventoryRead } from '../account/state';
import type { Done } from '../orders/lane';
import { mayBeClosed, requireMarket } from '../orders/market-hours';
import { alreadyLeaving, closePosition, type Receipt } from '../orders/transmit';
import { readSoon, type Turn, writeCode } from '../orders/turn';
import { closeRequested, leaveOrders, wasToldOfHold } from '../protection/guard';
import type { ZirivezInventory } from '../types';
import { cancelUnlisted, guardFor } from './cancel-for-close';
import { clearOrders } from './clear-orders';
import { closeFirst } from './close-first';
import { closeHidden } from './close-hidden';
import { closeManners } from './close-kinds';
import { type CloseRequest, requireSeen } from './close-request';
import { closeUnread } from './close-unread';
import { leaveToClose } from './leave-to-close';
import { withOwnOrders } from './own-news';

/** For how many ms a close insists on a read in the last minutes of the market's day. */
const lastReadPatience = 1000;

/** The answer once a contract is flat. Whoever wanted out of another has closed nothing. */
function flat({ core, scope }: Turn, hasClosed = true): Done {
  const { text, isFlat } = onThisContract(core, scope.contract.id);
  return { text: `Position à plat et aucun ordre ouvert${text}`, idle: !hasClosed && !isFlat };
}

/** The read of a close: the one begun ahead of the click while that still holds, else its own. */
async function readToClose(
  turn: Turn,
  ahead: InventoryRead | undefined,
): Promise<ZirivezInventory | undefined> {
  const { core } = turn;
  const { connection } = core;
  const read = () =>
    readSoon(mayBeClosed(core) ? { ...turn, leaveBy: performance.now() + lastReadPatience } : turn);
  if (!connection || !ahead) return read();
  if (usableCloseRead(core, connection, ahead) && !ahead.snapshot)
    await Promise.race([ahead.done, pause(ahead.startedAt + closeReadAheadWindow - Date.now())]);
  if (ahead.snapshot && usableCloseRead(core, connection, ahead)) return withoutEnded(core, ahead.snapshot);
  if (connection.read === ahead) abandonRead(connection);
  return read();
}

/**
 * Cancels the contract's orders, then closes its position if that is still the expected one. When the lists can't be
 * read, it closes on what was last known, and cancels afterwards.
 */
export async function closeAndCancel(turn: Turn, asked: CloseRequest): Promise<Done> {
  const { core, scope } = turn;
  const { kind, seen, requireActive, startedAt } = asked;
  const { byTrader, confirms } = closeManners[kind];
  requireMarket(core);
  const first = await readToClose(turn, asked.readAhead);
  // It may have closed during the read: then the stops must stay.
  requireMarket(core);
  requireActive();
  if (!first) return closeUnread(turn, kind, seen?.position, startedAt);
  const answer = asked.judge?.(first);
  if (answer) return answer;
  const guard = guardFor(turn, scope.contract.id);
  const { request, read } = byTrader ? withOwnOrders(turn, asked, first) : { request: asked, read: first };
  if (!byTrader || !wasToldOfHold(guard)) requireSeen(request, read, guard);
  const rest = await leaveToClose(turn, read, byTrader);
  if (!rest) {
    // The stops are cancelled, and that close has its time to fill.
    closeRequested(guard, 'accepted');
    return alreadyLeaving;
  }
  if (rest.position && mayBeClosed(core)) return closeFirst(turn, rest.position, startedAt);
  // What late lists don't show yet waits for no cancellation: one that fails would keep the trader in his position.
  if (!rest.position && byTrader && heardOpen(core, scope.contract.id)) return closeHidden(turn);

  const { position, orders } = await clearOrders(turn, request, rest);
  if (!position)
    return byTrader && mayBeHidden(core, scope.contract.id)
      ? closeHidden(turn)
      : flat(turn, !byTrader || !!first.position);
  leaveOrders(guard, orders);
  let receipt: Receipt;
  try {
    receipt = await closePosition(turn, position, startedAt);
  } catch (error) {
    const now = writeCode(error) === 2 ? await readSoon(turn) : undefined;
    if (!now || now.position) throw error;
    return afterClose(turn, now);
  }
  // The lists may not show yet what came with an entry of a moment ago.
  const unlisted = await cancelUnlisted(turn);
  if (unlisted.length) leaveOrders(guard, [...orders, ...unlisted]);
  if (confirms) return { ...(await confirmClose(turn, confirms)), follows: receipt.follows };
  if (!receipt.idle) watchManualClose(core, scope, position, receipt.timing);
  return receipt;
}

/** VevozudU has taken the close: a read that fails now doesn't make it a refusal. */
async function confirmClose(turn: Turn, delays: readonly number[]): Promise<Done> {
  let read = await readSoon(turn);
  for (const delay of delays) {
    if (read && !read.position) break;
    await pause(delay);
    read = await readSoon(turn);
  }
  return afterClose(turn, read);
}

function afterClose(turn: Turn, read: ZirivezInventory | undefined): Done {
  if (read && !read.position && !read.orders.length) return flat(turn);
  return {
    text: 'Fermeture demandée. Des ordres ou une position sont encore visibles sur ce contrat. Vérifie leur état dans le DOM.',
    disarm: true,
  };
}
