import type { Eyes } from './eyes';

/** Where an account's limits can't be watched, the trader hears of it this much later. */
const patience = 10_300;

/** A reached loss limit closes the position, and caps hold. */
export function judgeLimits({ court, open, held, orders, lasting, must, breach }: Eyes) {
  /** A window that runs has seen the position, or has sent the entry that opened it. */
  const isKnown = () =>
    open().some(
      window =>
        window.shown() ||
        court.intents.some(
          ({ kind, results, window: own }) => own === window && kind === 'entry' && results.length > 0,
        ),
    );
  return () => {
    const { daily, contracts } = court.rules;
    const size = held();
    if (daily) {
      const loss = -(court.book.dayResult(court.account) + court.book.openPnl(court.account));
      const isClosing = orders().some(({ kind }) => kind === 'market');
      const stands = lasting('limit', size && loss >= daily && !isClosing);
      must('limit', stands, `the daily limit is reached with a loss of ${Math.round(loss)}`, patience);
      must(
        'unread',
        lasting('unread', size && isKnown() && court.isUnreadable()),
        'the limits of an open position can’t be read',
        patience,
      );
    }
    const isRepeated = court.arrivals.some(
      ({ tag }, index) => tag && court.arrivals.findIndex(other => other.tag === tag) !== index,
    );
    if (contracts && Math.abs(size) > contracts && !isRepeated)
      breach('cap', `${size} contracts under a cap of ${contracts}`);
  };
}
