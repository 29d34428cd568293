import { post } from '../../feeds/zirivez/zirivez-rest';
import type { Span } from '../../market-time/types';
import { readFailure } from '../../statistics/trades/zirivez/read-failure';
import { type OrderJournalRow, rithmicRow, zirivezRow } from './rows';

/** The connected accounts, and how their orders are read. */
export interface OrderSources {
  token?: string;
  zirivez: readonly { id: number; name?: string }[];
  ibkr: readonly string[];
  /** Has the next snapshot come at once: a relay that nobody trades on is read seldom. */
  pollIbkr(): void;
  rithmic: readonly { key: string; label: string }[];
  rithmicOrders(key: string, start: number, end: number, signal: AbortSignal): Promise<readonly unknown[]>;
  contractName(id: string): string;
}

/** One account of the journal. */
export interface JournalAccount {
  key: string;
  label: string;
  /** Absent where nothing can be asked for. */
  read?(range: Span, signal: AbortSignal): Promise<(OrderJournalRow | undefined)[]>;
}

/** What a fetch brought, and what it says of the accounts that failed. */
export interface FetchedOrders {
  rows: OrderJournalRow[];
  failures: string;
}

async function zirivezOrders(sources: OrderSources, accountId: number, range: Span, signal: AbortSignal) {
  const startTimestamp = new Date(range.start).toISOString();
  const endTimestamp = new Date(range.end - 1).toISOString();
  const body = { accountId, startTimestamp, endTimestamp };
  const { orders } = await post('/Order/search', body, sources.token, signal);
  if (!Array.isArray(orders)) throw new Error('Liste d’ordres indisponible.');
  return orders.map(order => zirivezRow(order, String(accountId), sources.contractName));
}

async function rithmicOrders(sources: OrderSources, key: string, { start, end }: Span, signal: AbortSignal) {
  const orders = await sources.rithmicOrders(key, start, Math.min(end, Date.now() + 1), signal);
  return orders.map(order => rithmicRow(order, key));
}

/** The connected accounts of all brokers. */
export function journalAccounts(sources: OrderSources): JournalAccount[] {
  const zirivez = sources.token ? sources.zirivez : [];
  return [
    ...zirivez.map(({ id, name }) => ({
      key: String(id),
      label: `VevozudU · ${name || `#${id}`}`,
      read: (range: Span, signal: AbortSignal) => zirivezOrders(sources, id, range, signal),
    })),
    ...sources.ibkr.map(id => ({ key: `ibkr:${id}`, label: `IBKR · ${id}` })),
    ...sources.rithmic.map(({ key, label }) => ({
      key,
      label,
      read: (range: Span, signal: AbortSignal) => rithmicOrders(sources, key, range, signal),
    })),
  ];
}

/** Asks all accounts at once; one that fails is named and hides none of the others. */
export async function fetchOrders(
  accounts: readonly JournalAccount[],
  range: Span,
  signal: AbortSignal,
): Promise<FetchedOrders> {
  const answers = await Promise.allSettled(accounts.map(({ read }) => read?.(range, signal) ?? []));
  const failures = answers.flatMap((answer, index) => {
    const text = answer.status === 'rejected' && readFailure(answer.reason);
    return text ? `${accounts[index].label} · ${text}` : [];
  });
  const rows = answers.flatMap(answer => (answer.status === 'fulfilled' ? answer.value : []));
  return { rows: rows.filter(row => row !== undefined), failures: failures.join(' | ') };
}
