import type { AccountKey } from '../../trading/accounts/account-key';
import type { ActionResult } from '../../trading/action-result';
import type { Dangers } from './dangers';
import { steadyNow } from './steady-clock';

/** A position that the trader wants to leave. */
export interface WantedExit {
  account: AccountKey;
  contract: string;
  /** The account and the contract in words. */
  about: string;
  /** What the trader can do without this panel. */
  advice: string;
  /** As far as anyone knows this very position is still open, and no other danger tells of it. */
  isOpen(): boolean;
  /** A read that began after this moment of the steady clock has shown the account. */
  isReadSince(moment: number): boolean;
}

/** Nothing has been taken off a position yet, though it may have grown unseen. */
export const isUnreduced = (before = 0, now = 0): boolean =>
  before !== 0 && now * Math.sign(before) >= Math.abs(before);

/** Within five seconds the trader hears of an exit that can't leave; dangers are looked at each second. */
const patience = 3900;

/**
 * Runs an exit. While its request can't leave, after it came to nothing, and while nobody can see what it did or it has
 * done nothing, a line says so and what to do.
 */
export async function tellHeldExit(
  { watch }: Pick<Dangers, 'watch'>,
  { account, contract, about, advice, isOpen, isReadSince }: WantedExit,
  run: (left: () => void) => Promise<ActionResult>,
): Promise<ActionResult> {
  const begun = steadyNow();
  let isWaiting = true;
  const mayBeOpen = () => !isReadSince(begun) || isOpen();
  function tell(name: string, text: string, stands: () => boolean, since = begun): void {
    const danger = { account, name: `${name} ${contract}`, text: `${about} · ${text} ${advice}`, stands };
    watch({ ...danger, whileBusy: true, keepsTime: true }, since + patience - steadyNow());
  }
  const left = () => {
    isWaiting = false;
  };
  tell('exit', 'La fermeture n’a pas encore pu partir.', () => isWaiting && mayBeOpen());
  const result = await run(left);
  const { outcome, technical, text } = result;
  const isHeld =
    outcome === 'refused' || (isWaiting && outcome !== 'accepted' && (outcome !== 'unsent' || technical));
  left();
  if (isHeld) tell('exit', `Position NON fermée : ${text}`, mayBeOpen);
  else if (outcome !== 'unsent')
    tell(
      'sent exit',
      'Fermeture envoyée, mais la position est encore ouverte ou le compte ne peut pas être lu.',
      mayBeOpen,
      // An exit that a read could follow has just left, and needs its time.
      isReadSince(begun) ? steadyNow() : begun,
    );
  return result;
}
