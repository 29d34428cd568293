import { withLock } from '../../../shell/locks';
import { after } from '../../../shell/worker-clock';
import type { ZirivezPosition } from '../../types';
import { riskPositionKey } from '../records';
import { type Turn, WriteFailure, writeCode } from './turn';

/** For how many ms a close that may stand keeps the next back. One that came to nothing must soon be repeated. */
const closeLag = 2500;
/** For how many ms VevozudU's lists may go on showing a position that was closed or reversed. */
const endLag = 15_000;

const nameOf = (what: 'close' | 'end', { core }: Turn, position: ZirivezPosition) =>
  `zirivez ${what}:${core.accountId}:${riskPositionKey(position)}`;

/** Sends, and keeps the lock for `lag` ms after an answer that may stand. All windows share it. */
function sendOnce<Value>(
  name: string,
  lag: number,
  send: () => Promise<Value>,
  whenTaken: () => Value | Promise<Value>,
): Promise<Value> {
  return new Promise((resolve, reject) => {
    async function sendAndWait(): Promise<void> {
      const sending = send();
      sending.then(resolve, reject);
      const mayStand = await sending.then(
        () => true,
        error => error instanceof WriteFailure && error.outcome === 'unknown',
      );
      if (mayStand) await new Promise<void>(end => after(lag, end));
    }
    const answer = async () => resolve(await whenTaken());
    withLock(name, sendAndWait, { whenTaken: answer }).catch(reject);
  });
}

/** Sends the close of a position, unless one has just left: VevozudU might fill both. */
export function closeOnce<Value>(
  turn: Turn,
  position: ZirivezPosition,
  send: () => Promise<Value>,
  whenTaken: () => Value,
): Promise<Value> {
  function sendAndMark(): Promise<Value> {
    const sending = send();
    // A position that VevozudU no longer knows has ended, too, though the lists may still show it.
    const mark = () => sending.catch(error => (writeCode(error) === 2 ? undefined : Promise.reject(error)));
    sendOnce(nameOf('end', turn, position), endLag, mark, mark).catch(() => {});
    return sending;
  }
  return sendOnce(nameOf('close', turn, position), closeLag, sendAndMark, whenTaken);
}

function refuseEnded(): never {
  throw new Error('Cette position vient d’être fermée ou inversée. Vérifie-la avant de recommencer.');
}

/** Sends the reversal of a position, unless a close or another reversal of it has just left. */
export const reverseOnce = <Value>(turn: Turn, position: ZirivezPosition, send: () => Promise<Value>) =>
  sendOnce(nameOf('end', turn, position), endLag, send, refuseEnded);

/** Fails when a close or a reversal of the position has just left: the lists may only seem to show it. */
export const requireOpen = (turn: Turn, position: ZirivezPosition): Promise<void> =>
  withLock(nameOf('end', turn, position), () => {}, { whenTaken: refuseEnded });
