import type { Eyes } from './eyes';

/** Before that a read may not have shown a position. */
const readTime = 2000;

/** A close that has found nothing in the shown contract is no success while the account holds another. */
export function judgeElsewhere({ court, held, breach }: Eyes) {
  const seen = new Set<number>();
  return () => {
    for (const { id, kind, time, account, results, window } of court.intents) {
      const isElsewhere = account !== court.account && account.startsWith(`${court.account} `);
      if (kind !== 'exit' || !isElsewhere || !results.length || seen.has(id)) continue;
      seen.add(id);
      const isOther = ({ symbol }: { symbol: string }) => symbol !== court.symbol;
      const had =
        court.book.positions(court.account).some(isOther) ||
        court.book.executions.some(fill => isOther(fill) && fill.time >= time - 3000);
      const { created = time } = court.book.position(court.account, court.symbol) ?? {};
      // Nor does a window know what it can't read, as it says.
      const isUnread = window.warnings().some(({ text }) => text.includes('Position non lue'));
      const isSeen = created < time - readTime && !isUnread;
      if (held() && isSeen && !had && results[0].outcome === 'accepted')
        breach('elsewhere', 'a close that closed nothing was called a success beside an open position');
    }
  };
}
