import { after } from '../../../shell/worker-clock';
import { tell } from '../account/availability';
import { abandonRead, refreshInventory } from '../account/inventory';
import type { Core, InventoryRead } from '../account/state';
import { scopeLabel } from '../records';
import { entryPatience, holdLimit } from '../times';
import type { Done } from './lane';
import type { Turn } from './turn';

/** The last ms before an exit must leave are for its own requests. */
const requestTime = 500;
const accountBusy = 'Une autre fenêtre occupe ce compte : ordre non envoyé.';

/** How long an exit may still wait for others. */
export const timeLeft = (leaveBy: number) => Math.max(0, leaveBy - requestTime - performance.now());

/** Takes the lane: no other operation and no read for the view starts until the function that comes back is called. */
function takeLane({ lane }: Core): () => void {
  let release = () => {};
  const running = new Promise<void>(resolve => {
    release = resolve;
  });
  lane.running = running;
  return () => {
    if (lane.running === running) lane.running = undefined;
    release();
  };
}

/** How an operation shares the account with the other windows. */
export interface Sharing {
  /** Whether it runs under the account's lock, and if so, whether as an exit. */
  lock?: 'entry' | 'exit';
  readAhead?: InventoryRead;
}

/** Runs a piece of work in the lane. */
export async function occupy(
  turn: Turn,
  work: () => Promise<Done>,
  { lock, readAhead }: Sharing = {},
): Promise<Done> {
  const { core, scope } = turn;
  const { connection } = core;
  const free = takeLane(core);
  try {
    if (connection) {
      connection.readAhead = undefined;
      if (connection.read !== readAhead) abandonRead(connection);
    }
    core.services.changed();
    tell(core, `Envoi à VevozudU · ${scopeLabel(scope)}…`);
    return await (lock ? locked(turn, lock === 'exit', work, free) : work());
  } finally {
    free();
  }
}

/**
 * Runs a piece of work under the account's lock, and gives lane and lock back after `holdLimit` though it may still
 * wait for an answer. An exit goes on without the lock when its time is up: the page that holds it may be stuck.
 */
async function locked(
  turn: Turn,
  isExit: boolean,
  work: () => Promise<Done>,
  free: () => void,
): Promise<Done> {
  const { core, signal, leaveBy } = turn;
  signal.throwIfAborted();
  turn.waitsSince = Date.now();
  let result: Promise<Done> | undefined;
  let cancel = () => {};
  function hold(): Promise<unknown> {
    cancel();
    result = work();
    const limit = new Promise<void>(resolve => {
      cancel = after(holdLimit, () => {
        turn.overtaken = true;
        free();
        core.after.guard();
        // What the unanswered order has done shows at once, not at the next regular read.
        void refreshInventory(core);
        resolve();
      });
    });
    return Promise.race([result, limit]);
  }
  const wait = new AbortController();
  const leave = () => wait.abort(signal.reason);
  signal.addEventListener('abort', leave, { once: true });
  const patience = leaveBy === undefined ? entryPatience : timeLeft(leaveBy);
  cancel = after(patience, () => wait.abort(new Error(accountBusy)));
  try {
    await core.services.profiles.runEntry(core.accountId, hold, { riskExit: isExit, signal: wait.signal });
  } catch (error) {
    if (result || leaveBy === undefined || !wait.signal.aborted) throw error;
  } finally {
    cancel();
    signal.removeEventListener('abort', leave);
  }
  return result ?? work();
}
