import { type Eyes, patience } from './eyes';

/** Before that a read may not have shown a position. */
const readTime = 2000;

/** A close that has found nothing in the shown contract is no success while the account holds another. */
export function judgeElsewhere({ court, now, held, breach }: Eyes) {
  const seen = new Set<number>();
  return () => {
    for (const { id, kind, time, account, results, window } of court.intents) {
      const isElsewhere = account !== court.account && account.startsWith(`${court.account} `);
      // Until then it may still be told that nobody can see what the close did.
      const isOver = results.length && now() >= time + patience;
      if (kind !== 'exit' || !isElsewhere || !isOver || seen.has(id)) continue;
      seen.add(id);
      const isOther = ({ symbol }: { symbol: string }) => symbol !== court.symbol;
      const had =
        court.book.positions(court.account).some(isOther) ||
        court.book.executions.some(fill => isOther(fill) && fill.time >= time - 3000);
      const { created = time } = court.book.position(court.account, court.symbol) ?? {};
      // Nor does a window know what it can't read, as it says.
      const isUnread = window
        .warnings()
        .some(({ text }) => /Position non lue|ne peut pas être lu/.test(text));
      const isSeen = created < time - readTime && !isUnread;
      if (held() && isSeen && !had && results[0].outcome === 'accepted')
        breach('elsewhere', 'a close that closed nothing was called a success beside an open position');
    }
  };
}
