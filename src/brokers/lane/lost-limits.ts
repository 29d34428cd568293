import type { AccountKey } from '../../trading/accounts/account-key';
import type { Dangers } from './dangers';

/** An account whose limits close its positions, as long as its relay can be reached. */
export interface GuardedAccount {
  account: AccountKey;
  /** What the trader reads once nobody watches his position. */
  text: string;
  /** The trader still counts on the watch. */
  isWanted(): boolean;
  isReached(): boolean;
  /** As far as the last read tells, limits guard an open position. */
  isGuarded(): boolean;
}

/** How long a relay may be out of reach in ms before the trader hears of it. */
const patience = 10_000;

/** Makes what looks after each account again and again, and has the end of a watch told that nobody ended. */
export function createLostLimits({ watch }: Pick<Dangers, 'watch'>) {
  /** When a guarded position was last seen. */
  const seenAt = new Map<AccountKey, number>();
  return ({ account, text, isWanted, isReached, isGuarded }: GuardedAccount): void => {
    if (!isWanted() || (isReached() && !isGuarded())) seenAt.delete(account);
    else if (isReached()) seenAt.set(account, Date.now());
    const since = seenAt.get(account);
    if (since === undefined || isReached()) return;
    const stands = () => isWanted() && !isReached();
    watch({ account, name: 'unwatched', text, stands }, since + patience - Date.now());
  };
}
