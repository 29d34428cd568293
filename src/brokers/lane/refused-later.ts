import type { AccountKey } from '../../trading/accounts/account-key';
import { type ActionResult, refused } from '../../trading/action-result';
import type { Dangers } from './dangers';

/** An order that the broker has refused after its relay had accepted it. */
export interface LateRefusal {
  account: AccountKey;
  id: number | string;
  /** The account and the contract in words. */
  about: string;
  /** In the broker's words. */
  reason: string;
  /** It was to protect a position, which is without it. */
  protects?: 'TP' | 'SL';
  /** It was to close a position, which is told for itself as long as it is open. */
  closes?: boolean;
}

/**
 * Takes back the answer that an order was accepted with. The next answer would take its place, so a line stays until
 * the trader has put it away.
 */
export function tellLateRefusal(
  { watch }: Pick<Dangers, 'watch'>,
  report: (result: ActionResult) => void,
  { account, id, about, reason, protects, closes }: LateRefusal,
): void {
  const text = `${protects ? `Le ${protects}` : 'L’ordre'} #${id} n’est pas en place : ${reason}`;
  const line = { account, name: `refused ${id}`, text: `${about} · ${text}`, stands: () => true };
  if (!closes) watch({ ...line, whileBusy: true, isNews: true, isQuiet: !protects }, 0);
  // The trader is at something else by now: no dialog may open over it.
  report(refused(text, { reviewed: true }));
}
