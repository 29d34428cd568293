import type { ZirivezPosition, ZirivezTrade } from '../../types';
import { positionOn, signedFill, signedSize } from '../records';

/** An execution that only opens or adds has no result. */
const isOpening = ({ profitAndLoss }: ZirivezTrade) => profitAndLoss === null;

/**
 * The executions on a contract that have turned its position: each has closed one and opened the next. None while the
 * lists and the executions are of different moments.
 */
function turningFills(fills: readonly ZirivezTrade[], position: ZirivezPosition | undefined): ZirivezTrade[] {
  const newest = fills.toSorted(
    (a, b) => Date.parse(b.creationTimestamp ?? '') - Date.parse(a.creationTimestamp ?? '') || b.id - a.id,
  );
  const turning: ZirivezTrade[] = [];
  let held = signedSize(position);
  for (const fill of newest) {
    const size = signedFill(fill);
    const before = held - size;
    if (isOpening(fill) !== before * size >= 0) return [];
    if (!isOpening(fill) && held * size > 0) turning.push(fill);
    held = before;
  }
  return turning;
}

/** The time of the first fill of each order that has opened a position, added to one or turned one. */
export function entryTimes(
  executions: readonly ZirivezTrade[],
  positions: readonly ZirivezPosition[],
): Map<number, number> {
  const fills = executions.filter(({ voided }) => !voided);
  const contracts = [...new Set(fills.map(({ contractId }) => contractId))];
  const turning = contracts.flatMap(id =>
    turningFills(
      fills.filter(({ contractId }) => contractId === id),
      positionOn(positions, id),
    ),
  );
  const entries = new Map<number, number>();
  for (const { orderId, creationTimestamp } of [...fills.filter(isOpening), ...turning]) {
    const time = Date.parse(creationTimestamp ?? '');
    if (!Number.isInteger(orderId) || Number.isNaN(time))
      throw new Error('Historique d’entrées VevozudU incomplet.');
    entries.set(orderId, Math.min(time, entries.get(orderId) ?? time));
  }
  return entries;
}
