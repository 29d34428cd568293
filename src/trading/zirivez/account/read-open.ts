import { post } from '../../../feeds/zirivez/zirivez-rest';
import { networkTimeout } from '../../../shell/net/network-timeout';
import { steady } from '../../../shell/steady-clock';
import { after } from '../../../shell/worker-clock';
import { askTwice } from '../../ask-twice';
import type { ZirivezOrder, ZirivezPosition } from '../../types';
import { positionOn } from '../records';
import type { ZirivezInventory, ZirivezScope } from '../types';
import { notePositions, noteRead } from './open-now';
import type { Core } from './state';
import { underSession } from './under-session';

/** Body included, and on a clock that a hidden page keeps: an exit may be waiting for this request. */
const requestLimit = 12_000;

/** Gives a request's reply, or fails once it is overdue. */
export async function inTime<Reply>(request: Promise<Reply>, limit = requestLimit): Promise<Reply> {
  let cancel = () => {};
  const late = new Promise<never>((_, reject) => {
    cancel = after(limit, () => reject(networkTimeout()));
  });
  try {
    return await Promise.race([request, late]);
  } finally {
    cancel();
  }
}

/** The rows of a reply's list that belong to an account. */
export function rowsOf<Row extends { accountId: number }>(list: unknown[], accountId: number): Row[] {
  return (list as (Row | null)[]).filter((row): row is Row => row?.accountId === accountId);
}

/** Reads the open orders and positions. `onPositions` hears of the positions without waiting for the orders. */
export async function readOpen(
  core: Core,
  scope: ZirivezScope,
  signal?: AbortSignal,
  onPositions?: (positions: ZirivezPosition[]) => void,
): Promise<ZirivezInventory> {
  const { accountId } = core;
  const contractId = scope.contract.id;
  const startedAt = Date.now();
  const begunAt = performance.now();
  async function search<Row extends { accountId: number }>(path: string, field: string): Promise<Row[]> {
    const { token } = scope;
    const ask = (end: AbortSignal) =>
      inTime(underSession(core, token, post(path, { accountId }, token, end)));
    const reply = await askTwice(ask, signal);
    const list = reply[field];
    if (!Array.isArray(list)) throw new Error('Les ordres et positions VevozudU sont illisibles.');
    return rowsOf<Row>(list, accountId);
  }
  const [accountOrders, accountPositions] = await Promise.all([
    search<ZirivezOrder>('/Order/searchOpen', 'orders'),
    search<ZirivezPosition>('/Position/searchOpen', 'positions').then(positions => {
      notePositions(core, positions, begunAt);
      onPositions?.(positions);
      return positions;
    }),
  ]);
  signal?.throwIfAborted();
  const read = {
    orders: accountOrders.filter(order => order.contractId === contractId && Number.isInteger(order.id)),
    accountOrders,
    position: positionOn(accountPositions, contractId),
    accountPositions,
    startedAt,
    begun: steady(begunAt),
    observedAt: Date.now(),
  };
  // VevozudU answers again: the view needn't sit out the rest of its pause.
  if (core.connection?.scope === scope) core.connection.cooldown = 0;
  noteRead(core, read, begunAt);
  core.after.observed(read, begunAt);
  return read;
}
