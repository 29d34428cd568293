import { ibkrAccountId } from '../../../trading/accounts/account-key';
import type { EntryFates, Fate, StoppedEntry } from '../../../trading/dangers/entry-stop';
import { type IbkrRelaySnapshot, isEndedOrder, type RelayOrder } from '../snapshot';

/** TWS has lost sight of these, or says that they traded. */
const traded = ['Filled', 'Absent des ordres ouverts TWS'];

/** Whether TWS has refused an order that its relay had accepted. */
export const isRefused = ({ status }: Pick<RelayOrder, 'status'>): boolean =>
  status === 'Inactive' || status.startsWith('Erreur IBKR');

/** What has become of an order, as far as TWS tells. */
export function fateOf({ filled, status }: RelayOrder): Fate {
  if (filled || traded.includes(status)) return 'filled';
  if (isRefused({ status })) return 'refused';
  return isEndedOrder(status) ? 'cancelled' : 'works';
}

/** What has become of an entry and of the stops behind it. Orders are numbered as they come. */
export function entryFates(
  snapshot: IbkrRelaySnapshot | undefined,
  { account, contract, side, id }: StoppedEntry,
): EntryFates {
  const rows = snapshot?.orders?.filter(row => row.account === ibkrAccountId(account) && !row.preview) ?? [];
  const entry = rows.find(row => row.id === id);
  const later = rows.filter(row => row.id > Number(id) && String(row.conId) === contract);
  const isEntering = (row: RelayOrder) => row.side === (side > 0 ? 'BUY' : 'SELL');
  const stops = later.filter(row => !isEntering(row) && !['LMT', 'MKT'].includes(row.type));
  // Each contract of an entry is an order of its own: the first may be cancelled, and another fill.
  const hasFilled = later.some(row => row.entryBracket && isEntering(row) && fateOf(row) === 'filled');
  const fate = entry && (hasFilled ? 'filled' : fateOf(entry));
  // Its stops were placed with it: that TWS has lost sight of them isn't a refusal.
  return { entry: fate === 'filled' && !stops.length ? undefined : fate, stops: stops.map(fateOf) };
}
