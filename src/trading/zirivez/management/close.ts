import { after } from '../../../shell/worker-clock';
import type { ZirivezOrder, ZirivezPosition } from '../../types';
import { abandonRead, closeReadAheadWindow, usableCloseRead } from '../account/inventory';
import type { InventoryRead } from '../account/state';
import type { Done } from '../orders/lane';
import { awaitsSight } from '../orders/sent-orders';
import { cancelledOrGone, cancelOrder, closePosition } from '../orders/transmit';
import { readFor, requireScope, selectionChanged, type Turn, WriteFailure, writeCode } from '../orders/turn';
import {
  type ContractGuard,
  guardOf,
  holdClose,
  isCovered,
  leaveOrders,
  stopWithdrawn,
  wasHeld,
} from '../protection/guard';
import { stopCoverage } from '../protection/protection';
import {
  accountName,
  findOrder,
  positionOn,
  sameLocalPosition,
  sameOrderRevision,
  samePosition,
} from '../records';
import type { Active, ZirivezInventory } from '../types';

const closeCancelBatchSize = 6;
const closeCancelVerificationDelays = [100, 200];
/** An exit that gives up here leaves the position without its stops until its next attempt. */
const automaticCancelVerificationDelays = [100, 200, 400, 800];
const closeVerificationTime = 2000;

const flat = 'Position à plat et aucun ordre ouvert sur ce contrat.';

const wait = (ms: number) => new Promise<void>(resolve => after(ms, resolve));

/** The ids of the contract's open orders. */
export const orderIdsOf = ({ orders }: Pick<ZirivezInventory, 'orders'>): Set<number> =>
  new Set(orders.map(({ id }) => id));

/** What this page guards on a contract of the account. */
export function guardFor({ core, scope: { account, contract } }: Turn, contractId: string): ContractGuard {
  const name = contractId === contract.id ? contract.name : contractId;
  return guardOf(core.guards, contractId, `${accountName(account)} · ${name}`);
}

/** Cancels an order on the way to a close. If it is a stop, its position is watched until it is gone or protected. */
export async function cancelForClose(turn: Turn, order: ZirivezOrder, read: ZirivezInventory): Promise<void> {
  const { id, contractId } = order;
  const position = positionOn(read.accountPositions, contractId);
  function withdrawn(sure: boolean): void {
    if (!position || !stopCoverage([order], position)) return;
    stopWithdrawn(guardFor(turn, contractId), position, { id, sure }, Date.now());
  }
  try {
    await cancelOrder(turn, id);
    withdrawn(true);
  } catch (error) {
    // A refusal may be the answer to a repeat of a request that went through. An unknown order protects nothing.
    if (error instanceof WriteFailure) withdrawn(error.errorCode === 2);
    throw error;
  }
}

async function readClosingInventory(turn: Turn, ahead: InventoryRead | undefined): Promise<ZirivezInventory> {
  const { core } = turn;
  const { connection } = core;
  if (!connection || !ahead) return readFor(turn);
  if (usableCloseRead(core, connection, ahead) && !ahead.snapshot)
    await Promise.race([ahead.done, wait(ahead.startedAt + closeReadAheadWindow - Date.now())]);
  if (ahead.snapshot && usableCloseRead(core, connection, ahead)) return ahead.snapshot;
  if (connection.read === ahead) abandonRead(connection);
  return readFor(turn);
}

/** Cancels six at a time and lets the reads decide. Gives the orders that VevozudU said it doesn't know. */
async function cancelInBatches(turn: Turn, read: ZirivezInventory): Promise<Set<number>> {
  const missing = new Set<number>();
  for (let first = 0; first < read.orders.length; first += closeCancelBatchSize) {
    const batch = read.orders.slice(first, first + closeCancelBatchSize);
    const answers = await Promise.allSettled(batch.map(order => cancelForClose(turn, order, read)));
    for (const [index, answer] of answers.entries()) {
      if (answer.status === 'fulfilled' || writeCode(answer.reason) === 4) continue;
      if (writeCode(answer.reason) !== 2) throw answer.reason;
      missing.add(batch[index].id);
    }
  }
  return missing;
}

/** Cancels all at once, whatever the answers. Gives the orders whose cancellation wasn't accepted. */
export async function cancelWhatever(turn: Turn, read: ZirivezInventory): Promise<Set<number>> {
  const answers = await Promise.allSettled(read.orders.map(order => cancelForClose(turn, order, read)));
  return orderIdsOf({ orders: read.orders.filter((_, index) => answers[index].status === 'rejected') });
}

