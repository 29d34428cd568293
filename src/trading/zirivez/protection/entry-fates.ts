import { post } from '../../../feeds/zirivez/zirivez-rest';
import { steadyNow } from '../../../shell/steady-clock';
import type { EntryFates, Fate, StoppedEntry } from '../../dangers/entry-stop';
import type { ZirivezOrder } from '../../types';
import { inTime, rowsOf } from '../account/read-open';
import type { Core } from '../account/state';
import { clockDoubt } from '../account/stats';
import { underSession } from '../account/under-session';
import { hasEnded } from '../orders/sent-orders';

/** By VevozudU's statuses: working, filled, cancelled, expired, rejected. */
const fates: Record<number, Fate> = { 1: 'works', 2: 'filled', 3: 'cancelled', 4: 'cancelled', 5: 'refused' };

const fateOf = ({ status = 1, fillVolume }: ZirivezOrder): Fate =>
  fillVolume ? 'filled' : (fates[status] ?? 'works');

/** Asks VevozudU what has become of an entry and of the stops behind it. Orders are numbered as they come. */
export async function entryFates(core: Core, { id, contract, side, at }: StoppedEntry): Promise<EntryFates> {
  const { connection, accountId } = core;
  if (!connection) return { stops: [] };
  const told = core.toldOrders.get(Number(id))?.order;
  // It has opened nothing that was to have a stop.
  if (told && hasEnded(told)) return { entry: 'cancelled', stops: [] };
  const now = Date.now();
  const span = {
    startTimestamp: new Date(now - (steadyNow() - at) - clockDoubt).toISOString(),
    endTimestamp: new Date(now + clockDoubt).toISOString(),
  };
  const { token } = connection.scope;
  const request = post('/Order/search', { accountId, ...span }, token, connection.ended.signal);
  const { orders } = await inTime(underSession(core, token, request));
  const rows = rowsOf<ZirivezOrder>(Array.isArray(orders) ? orders : [], accountId);
  const entry = rows.find(order => order.id === id);
  const stops = rows.filter(
    order =>
      order.id > Number(id) &&
      order.contractId === contract &&
      order.side === (side > 0 ? 1 : 0) &&
      [3, 4, 5].includes(order.type),
  );
  return { entry: entry && fateOf(entry), stops: stops.map(fateOf) };
}
