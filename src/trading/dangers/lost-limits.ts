import { steadyNow } from '../../shell/steady-clock';
import type { AccountKey } from '../accounts/account-key';
import { lastGuarded, limitPatience } from '../risk/limits/last-guarded';
import type { Dangers } from './dangers';

/** An account whose limits close its positions, as long as its relay can be reached. */
export interface GuardedAccount {
  account: AccountKey;
  /** What the trader reads once nobody watches his position. */
  text: string;
  /** The trader still counts on the watch. */
  isWanted(): boolean;
  isReached(): boolean;
  /** When its last good read began, by the steady clock: a relay that falls silent is missed only later. */
  lastRead(): number;
  /** Limits guard what the account holds, or may hold by now: an order that the last read doesn't know may have filled. */
  isGuarded(): boolean;
}

/** Says that limits have nobody who watches them. `isOpen`: the last read shows what they were to close. */
export function unwatchedText(isOpen: boolean, advice: string): string {
  const held = isOpen ? 'la position ouverte' : 'une position que cette page ne voit pas';
  return `Limites de risque NON surveillées : elles ne fermeront pas ${held}. ${advice}`;
}

/** Dangers are looked at each second. */
const lookEvery = 1000;

/**
 * Makes what looks after the watched accounts again and again, and has the end of a watch told that nobody ended. One that
 * the trader leaves, and takes up again later, begins anew.
 */
export function createLostLimits({ watch }: Pick<Dangers, 'watch'>) {
  /** When a guarded position was last seen. */
  const seenAt = new Map<AccountKey, number>();

  function look({ account, text, isWanted, isReached, isGuarded, lastRead }: GuardedAccount): void {
    const reach = { isWanted: isWanted(), isReached: isReached(), isGuarded: isGuarded() };
    const now = steadyNow();
    const seen = reach.isReached ? Math.min(now, lastRead()) : now;
    const since = lastGuarded(seenAt.get(account) ?? (reach.isGuarded ? now : undefined), reach, seen);
    if (since === undefined) seenAt.delete(account);
    else seenAt.set(account, since);
    if (since === undefined || reach.isReached) return;
    const stands = () => isWanted() && !isReached();
    watch(
      { account, name: 'unwatched', text, stands, needsNoRead: true },
      since + limitPatience - lookEvery - now,
    );
  }

  return (watched: readonly GuardedAccount[]): void => {
    for (const key of seenAt.keys()) if (!watched.some(({ account }) => account === key)) seenAt.delete(key);
    for (const one of watched) look(one);
  };
}
