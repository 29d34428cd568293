import { post } from '../../feeds/zirivez/zirivez-rest';
import type { Span } from '../../market-time/types';
import { missing } from '../../shell/formats';
import { fieldsOf } from '../../shell/values/records';
import { readFailure } from '../../statistics/trades/zirivez/read-failure';
import type { RelayOrder } from '../ibkr/snapshot';
import { rithmicSide, rithmicStatus } from '../rithmic/rows';
import { orderTypes } from '../venue/order-rules';

/** One order of any broker, as the journal shows it. */
export interface OrderJournalRow {
  /** Names an IBKR order among those that are kept. */
  id?: string;
  number: number | string;
  time: number;
  account: string;
  symbol: string;
  type: string;
  status: string;
  side: string;
  quantity?: number;
  filled?: number;
  price?: number;
  /** The average price of its fills. */
  execution?: number;
  /** The time is that at which the order was first seen. */
  estimated?: boolean;
}

const typeNames = new Map<unknown, string>([
  [1, 'Limit'],
  [2, 'Market'],
  [3, 'Stop Limit'],
  [4, 'Stop'],
  [5, 'Trailing Stop'],
  [6, 'Join Bid'],
  [7, 'Join Ask'],
  ...Object.entries(orderTypes),
]);

const zirivezStatuses = new Map<unknown, string>([
  [1, 'Ouvert'],
  [2, 'Exécuté'],
  [3, 'Annulé'],
  [4, 'Expiré'],
  [5, 'Rejeté'],
  [6, 'En attente'],
]);

const ibkrStatuses = new Map([
  ['Submitted', 'Ouvert'],
  ['Filled', 'Exécuté'],
  ['Cancelled', 'Annulé'],
  ['ApiCancelled', 'Annulé'],
  ['Inactive', 'Inactif'],
  ['PreSubmitted', 'En attente'],
  ['PendingSubmit', 'En attente'],
  ['PendingCancel', 'Annulation en attente'],
]);

const sideNames = new Map<unknown, string>([
  ['BUY', 'Achat'],
  ['SELL', 'Vente'],
]);

const amount = (value: unknown) => (Number.isFinite(value) ? (value as number) : undefined);

/** What an order of the IBKR relay says itself; it has no time. */
export function ibkrRow(order: RelayOrder, symbol: string | undefined): Omit<OrderJournalRow, 'time'> {
  const status = order.status?.startsWith('Erreur IBKR') ? 'Rejeté' : order.status;
  return {
    number: order.id,
    account: `ibkr:${order.account}`,
    symbol: String(symbol || order.symbol || order.conId || missing),
    type: typeNames.get(order.type) ?? (order.type || 'Autre'),
    status: ibkrStatuses.get(status) ?? (status || missing),
    side: sideNames.get(order.side) ?? missing,
    quantity: amount(order.quantity),
    filled: amount(order.filled),
    price: amount(order.displayPrice),
    execution: amount(order.average),
    estimated: true,
  };
}

/** The row of a VevozudU order; none for one of another account, or without an id or a time. */
function zirivezRow(
  order: unknown,
  account: string,
  contractName: (id: string) => string,
): OrderJournalRow | undefined {
  const { id, accountId, contractId, creationTimestamp, type, status, side, ...rest } = fieldsOf(order);
  const time = Date.parse(String(creationTimestamp));
  if (String(accountId) !== account || !Number.isInteger(id) || !Number.isFinite(time)) return undefined;
  return {
    number: id as number,
    time,
    account,
    symbol: typeof contractId === 'string' && contractId ? contractName(contractId) : missing,
    type: typeNames.get(type) ?? 'Autre',
    status: zirivezStatuses.get(status) ?? String(amount(status) ?? missing),
    side: side === 0 ? 'Achat' : side === 1 ? 'Vente' : missing,
    quantity: amount(rest.size),
    filled: amount(rest.fillVolume),
    price: amount(rest.limitPrice ?? rest.stopPrice ?? rest.trailPrice),
    execution: amount(rest.filledPrice),
  };
}

const rithmicStatuses = { cancelled: 'Annulé', cancelling: 'Annulation en attente', refused: 'Rejeté' };

function rithmicState(text: string, filled = 0, remaining?: number): string {
  const told = rithmicStatus(text);
  if (told) return rithmicStatuses[told];
  if (filled > 0 && remaining === 0) return 'Exécuté';
  return (remaining ?? 0) > 0 ? 'Ouvert' : text || missing;
}

/** The row of a Rithmic order; none for one without a time, an id or a symbol. */
export function rithmicRow(order: unknown, account: string): OrderJournalRow | undefined {
  const { id, time, symbol, type, status, side, trail, ...rest } = fieldsOf(order);
  if (!Number.isFinite(time) || !id || !symbol) return undefined;
  const [filled, remaining] = [amount(rest.filled), amount(rest.remaining)];
  return {
    number: String(id),
    time: time as number,
    account,
    symbol: String(symbol),
    type: trail ? 'Trailing Stop' : (typeNames.get(type) ?? 'Autre'),
    status: rithmicState(String(status ?? ''), filled, remaining),
    side: sideNames.get(rithmicSide(Number(side))) ?? missing,
    quantity: amount(rest.quantity) || remaining,
    filled,
    price: amount(rest.trigger) || amount(rest.price),
    execution: amount(rest.execution),
  };
}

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

interface JournalAccount {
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

/** The connected accounts of all brokers. */
export function journalAccounts(sources: OrderSources): JournalAccount[] {
  const zirivez = sources.token ? sources.zirivez : [];
  return [
    ...zirivez.map(({ id, name }) => ({
      key: String(id),
      label: `VevozudU · ${name || `#${id}`}`,
      async read({ start, end }: Span, signal: AbortSignal) {
        const startTimestamp = new Date(start).toISOString();
        const endTimestamp = new Date(end - 1).toISOString();
        const body = { accountId: id, startTimestamp, endTimestamp };
        const { orders } = await post('/Order/search', body, sources.token, signal);
        if (!Array.isArray(orders)) throw new Error('Liste d’ordres indisponible.');
        return orders.map(order => zirivezRow(order, String(id), sources.contractName));
      },
    })),
    ...sources.ibkr.map(id => ({ key: `ibkr:${id}`, label: `IBKR · ${id}` })),
    ...sources.rithmic.map(({ key, label }) => ({
      key,
      label,
      async read({ start, end }: Span, signal: AbortSignal) {
        const orders = await sources.rithmicOrders(key, start, Math.min(end, Date.now() + 1), signal);
        return orders.map(order => rithmicRow(order, key));
      },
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
