import { globexSession } from '../../src/market-time/time/clock';
import { marketOrder } from './asked-order';
import { type Eyes, patience } from './eyes';

/** For how many ms a new window doesn't know its account yet. */
const start = 3000;
/** How long a position may take to show. */
const listLag = 6000;

/** An exit that the trader asks for leaves. */
export function judgeExits({ court, now, held, orders, lasting, must, breach }: Eyes) {
  return () => {
    const size = held();
    const { created = 0 } = court.book.position(court.account, court.symbol) ?? {};
    const isClosing = orders().some(({ kind }) => kind === 'market');
    if (!size || isClosing) return;
    const { arrivals } = court;
    const sent = arrivals.findLast(({ exits }) => exits)?.time ?? -Infinity;
    // The repetition of a request that the broker knows does nothing for a position that came later.
    const last = arrivals.findLast(
      ({ exits, tag }, index) =>
        exits && (tag === undefined || arrivals.findIndex(other => other.tag === tag) === index),
    );
    const asked = court.intents.filter(
      ({ kind, time, held: then, shown, window, account, order }) =>
        kind === 'exit' &&
        // The opposite Market button is the exit from the side that the window shows, and from no other.
        !(order && shown && Math.sign(shown) !== Math.sign(size)) &&
        account === court.account &&
        time > Math.max(last?.time ?? -Infinity, shown ? created - 1 : created + listLag) &&
        Math.sign(then) === Math.sign(size) &&
        // Whoever protects a position after his exit knows that it is still open.
        !court.intents.some(later => later.kind === 'protection' && later.time > time) &&
        window.owner.alive &&
        time > window.openedAt + start,
    );
    must('exit', asked[0]?.time, 'an exit that was asked for hasn’t left');
    // The first click may insist on a read; the next, which isn't lost on one that still runs, no longer does.
    // A part of the position leaves only on a read: the rest could have gone meanwhile.
    const [first, ...later] = asked.filter(
      intent =>
        intent.shown === size &&
        intent.time > sent &&
        (marketOrder(intent)?.size ?? Number.POSITIVE_INFINITY) >= Math.abs(size),
    );
    const again = later.find(
      ({ window, time }) =>
        window === first.window && time >= Math.min(first.answeredAt ?? Infinity, first.time + patience),
    );
    // Filled after the close, an order against the position would open the other side.
    const isUnsafe = court.intents.some(
      ({ order, results }) => order && !results.length && (order.startsWith('BUY') ? size < 0 : size > 0),
    );
    const mayLeave = court.closesBlindly && !isUnsafe && globexSession(now()).open;
    const since = lasting('stuck', mayLeave && again);
    if (since && now() - Math.max(since, again!.time) > patience)
      breach('stuck', 'an exit hasn’t left at the second click, though it could');
  };
}
