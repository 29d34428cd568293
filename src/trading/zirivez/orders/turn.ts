import { pause, untilAborted } from '../../../shell/abortable';
import { after } from '../../../shell/worker-clock';
import type { BiasApproval } from '../../risk/types';
import { matchesScope } from '../account/availability';
import { isRateLimit } from '../account/inventory';
import { asTold, withoutEnded } from '../account/open-now';
import { readOpen } from '../account/read-open';
import type { Core, ExitUnderWay } from '../account/state';
import { isSessionEnd } from '../account/under-session';
import type { WritePath, ZirivezInventory, ZirivezScope } from '../types';
import { writeOutcome } from './wire';

/** One operation on an account, as each of its steps sees it. */
export interface Turn {
  readonly core: Core;
  readonly scope: ZirivezScope;
  /** Calls back what hasn't left: it ends reads and waits, never a write. */
  readonly signal: AbortSignal;
  /** It only protects, so a live account may do it too. */
  readonly protection: boolean;
  /** What it has achieved so far, to be said with a failure. */
  progress?: string;
  /** Of an exit, on the monotonic clock: by then its close should have left, whatever doesn't answer. */
  readonly leaveBy?: number;
  /** Of an exit, on this computer's clock: the other one may stop while the computer sleeps. */
  readonly askedAt?: number;
  /** Of an exit. */
  readonly exit?: ExitUnderWay;
  /** The account has been given back to others, whose close may have left: an entry sends nothing more. */
  overtaken?: boolean;
  /** On this computer's clock: since when it has waited for the account. */
  waitsSince?: number;
}

/** What travels with an entry from its first check to its last slice. */
export interface EntryApproval extends BiasApproval {
  /** Contracts of the whole entry. */
  size?: number;
}

const autoOcoRefusal =
  'Entrée refusée. Active Auto OCO Brackets pour ce compte dans VevozudU → Settings → Risk Settings, une fois à plat. Les distances TP/SL peuvent être réglées dans l’extension.';

/** What VevozudU no longer knows when it answers a write with code 2; its own words are English. */
const gone: Partial<Record<WritePath, string>> = {
  '/Order/cancel': 'Cet ordre n’existe plus chez VevozudU.',
  '/Position/closeContract': 'Cette position est déjà fermée chez VevozudU.',
};

/** A write that has left and wasn't plainly accepted. */
export class WriteFailure extends Error {
  readonly outcome: 'refused' | 'unknown';
  readonly errorCode?: number;

  constructor(path: WritePath, cause: unknown) {
    const { message = '', errorCode } = cause as { message?: string; errorCode?: number };
    const autoOco = path === '/Order/place' && errorCode === 2 && /enable Auto OCO Brackets/i.test(message);
    super((errorCode === 2 && gone[path]) || (autoOco ? autoOcoRefusal : message), { cause });
    this.outcome = writeOutcome(path, cause);
    this.errorCode = errorCode;
  }
}

/** VevozudU's code for a failed write. */
export const writeCode = (error: unknown): number | undefined =>
  error instanceof WriteFailure ? error.errorCode : undefined;

/** Why a write doesn't follow those before it. */
export const scopeChangedMidway = 'Le compte ou le contrat a changé. Vérifie les opérations déjà envoyées.';

/** Why a group's operation stops. */
export const selectionChanged = 'La sélection multi-comptes a changé.';

/**
 * Fails when the operation was called back or its scope no longer holds. An exit that has begun goes on: its position
 * stays open, perhaps already without its stops, whatever the chart shows now.
 */
export function requireScope(turn: Turn, text = 'Le compte ou le contrat a changé.'): void {
  turn.signal.throwIfAborted();
  if (turn.leaveBy === undefined && !matchesScope(turn.core, turn.scope, turn.protection))
    throw new Error(text);
}

/** A read of the operation's own, with the orders as the trader sees them. */
export async function readFor({ core, scope, signal }: Turn): Promise<ZirivezInventory> {
  const read = await readOpen(core, scope, signal);
  return { ...read, orders: asTold(core, read.orders) };
}

/** For how many ms a close insists on a read, when it has no time of its own. */
export const readPatience = 3500;
const shortestRead = 300;
const retryDelay = 250;

/**
 * The read of an exit, which must not keep it: nothing once the exit should leave, or when the lists fail twice. An
 * exit then goes by what was last known. It fails when the session has ended and the exit is to start anew.
 */
export async function readSoon(turn: Turn): Promise<ZirivezInventory | undefined> {
  const { core, scope, signal, leaveBy = performance.now() + readPatience } = turn;
  const patience = new AbortController();
  const cancel = after(Math.max(shortestRead, leaveBy - performance.now()), () => patience.abort());
  const read = async () => withoutEnded(core, await readOpen(core, scope, patience.signal));
  const again = async (error: unknown) => {
    if (isRateLimit(error) || isSessionEnd(error)) throw error;
    await pause(retryDelay, patience.signal);
    return read();
  };
  try {
    return await untilAborted(read().catch(again), patience.signal);
  } catch (error) {
    signal.throwIfAborted();
    if (isSessionEnd(error) && turn.exit?.startsAnew && turn.exit.leftAt === undefined) throw error;
    return undefined;
  } finally {
    cancel();
  }
}
