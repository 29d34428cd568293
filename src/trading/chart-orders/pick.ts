import { entryBracketLines, entryPlacement } from './entry-bracket';
import type { LineDrag, OrderBoard, OrderLevel, PricePoint } from './types';
import type { Venues } from './venues';

/** A line is under the pointer within so many pixels of the screen. */
export const hitRadius = 8;

/** The drag of the line under a press. Of two at one distance the later order wins, and an order over a target. */
export function nearestDrag(levels: readonly OrderLevel[], at: PricePoint): LineDrag | undefined {
  let best = hitRadius;
  let found: LineDrag | 'blocked' | undefined;
  for (const level of levels.toSorted((a, b) => Number(b.role === 'order') - Number(a.role === 'order'))) {
    const distance = at.distanceFrom(level.price);
    if (!(level.role === 'order' || !found ? distance <= best : distance < best)) continue;
    const drag = level.members ? 'blocked' : level.drag?.();
    if (!drag) continue;
    best = distance;
    found = drag;
  }
  return found === 'blocked' ? undefined : found;
}

/** What a press on the plot takes in hand: an armed placement, a level of the drafted entry, or a line. */
export function pickDrag(board: OrderBoard, venues: Venues, at: PricePoint): LineDrag | undefined {
  const bracket = board.draft()?.bracket;
  const placement = board.placement();
  if (bracket) {
    if (placement?.for === 'entry') return entryPlacement(board, bracket, placement.tag, at.price);
    const level = entryBracketLines(board, bracket).find(({ price }) => at.distanceFrom(price) <= hitRadius);
    if (level) return level.drag?.();
  }
  const armed = placement && venues.account()?.grab?.(at, placement);
  if (armed) return armed === 'none' ? undefined : armed;
  return nearestDrag(venues.active()?.levels() ?? [], at);
}
