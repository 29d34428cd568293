import { missing } from '../../shell/formats';
import { fieldsOf } from '../../shell/values/records';
import type { RelayOrder } from '../ibkr/snapshot';
import { rithmicSide, rithmicStatus } from '../rithmic/rows';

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
  ['LMT', 'Limit'],
  ['MKT', 'Market'],
  ['STP', 'Stop'],
  ['STP LMT', 'Stop Limit'],
  ['TRAIL', 'Trailing Stop'],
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
export function zirivezRow(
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
