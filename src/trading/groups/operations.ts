import { messageOf } from '../../shell/net/failures';
import { sameJson } from '../../shell/values/same-json';
import { after } from '../../shell/worker-clock';
import type { AccountKey } from '../accounts/account-key';
import { type ActionResult, refused, unknown } from '../action-result';
import type { GroupOrder, GroupResult } from './types';

/** An operation that asks `wanted` before anything leaves. */
export type Operation = (wanted: () => boolean) => Promise<ActionResult>;

/** What an operation is to the others of its page. A reduction is a Market order that takes from a position. */
export type OperationKind = 'entry' | 'cancel' | 'reduction' | 'exit';

/** A click of the trader. */
export interface Click {
  /** The Market order that it places on the accounts of a group. */
  market?: GroupOrder;
}

/** What of a click an operation does. The parts of one click let each other be. */
export interface ClickPart {
  click: Click;
  /** Reductions of two accounts let each other be, too. */
  account: AccountKey;
}

interface Running extends Partial<ClickPart> {
  kind: OperationKind;
  withdrawn: boolean;
  /** It takes too long to keep a reduction waiting. */
  isSlow: boolean;
}

/** For how many ms a cancellation goes on beside a reduction. */
const longestHold = 3000;

/** The line says it: a dialog would only stand in the way. */
const stillRunning = refused('Une opération est en cours. Réessaie l’annulation dès sa fin.', {
  reviewed: true,
});
const notSent = 'Une opération est en cours. Cet ordre n’a pas été envoyé.';

/**
 * Lets one operation of the group or of the broker bar run at a time. An exit waits for none: it withdraws what of
 * entries and cancellations has not left, and beside another exit each broker closes a position only once. A reduction
 * takes no orders along, so it leaves a cancellation its time.
 */
export function createOperations(changed: () => void) {
  const all = new Set<Running>();
  const isReducing = () => [...all].some(({ kind }) => kind === 'reduction');
  const isWanted = ({ kind, withdrawn, isSlow }: Running) =>
    !withdrawn && !(kind === 'cancel' && isSlow && isReducing());

  async function run(kind: OperationKind, work: Operation, part?: Partial<ClickPart>): Promise<ActionResult> {
    const mine = { ...part, kind, withdrawn: false, isSlow: false };
    all.add(mine);
    changed();
    const stop = after(longestHold, () => {
      mine.isSlow = true;
    });
    try {
      return await work(() => isWanted(mine));
    } catch (error) {
      return unknown(messageOf(error));
    } finally {
      stop();
      all.delete(mine);
      changed();
    }
  }

  function withdraw(...kinds: OperationKind[]): void {
    for (const one of all) if (kinds.includes(one.kind)) one.withdrawn = true;
  }

  return {
    busy: () => all.size > 0,
    async entry(work: Operation, click: Click = {}): Promise<GroupResult> {
      const others = [...all].filter(one => one.click !== click);
      const isSame = (one: Running) =>
        one.kind === 'entry' && isWanted(one) && sameJson(one.click?.market, click.market);
      if (click.market && others.some(isSame)) return { ...refused(notSent), isRepeated: true };
      if (others.length) return refused(notSent);
      return run('entry', work, { click });
    },
    async cancel(work: Operation): Promise<ActionResult> {
      if ([...all].some(({ kind }) => kind !== 'entry')) return stillRunning;
      withdraw('entry');
      return run('cancel', work);
    },
    async reduction(work: Operation, part?: ClickPart): Promise<ActionResult> {
      const concerns = ({ kind, account }: Running) =>
        kind === 'reduction' && (!part || !account || account === part.account);
      // However slow the first is: a second click would take off twice as much.
      if ([...all].some(concerns)) return refused(notSent, { reviewed: true });
      for (const one of all) if (one.kind === 'entry' && one.click !== part?.click) one.withdrawn = true;
      return run('reduction', work, part);
    },
    async exit(work: Operation): Promise<ActionResult> {
      withdraw('entry', 'cancel');
      return run('exit', work);
    },
  };
}

/** The operations of a window. */
export type Operations = ReturnType<typeof createOperations>;
