/*
 * Gathers an account's orders over a period by asking the relay for one week after another, then
 * adds the working orders from the last known snapshot that the relay didn't list.
 */
import { RelayError } from '../../../feeds/relays/relay-error';
import { calendarDay } from '../../../market-time/time/clock';
import type { AccountKey } from '../../../trading/accounts/account-key';
import type { RithmicOrderRow } from '../rows';
import type { RithmicState, TradingConnection } from './state';

const span = 7 * calendarDay;

/** Makes the reader of an account's orders in [start, end), the working ones too. */
export const createOrderHistory =
  (connection: TradingConnection, state: RithmicState) =>
  async (key: AccountKey, start: number, end: number, signal?: AbortSignal): Promise<RithmicOrderRow[]> => {
    let rows: RithmicOrderRow[] = [];
    // Ten days take two requests, of seven and three days. An empty period takes none.
    for (let from = start; from < end; from += span) {
      const { orders } = await connection.orders(key, from, Math.min(end, from + span), signal);
      // One unusable reply fails the whole read, so a gap never passes for a complete history.
      if (!Array.isArray(orders)) throw new RelayError('Historique des ordres Rithmic indisponible.');
      rows = rows.concat(orders);
    }
    const listed = new Set(rows.map(({ id }) => id));
    // An order without a time becomes NaN, fails both comparisons and is left out.
    const working = (state.read(key)?.orders ?? [])
      .map(({ row }) => ({ ...row, status: 'Ouvert' }))
      .filter(({ id, time = Number.NaN }) => time >= start && time < end && !listed.has(id));
    return [...rows, ...working];
  };
