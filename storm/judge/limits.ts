import { globexSession } from '../../src/market-time/time/clock';
import type { ActionResult } from '../../src/trading/action-result';
import type { Eyes } from './eyes';

/** Where an account's limits can't be watched, the trader hears of it this much later. */
const patience = 10_300;

/** The trader was told that his order is or may be at the broker. */
const hasLeft = ({ outcome }: ActionResult) => outcome === 'accepted' || outcome === 'unknown';

/** A reached loss limit closes the position, and caps hold. */
export function judgeLimits({ court, now, open, held, orders, isExit, lasting, must, breach }: Eyes) {
  /** A window that runs has seen the position, or has been there since the entry that opened it left from any of them. */
  const isKnown = () =>
    open().some(
      window =>
        window.shown() ||
        court.intents.some(
          ({ kind, results, time, account, window: own }) =>
            (own === window || time >= window.openedAt) &&
            account === court.account &&
            kind === 'entry' &&
            results.some(hasLeft),
        ),
    );
  let seen = 0;
  /** An exit has traded beside another order: what that opens is told for itself. */
  let isCrossed = false;
  /** The day whose limit has closed the position. */
  let spentOn: number | undefined;
  /** Nothing closes by itself what no limit has ended: not the trader's last click, nor a stop of the page. */
  function judgeOwnCloses(daily: number, loss: number): void {
    const isQuiet = court.intents.every(({ time }) => now() - time > 20_000);
    const isOwn = court.arrivals.slice(seen).some(({ exits }) => exits);
    if (isOwn && isQuiet && loss < daily && !open().some(window => window.localStop()))
      breach('needless', `a position was closed by itself with a loss of ${Math.round(loss)}`);
  }
  return () => {
    const { daily, contracts, isOnce } = court.rules;
    const size = held();
    const { date: today, open: isOpen } = globexSession(now());
    if (daily) {
      const loss = -(court.book.dayResult(court.account) + court.book.openPnl(court.account));
      judgeOwnCloses(daily, loss);
      const isClosing = orders().some(({ kind }) => kind === 'market');
      // A limit that doesn't block closes what is open once a day: the trader may trade on.
      if (isOnce && loss >= daily && !size) spentOn = today;
      const isDue = isOpen && size && loss >= daily && !isClosing && spentOn !== today;
      // What nobody can have read is told for itself, as long as somebody knows of the position.
      const stands = lasting('limit', isDue && (isKnown() || !court.isUnreadable()));
      // Once the account can be read again, the limit has its time to act.
      const readable = lasting('readable', !court.isUnreadable());
      const from = stands && Math.max(stands, readable ?? stands);
      must('limit', from, `the daily limit is reached with a loss of ${Math.round(loss)}`, patience);
      const isUnread = isOpen && isKnown() && court.isUnreadable();
      // Another position is another danger.
      const long = lasting('unread long', size > 0 && isUnread);
      const short = lasting('unread short', size < 0 && isUnread);
      must('unread', long ?? short, 'the limits of an open position can’t be read', patience);
    }
    seen = court.arrivals.length;
    const isRepeated = court.arrivals.some(
      ({ tag }, index) => tag && court.arrivals.findIndex(other => other.tag === tag) !== index,
    );
    const trading = orders().filter(({ kind }) => kind === 'market');
    const isUnsettled = size !== 0 || trading.length > 0;
    isCrossed = isUnsettled && (isCrossed || (trading.length > 1 && trading.some(isExit)));
    if (contracts && Math.abs(size) > contracts && !isRepeated && !isCrossed)
      breach('cap', `${size} contracts under a cap of ${contracts}`);
  };
}
