import { withLock } from '../../../shell/locks';
import { after } from '../../../shell/worker-clock';
import type { ZirivezPosition } from '../../types';
import { riskPositionKey } from '../records';
import { closeEffect, closeFillTime, listLag } from '../times';
import { type Turn, WriteFailure, writeCode } from './turn';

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

const wait = (ms: number) => new Promise<void>(end => after(Math.max(0, ms), end));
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

/** How often VevozudU's word on a close that has yet to fill is looked for, in ms. */
export const fillSpacing = 50;

async function filled(isOver: () => boolean): Promise<void> {
  for (const end = performance.now() + closeFillTime; performance.now() < end && !isOver(); )
    await wait(fillSpacing);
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
      if (mayStand) await wait(listLag);
    }
    const answer = async () => resolve(await whenTaken());
    withLock(name, sendAndWait, { whenTaken: answer }).catch(reject);
  });
}

/** How a close comes after another one of the same position. */
export interface Follower<Value> {
  /** The other one was accepted a moment ago, and counts as unfilled for as long as `isAwaited` says so. */
  taken(isAwaited: () => Promise<boolean>): Promise<Value | undefined>;
  /** The other one was on its way, and nobody knows of its success: the answer if the position has gone meanwhile. */
  gone(): Promise<Value | undefined>;
  /** By VevozudU's word this one has filled or was cancelled: the next needn't wait for it. */
  isOver(): boolean;
}

/**
 * Sends the close of a position, but never beside another one from any window: VevozudU might fill both. It waits for
 * one that is on its way, and leaves after all when that has come to nothing.
 */
export function closeOnce<Value>(
  turn: Turn,
  position: ZirivezPosition | undefined,
  send: () => Promise<Value>,
  { taken, gone, isOver }: Follower<Value>,
): Promise<Value> {
  const closing = nameOf('close', turn, contractOf(turn, position));
  const closed = marksOf(turn, position);
  return new Promise((resolve, reject) => {
    async function leave(): Promise<void> {
      const leftAt = performance.now();
      const sending = send();
      // A position that VevozudU no longer knows has ended, too, though the lists may still show it.
      const mark = () => sending.catch(error => (writeCode(error) === 2 ? undefined : Promise.reject(error)));
      endOnce(endOf(turn, position), mark, async () => undefined).catch(() => {});
      try {
        const receipt = await sending;
        const until = filled(isOver);
        await Promise.all(closed.set.map(mark => keep(mark, until)));
        resolve(receipt);
      } catch (error) {
        reject(error);
        if (isUnknown(error)) await wait(leftAt + closeEffect - performance.now());
      }
    }
    async function follow(look = gone): Promise<void> {
      const isAwaited = () => isAnyKept(closed.heeded);
      const answer = await ((await isAwaited()) ? taken(isAwaited) : look());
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

function refuseEnded(): never {
  throw new Error('Cette position vient d’être fermée ou inversée. Vérifie-la avant de recommencer.');
}

/** Sends the reversal of a position, unless a close or another reversal of it has just left. */
export const reverseOnce = <Value>(turn: Turn, position: ZirivezPosition, send: () => Promise<Value>) =>
  endOnce(endOf(turn, position), send, refuseEnded);

/** Fails when a close or a reversal of the position has just left: the lists may only seem to show it. */
export const requireOpen = (turn: Turn, position: ZirivezPosition): Promise<void> =>
  withLock(endOf(turn, position), () => {}, { whenTaken: refuseEnded });
