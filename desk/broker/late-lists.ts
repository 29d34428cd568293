/*
 * Queues the book's events with the time they were told, and moves those that are due into the
 * lists whenever the returned function is called. Each call returns the same lists, updated in
 * place.
 */
import type { Book } from './book';
import type { BookEvent, BookOrder, BookPosition, Execution } from './types';

/** A book as a broker's lists show it: each kind of change only after its lag, in ms. */
export function followLate(book: Book, lag: (kind: BookEvent['kind']) => number) {
  let waiting: { time: number; event: BookEvent }[] = [];
  const lists = {
    orders: new Map<number, BookOrder>(),
    positions: new Map<number, BookPosition>(),
    executions: [] as Execution[],
    balances: new Map([...book.accounts.values()].map(({ id, balance }) => [id, balance])),
  };
  book.listen(event => waiting.push({ time: book.market.now(), event }));

  function show({ kind, record }: BookEvent): void {
    if (kind === 'order') lists.orders.set(record.id, record);
    else if (kind === 'execution') lists.executions.push(record);
    else if (kind === 'account') lists.balances.set(record.id, record.balance);
    else if (record.quantity) lists.positions.set(record.id, record);
    else lists.positions.delete(record.id);
  }

  return () => {
    // Fills up to now must join the queue first, or a kind without lag would show them one call
    // late.
    book.advance();
    const now = book.market.now();
    // With a lag of 500, an event told at 1000 shows from 1500 on.
    waiting = waiting.filter(({ time, event }) => {
      const due = time + lag(event.kind) <= now;
      if (due) show(event);
      return !due;
    });
    return lists;
  };
}
