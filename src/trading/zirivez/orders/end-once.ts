import { pause } from '../../../shell/abortable';
import { withLock } from '../../../shell/locks';
import { nextTask } from '../../../shell/next-task';
import { after } from '../../../shell/worker-clock';
import type { ZirivezPosition } from '../../types';
import {
  awaitsTelling,
  endedCloses,
  heardLeaving,
  hiddenOpen,
  mayBeReplaced,
  workingOrders,
} from '../account/open-now';
import { closeRequested } from '../protection/guard';
import { isLeaving, positionOn, riskPositionKey, sameLocalPosition } from '../records';
import { closeEffect, closeFillTime, listLag } from '../times';
import { isLate } from './awake';
import { noteReversal } from './followed-exit';
import { timeLeft } from './hold';
import { Withdrawn } from './lane';
import { requireMarket } from './market-hours';
import { clearToSend, type Receipt, request } from './transmit';
import { readSoon, type Turn, WriteFailure, writeCode } from './turn';

/** The answer to an exit right after the accepted close of its position. */
const justLeft: Receipt = {
  text: 'Une fermeture de cette position vient déjà de partir.',
  idle: true,
  follows: true,
};

/** The answer to a further exit of a position whose close has yet to fill. */
export const alreadyLeaving: Receipt = {
  text: 'La fermeture de cette position est déjà chez VevozudU, en attente de son exécution.',
  idle: true,
  follows: true,
};

/** The answer to an exit whose position another close has ended. The next one may be open without showing yet. */
export const alreadyClosed: Receipt = { text: 'La position a déjà été fermée.', idle: true, follows: true };

/** For how many ms a close waits for one that has no answer: the page that sent it may be stuck. */
const closeWait = 5000;

const nameOf = (what: 'close' | 'closed' | 'end', { core }: Turn, of: string) =>
  `zirivez ${what}:${core.accountId}:${of}`;
const contractOf = ({ scope }: Turn, position: ZirivezPosition | undefined) =>
  position?.contractId ?? scope.contract.id;

/**
 * What an accepted close marks, and the marks that keep a later one back. A window that doesn't know the position closes
 * whatever there is: it heeds every other close of the contract, and the others heed its own.
 */
function marksOf(turn: Turn, position: ZirivezPosition | undefined): { set: string[]; heeded: string[] } {
  const name = (of: string) => nameOf('closed', turn, of);
  const contractId = contractOf(turn, position);
  const [any, unknown] = [name(contractId), name(`${contractId} unknown`)];
  if (!position) return { set: [any, unknown], heeded: [any] };
  const own = name(riskPositionKey(position));
  return { set: [any, own], heeded: [own, unknown] };
}

const endOf = (turn: Turn, position: ZirivezPosition | undefined) =>
  nameOf('end', turn, position ? riskPositionKey(position) : contractOf(turn, position));

const isUnknown = (error: unknown) => error instanceof WriteFailure && error.outcome === 'unknown';

/** Keeps a lock until something has settled, also beyond whoever keeps it already. Settles as soon as it is kept. */
const keep = (name: string, until: Promise<void>) =>
  new Promise<void>((kept, failed) => {
    async function hold(): Promise<void> {
      kept();
      await until;
    }
    function follow(): void {
      kept();
      withLock(name, hold).catch(() => {});
    }
    withLock(name, hold, { whenTaken: follow }).catch(failed);
  });

/** How often VevozudU's word on an order that has yet to fill is looked for, in ms. */
const tellingSpacing = 50;
/** For so many ms a close waits for the hub's word on an exit that has just left: its answer may be there first. */
const tellingTime = 200;

/** Waits until VevozudU has told something, for so many ms at most. */
async function told(isTold: () => boolean, most: number): Promise<void> {
  for (const end = performance.now() + most; performance.now() < end && !isTold(); )
    await pause(tellingSpacing);
}

const isKept = (name: string): Promise<boolean> => withLock(name, () => false, { whenTaken: () => true });
const isAnyKept = async (names: readonly string[]) => (await Promise.all(names.map(isKept))).includes(true);

/** Sends, and keeps the lock for `listLag` ms after an answer that may stand. All windows share it. */
function endOnce<Value>(
  name: string,
  send: () => Promise<Value>,
  whenTaken: () => Value | Promise<Value>,
): Promise<Value> {
  return new Promise((resolve, reject) => {
    async function sendAndWait(): Promise<void> {
      const sending = send();
      sending.then(resolve, reject);
      const mayStand = await sending.then(() => true, isUnknown);
      if (mayStand) await pause(listLag);
    }
    const answer = async () => resolve(await whenTaken());
    withLock(name, sendAndWait, { whenTaken: answer }).catch(reject);
  });
}

/** Another close was on its way, and nobody knows of its success: the answer if the position has gone meanwhile. */
async function ifGone(turn: Turn, position: ZirivezPosition | undefined): Promise<Receipt | undefined> {
  const contractId = contractOf(turn, position);
  const read = await readSoon(turn);
  const held = read && (positionOn(read.accountPositions, contractId) ?? hiddenOpen(turn.core, contractId));
  if (held && isLeaving(held, read.accountOrders)) return justLeft;
  const open = !read || (position ? sameLocalPosition(position, held) : !!held);
  return open ? undefined : alreadyClosed;
}

