import type { Eyes } from './eyes';

/** A close that has found nothing in the shown contract is no success while the account holds another. */
export function judgeElsewhere({ court, held, breach }: Eyes) {
  const seen = new Set<number>();
  return () => {
    for (const { id, kind, time, account, results } of court.intents) {
      const isElsewhere = account !== court.account && account.startsWith(`${court.account} `);
      if (kind !== 'exit' || !isElsewhere || !results.length || seen.has(id)) continue;
      seen.add(id);
      const isOther = ({ symbol }: { symbol: string }) => symbol !== court.symbol;
      const had =
        court.book.positions(court.account).some(isOther) ||
        court.book.executions.some(fill => isOther(fill) && fill.time >= time - 3000);
      if (held() && !had && results[0].outcome === 'accepted')
        breach('elsewhere', 'a close that closed nothing was called a success beside an open position');
    }
  };
}
