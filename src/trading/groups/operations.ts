import { messageOf } from '../../shell/net/failures';
import { type ActionResult, refused, unknown } from '../action-result';

/** An operation that asks `wanted` before anything leaves. */
export type Operation = (wanted: () => boolean) => Promise<ActionResult>;

type Kind = 'entry' | 'cancel' | 'exit';

const stillRunning = 'Une opération est en cours. Réessaie l’annulation dès sa fin.';

/**
 * Lets one operation of the group or of the broker bar run at a time. An exit waits neither for an entry nor for a
 * cancellation: it withdraws what of them has not left.
 */
export function createOperations(changed: () => void) {
  const running: Partial<Record<Kind, { withdrawn: boolean }>> = {};

  async function run(kind: Kind, work: Operation): Promise<ActionResult> {
    const mine = { withdrawn: false };
    running[kind] = mine;
    changed();
    try {
      return await work(() => !mine.withdrawn);
    } catch (error) {
      return unknown(messageOf(error));
    } finally {
      running[kind] = undefined;
      changed();
    }
  }

  const busy = () => Boolean(running.entry || running.cancel || running.exit);
  return {
    busy,
    exiting: () => Boolean(running.exit),
    async entry(work: Operation): Promise<ActionResult> {
      if (busy()) return refused('Une opération est en cours. Cet ordre n’a pas été envoyé.');
      return run('entry', work);
    },
    async cancel(work: Operation): Promise<ActionResult> {
      if (running.exit || running.cancel) return refused(stillRunning);
      if (running.entry) running.entry.withdrawn = true;
      return run('cancel', work);
    },
    async exit(work: Operation): Promise<ActionResult> {
      if (running.exit) return refused(stillRunning);
      for (const other of [running.entry, running.cancel]) if (other) other.withdrawn = true;
      return run('exit', work);
    },
  };
}

/** The operations of a window. */
export type Operations = ReturnType<typeof createOperations>;