/** Another close was accepted a moment ago, and counts as unfilled for as long as `isAwaited` says so. */
async function afterAccepted(
  turn: Turn,
  position: ZirivezPosition | undefined,
  isAwaited: () => Promise<boolean>,
): Promise<Receipt | undefined> {
  const { core, leaveBy = 0 } = turn;
  // Without the hub nobody tells of a fill.
  if (!position || !core.connection?.inventorySocket) return justLeft;
  // An entry that fills beside the other close keeps the position open.
  const isFilling = () => workingOrders(core, position.contractId).some(({ order }) => order.type === 2);
  while ((await isAwaited()) || isFilling()) {
    if (!timeLeft(leaveBy)) return justLeft;
    await pause(tellingSpacing);
  }
  return ifGone(turn, position);
}

/**
 * Sends the close of a position, but never beside another one from any window: VevozudU might fill both. It waits for
 * one that is on its way, and leaves after all when that has come to nothing. Once it `isOver` by VevozudU's word, filled
 * or cancelled, the next needn't wait for it.
 */
function closeOnce(
  turn: Turn,
  position: ZirivezPosition | undefined,
  send: () => Promise<Receipt>,
  isOver: () => boolean,
): Promise<Receipt> {
  const closing = nameOf('close', turn, contractOf(turn, position));
  const closed = marksOf(turn, position);
  const isAwaited = () => isAnyKept(closed.heeded);
  return new Promise((resolve, reject) => {
    async function leave(): Promise<void> {
      const leftAt = performance.now();
      const sending = send();
      // A position that VevozudU no longer knows has ended, too, though the lists may still show it.
      const mark = () => sending.catch(error => (writeCode(error) === 2 ? undefined : Promise.reject(error)));
      endOnce(endOf(turn, position), mark, async () => undefined).catch(() => {});
      try {
        const receipt = await sending;
        const until = told(isOver, closeFillTime);
        await Promise.all(closed.set.map(mark => keep(mark, until)));
        resolve(receipt);
      } catch (error) {
        reject(error);
        if (isUnknown(error)) await pause(leftAt + closeEffect - performance.now());
      }
    }
    async function follow(look = ifGone): Promise<void> {
      const isTaken = await isAwaited();
      const answer = await (isTaken ? afterAccepted(turn, position, isAwaited) : look(turn, position));
      if (answer === undefined) await leave();
      else resolve(answer);
    }
    async function queue(): Promise<void> {
      const patience = new AbortController();
      const cancel = after(closeWait, () => patience.abort());
      let entered = false;
      function enter(): Promise<void> {
        entered = true;
        cancel();
        return follow();
      }
      try {
        await withLock(closing, enter, { signal: patience.signal });
      } catch (error) {
        if (entered) throw error;
        await follow();
      }
    }
    const first = () => follow(async () => undefined);
    withLock(closing, first, { whenTaken: queue }).catch(reject);
  });
}

/**
 * Closes a position at the market, or whatever is open on the contract when nobody knows it. The receipt is idle when
 * another close of it has just left.
 */
export async function closePosition(
  turn: Turn,
  position: ZirivezPosition | undefined,
  startedAt?: number,
): Promise<Receipt> {
  const { core } = turn;
  const contractId = contractOf(turn, position);
  const guard = core.guards.get(contractId);
  if (position) await told(() => !awaitsTelling(core, position), tellingTime);
  if (position && heardLeaving(core, position)) {
    closeRequested(guard, 'accepted');
    return justLeft;
  }
  // VevozudU's word on an earlier position's close may come late.
  const openedAt = Date.parse(position?.creationTimestamp ?? '');
  const ended = () => endedCloses(core, contractId, openedAt);
  let before = 0;
  async function send(): Promise<Receipt> {
    if (position && turn.exit?.automatic) {
      // On a slow page the news since its read may wait behind it: it must take no new trade along.
      if (isLate(turn)) await nextTask();
      if (mayBeReplaced(core, position)) throw new Withdrawn('La position a changé avant la fermeture.');
    }
    requireMarket(core);
    clearToSend(turn, '/Position/closeContract', { contractId });
    before = ended();
    return request(turn, '/Position/closeContract', { contractId }, startedAt);
  }
  try {
    const receipt = await closeOnce(turn, position, send, () => ended() > before);
    closeRequested(guard, 'accepted');
    return receipt;
  } catch (error) {
    closeRequested(guard, error instanceof WriteFailure ? error.outcome : 'unknown');
    throw error;
  }
}

function refuseEnded(): never {
  throw new Error('Cette position vient d’être fermée ou inversée. Vérifie-la avant de recommencer.');
}

/** Sends the reversal of a position, unless a close or another reversal of it has just left. */
export async function reverseOnce<Value>(
  turn: Turn,
  position: ZirivezPosition,
  send: () => Promise<Value>,
): Promise<Value> {
  const leftAt = performance.now();
  try {
    const answer = await endOnce(endOf(turn, position), send, refuseEnded);
    noteReversal(turn, position, leftAt);
    return answer;
  } catch (error) {
    // What was refused before it left has changed nothing, and its reason is told.
    if (error instanceof WriteFailure) noteReversal(turn, position, leftAt, error);
    throw error;
  }
}

/** Fails when a close or a reversal of the position has just left: the lists may only seem to show it. */
export const requireOpen = (turn: Turn, position: ZirivezPosition): Promise<void> =>
  withLock(endOf(turn, position), () => {}, { whenTaken: refuseEnded });
