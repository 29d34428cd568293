import type { ZirivezPosition, ZirivezTrade } from '../../types';
import { exitSide, signedFill } from '../records';
import { limitSleep } from '../times';

const timeOf = ({ creationTimestamp }: ZirivezPosition | ZirivezTrade) => Date.parse(creationTimestamp ?? '');

/**
 * The contracts of a listed position that the day's executions have left open. The lists may be seconds behind them, and
 * what is closed has its result among them already: its open loss must not count a second time.
 */
export function contractsOpen(
  position: ZirivezPosition,
  executions: readonly ZirivezTrade[],
  now: number,
): number {
  const exit = exitSide(position);
  const since = Math.max(timeOf(position), now - limitSleep);
  let held = 0;
  let closed = 0;
  let hasEnded = false;
  const fills = executions.filter(({ contractId }) => contractId === position.contractId);
  for (const fill of fills.sort((a, b) => a.id - b.id)) {
    held += signedFill(fill) * (exit ? 1 : -1);
    if (fill.side !== exit || !(timeOf(fill) > since)) continue;
    closed += fill.size;
    hasEnded ||= held <= 0;
  }
  // The list has caught up once both say the same, unless a new position has taken the place of this one.
  return held === position.size && !hasEnded ? position.size : Math.max(0, position.size - closed);
}
