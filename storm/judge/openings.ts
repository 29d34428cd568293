import type { BookEvent, BookOrder } from '../../desk/broker/types';
import type { Eyes } from './eyes';
import { followSpells, readEvery } from './spells';

/** A position that nobody asked for is told as soon as the broker's lists show it. */
export function judgeOpenings(eyes: Eyes) {
  const { court, now, open, held, orders, isExit, lasting, must, endanger } = eyes;
  const spells = followSpells(eyes);
  /** Each order as the book last told it. */
  const known = new Map<number, BookOrder>();
  let quantity = 0;
  /** The orders that were working when the last position ended. */
  let left = new Set<number>();
  /** The last fill that opened a position. */
  let opening:
    | { order: BookOrder; sign: number; time: number; wasLeft: boolean; isHidden: boolean }
    | undefined;
  court.book.listen(({ kind, record }: BookEvent) => {
    if (kind === 'order') known.set(record.id, record);
    if (kind !== 'execution' || record.account !== court.account || record.symbol !== court.symbol) return;
    const before = quantity;
    quantity += record.side === 'buy' ? record.size : -record.size;
    if (Math.sign(quantity) === Math.sign(before)) return;
    const { orderId } = record;
    const sign = Math.sign(quantity);
    spells.turn(sign);
    const isHidden = court.tellsOnlyLists === true && spells.isEndHidden();
    const wasLeft = left.has(orderId);
    if (quantity) opening = { order: known.get(orderId)!, sign, time: now(), wasLeft, isHidden };
    // A Market order that is about to fill was asked for as the position stood.
    const working = [...known.values()].filter(
      ({ id, status, kind }) => status === 'working' && kind !== 'market' && id !== orderId,
    );
    if (before) left = new Set(working.map(({ id }) => id));
  });
  function uncalled(): string | undefined {
    if (!opening || Math.sign(held()) !== opening.sign) return undefined;
    const { order, time, wasLeft, isHidden } = opening;
    if (order.protects || wasLeft || isExit(order)) endanger();
    // Whoever protects the position knows of it.
    const isProtected = court.intents.some(
      ({ kind, time: asked, results }) =>
        kind === 'protection' && asked > time && results.some(({ outcome }) => outcome === 'accepted'),
    );
    if (isProtected) return undefined;
    if (isHidden && (order.protects || wasLeft)) return undefined;
    if (order.protects) return `the ${order.kind} of an old bracket`;
    if (wasLeft) return 'an order that an ended position left';
    return isExit(order) ? 'an exit' : undefined;
  }
  return () => {
    spells.look();
    const cause = uncalled();
    const isListed = Math.sign(court.listed()) === opening?.sign;
    const isClosing = orders().some(({ kind }) => kind === 'market');
    // What a window still shows of the position before is no news of this one.
    const isRead = open().some(window => window.shown() === held());
    const isReadable = isRead || !court.isUnreadable();
    const listed = lasting('opened', cause && isListed && isReadable && !isClosing);
    const read = lasting('opened and read', listed && isRead);
    must('opened', listed && Math.min(read ?? now(), listed + readEvery), `${cause} opened ${held()}`);
  };
}