/** How a close comes about. */
export interface CloseOptions {
  /** A read that the caller has just made. */
  read?: ZirivezInventory;
  /** The protective order that was dragged across the market. */
  source?: ZirivezOrder;
  active?: Active;
  /** Of a close by hand, which returns with VevozudU's answer: when it was asked for, on the monotonic clock. */
  startedAt?: number;
  readAhead?: InventoryRead;
  /**
   * Orders that can't be cancelled don't keep the position open, unless a stop among them covers it. By default the
   * trader asks himself: then they hold up his first close only.
   */
  insists?: boolean;
}

/** Cancels the contract's orders, then closes its position if that is still the expected one. */
export async function closeAndCancel(
  turn: Turn,
  expected: ZirivezPosition | undefined,
  selected: ReadonlySet<number>,
  { read: given, source, active, startedAt, readAhead, ...options }: CloseOptions = {},
): Promise<Done> {
  const { core, scope } = turn;
  const manual = startedAt !== undefined;
  const requireActive = () => {
    if (active && !active()) throw new Error(selectionChanged);
  };
  let read = given ?? (await readClosingInventory(turn, readAhead));
  const dragged = findOrder(read.orders, source);
  if (source && !(read.position && dragged && sameOrderRevision(source, dragged)))
    throw new Error('La position ou l’ordre déplacé a changé. Reprends le déplacement.');
  if (read.orders.some(({ id }) => !selected.has(id)))
    throw new Error('De nouveaux ordres sont ouverts. Vérifie-les avant de confirmer la fermeture.');
  if (read.position && !samePosition(expected, read.position))
    throw new Error('La position a changé sur VevozudU. Vérifie-la avant de confirmer la fermeture.');

  const guard = guardFor(turn, scope.contract.id);
  const insists = options.insists ?? wasHeld(guard, read.position, Date.now());
  let missing = new Set<number>();
  requireActive();
  try {
    if (insists) missing = await cancelWhatever(turn, read);
    else if (manual) missing = await cancelInBatches(turn, read);
    else
      for (const order of read.orders) {
        requireActive();
        await cancelledOrGone(turn, order.id, cancelForClose(turn, order, read));
      }
  } catch (error) {
    if (read.position && error instanceof WriteFailure) holdClose(guard, read.position, Date.now());
    throw error;
  }
  if (read.orders.length) read = await readFor(turn);

  const mayGrow = !manual && !!given && !active;
  const replaced = ({ position }: ZirivezInventory) =>
    !!position && !(sameLocalPosition(expected, position) && (mayGrow || position.size <= expected!.size));
  for (const delay of manual ? closeCancelVerificationDelays : automaticCancelVerificationDelays) {
    const { orders } = read;
    if (!orders.length || orders.some(({ id }) => !selected.has(id) || missing.has(id)) || replaced(read))
      break;
    await wait(delay);
    requireScope(turn, 'Le compte ou le contrat a changé pendant l’annulation.');
    read = await readFor(turn);
  }
  const { position } = read;
  // What closes by itself leaves a position to a stop that covers it. The trader has asked twice, and wants out.
  const waits = !position || !insists || (options.insists && isCovered(guard, position, read.orders));
  if (read.orders.length && waits) {
    if (position) holdClose(guard, position, Date.now());
    throw new Error(
      'Des ordres sont encore ouverts sur ce contrat. Vérifie les annulations avant de relancer la fermeture.',
    );
  }
  if (!position && !expected && awaitsSight(core, scope.contract.id))
    return {
      text: 'Un ordre vient de partir et n’est pas encore visible. Vérifie la position, puis relance la fermeture.',
      unfinished: true,
    };
  if (!position) return { text: flat };
  if (replaced(read))
    throw new Error('La position a changé pendant l’annulation. Vérifie-la avant de relancer la fermeture.');

  requireActive();
  leaveOrders(guard, position, read.orders, Date.now());
  let receipt: Done;
  try {
    receipt = await closePosition(turn, position, startedAt);
  } catch (error) {
    if (writeCode(error) !== 2) throw error;
    read = await readFor(turn);
    if (read.position) throw error;
    return afterClose(read);
  }
  // VevozudU has taken the close: a read that fails now doesn't make it a refusal.
  if (!manual) return afterClose(await readFor(turn).catch(() => undefined));
  if (core.connection?.scope === scope && !receipt.idle)
    core.connection.manualClose = {
      position,
      checks: 0,
      positionUpdates: 0,
      until: Date.now() + closeVerificationTime,
      timing: receipt.timing ?? '',
      acknowledgedAt: performance.now(),
      positionClosed: false,
    };
  return receipt;
}

function afterClose(read: ZirivezInventory | undefined): Done {
  if (read && !read.position && !read.orders.length) return { text: flat };
  return {
    text: 'Fermeture demandée. Des ordres ou une position sont encore visibles sur ce contrat. Vérifie leur état dans le DOM.',
    disarm: true,
  };
}
