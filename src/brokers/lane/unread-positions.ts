import type { AccountKey } from '../../trading/accounts/account-key';
import type { Dangers } from '../../trading/dangers/dangers';
import { sizeText } from './held-elsewhere';

/** A position that the last good read has shown. */
export interface SeenPosition {
  account: AccountKey;
  contract: number | string;
  /** The account and the contract in words. */
  about: string;
  quantity: number;
  /** Why it can't be read; it counts only while that is so. */
  reason: string;
}

const nameOf = ({ account, contract }: SeenPosition) => `${account} ${contract}`;

/**
 * Makes what keeps the open positions of accounts in sight that can't be read any more: the chart would look flat. Their
 * orders work at the broker, so nothing rings. It wants the positions again and again, the last ones for as long as there
 * are no newer.
 */
export function followUnreadPositions(
  { watch }: Pick<Dangers, 'watch'>,
  isUnread: (account: AccountKey) => boolean,
): (positions: readonly SeenPosition[]) => void {
  let seen = new Map<string, SeenPosition>();
  const watched = new Map<string, string>();
  return positions => {
    seen = new Map(positions.map(position => [nameOf(position), position]));
    for (const [name, { account, contract, about, quantity, reason }] of seen) {
      const text =
        `${about} · Position non lue, ${sizeText(quantity)} à la dernière lecture. ${reason}`.trim();
      if (watched.get(name) === text) continue;
      watched.set(name, text);
      const isHeld = () => seen.has(name);
      const danger = { account, name: `unread position ${contract}`, text, isQuiet: true, whileBusy: true };
      watch(
        {
          ...danger,
          stands: () => isHeld() && isUnread(account),
          isComing: isHeld,
          needsNoRead: true,
          ended: () => void watched.delete(name),
        },
        0,
      );
    }
  };
}
