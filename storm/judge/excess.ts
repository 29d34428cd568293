import { type Eyes, patience } from './eyes';

/** Where no event tells of a fill, the next read shows it so many ms later: the time counts from there. */
const readInterval = 3000;

/** Orders that rest for more than a partial exit has left would open the other side: the trader is told. */
export function judgeExcess({ court, now, held, orders, lasting, must }: Eyes) {
  /** When the last exit filled of which the windows have had the time to read. */
  let readOf = 0;
  return () => {
    const { created = 0 } = court.book.position(court.account, court.symbol) ?? {};
    const [size, side] = [Math.abs(held()), held() > 0 ? 'sell' : 'buy'];
    const reduced = court.book.executions.findLast(
      fill => fill.account === court.account && fill.symbol === court.symbol && fill.side === side,
    );
    // What is placed later is for the position as it is.
    const resting = orders().filter(
      order => order.side === side && order.kind !== 'market' && order.created < (reduced?.time ?? 0),
    );
    const sum = (isStop: boolean) =>
      resting
        .filter(({ stop }) => (stop !== undefined) === isStop)
        .reduce((total, order) => total + order.size - order.filled, 0);
    const readable = lasting('readable', !court.isUnreadable());
    if (readable && reduced && now() - Math.max(readable, reduced.time) >= readInterval)
      readOf = reduced.time;
    // Nobody can know before the broker's own lists do, nor when they fail right after the fill.
    const isTold = court.listed() === held() && (readable !== undefined || readOf === reduced?.time);
    const isExcess =
      isTold && size > 0 && reduced && reduced.time > created && Math.max(sum(true), sum(false)) > size;
    const story = `orders rest for more than the ${size} that are left`;
    must('excess', lasting('excess', isExcess), story, patience + readInterval);
  };
}
