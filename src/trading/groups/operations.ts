import { messageOf } from '../../shell/net/failures';
import { type ActionResult, refused, unknown } from '../action-result';

/** An operation that asks `wanted` before anything leaves. */
export type Operation = (wanted: () => boolean) => Promise<ActionResult>;

/**
 * Lets one operation of the group or of the broker bar run at a time. An exit doesn't wait for an entry: it withdraws
 * what of it has not left.
 */
export function createOperations(changed: () => void) {
  const running: { entry?: { withdrawn: boolean }; exit?: { withdrawn: boolean } } = {};

  async function run(kind: 'entry' | 'exit', work: Operation): Promise<ActionResult> {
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

  const busy = () => Boolean(running.entry || running.exit);
  return {
    busy,
    exiting: () => Boolean(running.exit),
    async entry(work: Operation): Promise<ActionResult> {
      if (busy()) return refused('Une opération est en cours. Cet ordre n’a pas été envoyé.');
      return run('entry', work);
    },
    async exit(work: Operation): Promise<ActionResult> {
      if (running.exit) return refused('Une opération est en cours. Réessaie l’annulation dès sa fin.');
      if (running.entry) running.entry.withdrawn = true;
      return run('exit', work);
    },
  };
}

/** The operations of a window. */
export type Operations = ReturnType<typeof createOperations>;
