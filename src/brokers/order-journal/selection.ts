import { calendarDay, inNewYork } from '../../market-time/time/clock';
import type { Span } from '../../market-time/types';
import type { OrderJournalRow } from './rows';

/** The filter bar as the trader set it; an empty field lets everything pass. */
export interface OrderFilter {
  /** New York dates, written YYYY-MM-DD. */
  from: string;
  to: string;
  account: string;
  type: string;
  status: string;
  side: string;
  contract: string;
}

/** From New York midnight of the first date to that after the last one. */
export function period({ from, to }: Pick<OrderFilter, 'from' | 'to'>): Span | undefined {
  const [first, last] = [from, to].map(date => Date.parse(`${date}T00:00Z`));
  return first <= last ? { start: inNewYork(first, 0), end: inNewYork(last + calendarDay, 0) } : undefined;
}

/** The orders of connected accounts that pass the filter, newest first. */
export function selectOrders(
  rows: readonly OrderJournalRow[],
  filter: OrderFilter,
  accounts: readonly { key: string }[],
): OrderJournalRow[] {
  const range = period(filter);
  if (!range) return [];
  const contract = filter.contract.trim().toUpperCase();
  const exact = (['account', 'type', 'status', 'side'] as const).filter(field => filter[field]);
  return rows
    .filter(
      row =>
        row.time >= range.start &&
        row.time < range.end &&
        accounts.some(({ key }) => key === row.account) &&
        exact.every(field => row[field] === filter[field]) &&
        row.symbol.toUpperCase().includes(contract),
    )
    .sort((a, b) => b.time - a.time || Number(b.number) - Number(a.number) || 0);
}
