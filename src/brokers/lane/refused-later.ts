import { steadyNow } from '../../shell/steady-clock';
import type { AccountKey } from '../../trading/accounts/account-key';
import { type ActionResult, refused } from '../../trading/action-result';
import type { Dangers } from '../../trading/dangers/dangers';
import { exitPatience } from '../../trading/dangers/held-exits';

/** An order that the broker has refused after its relay had accepted it. */
export interface LateRefusal {
  account: AccountKey;
  id: number | string;
  /** The account and the contract in words. */
  about: string;
  /** In the broker's words. */
  reason: string;
  contract: string;
  /** It was to protect a position, which is without it. */
  protects?: 'TP' | 'SL';
  /** Another line tells what that means for the position. */
  isTold?: boolean;
  /** It was to take contracts off a position. */
  exit?: RefusedExit;
}

/** The exit that a refused order was to be. */
export interface RefusedExit {
  /** When it was accepted, by the steady clock. */
  answeredAt: number;
  /** Something is left of the position, which another exit may have made smaller. */
  isOpen(): boolean;
}

/**
 * Takes back the answer that an order was accepted with. The next answer would take its place, so a line stays until
 * the trader has put it away.
 */
export function tellLateRefusal(
  { watch, tells }: Pick<Dangers, 'watch' | 'tells'>,
  report: (result: ActionResult) => void,
  { account, id, about, reason, contract, protects, isTold, exit }: LateRefusal,
): void {
  const text = `${protects ? `Le ${protects}` : 'L’ordre'} #${id} n’est pas en place : ${reason}`;
  const line = { account, isNews: true };
  if (exit) {
    const { answeredAt, isOpen } = exit;
    const danger = {
      ...line,
      // The exit that has been followed since its click has no more to say.
      name: `sent exit ${contract}`,
      text: `${about} · La sortie #${id} n’a pas eu lieu, et la position est encore ouverte : ${reason}`,
      stands: () => isOpen() && !tells(account, `bare ${contract}`),
      undone: { contract, what: 'close' },
    } as const;
    watch(danger, answeredAt + exitPatience - steadyNow());
  } else if (!isTold) {
    const undone = protects === 'SL' ? ({ contract, what: 'stop' } as const) : undefined;
    const danger = { ...line, name: `refused ${id}`, text: `${about} · ${text}`, isQuiet: !protects, undone };
    // The line on a bare position says more.
    watch({ ...danger, stands: () => protects !== 'SL' || !tells(account, `entry stop ${contract}`) }, 0);
  }
  // The trader is at something else by now: no dialog may open over it.
  report(refused(text, { reviewed: true }));
}
