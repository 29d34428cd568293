import type { AccountKey } from '../accounts/account-key';
import { sizeText } from './contract-holding';
import type { Dangers } from './dangers';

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

/** What the line on the unread position in a contract is called among its account's dangers. */
export const unreadPosition = (contract: SeenPosition['contract']): string => `unread position ${contract}`;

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
  /** The trader has taken note of these: they count anew once they have been read. */
  const noted = new Map<string, AccountKey>();
  return positions => {
    seen = new Map(positions.map(position => [nameOf(position), position]));
    for (const [name, account] of noted) if (!seen.has(name) || !isUnread(account)) noted.delete(name);
    for (const [name, { account, contract, about, quantity, reason }] of seen) {
      const text =
        `${about} · Position non lue, ${sizeText(quantity)} à la dernière lecture. ${reason}`.trim();
      if (noted.has(name) || watched.get(name) === text) continue;
      watched.set(name, text);
      const isHeld = () => seen.has(name);
      const stands = () => isHeld() && isUnread(account);
      watch(
        {
          account,
          name: unreadPosition(contract),
          text,
          isQuiet: true,
          isNews: true,
          stands,
          isComing: isHeld,
          needsNoRead: true,
          ended() {
            watched.delete(name);
            if (stands()) noted.set(name, account);
          },
        },
        0,
      );
    }
  };
}
