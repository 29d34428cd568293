import { type LevelMark, ranks } from '../../chart/types';
import type { ChartLevel } from '../../market-time/types';
import { draftColor, sideColor } from './colors';
import type { HeldLine } from './state';
import type { ChartDraft, ChartPosition, OrderLevel } from './types';

const roleRanks = {
  order: ranks.orders,
  bracket: ranks.brackets,
  local: ranks.localTargets,
  position: ranks.position,
} as const;

/** The name of a relay's broker; none for the other positions. */
export function providerOf({ source }: ChartPosition): string | undefined {
  return source === 'ibkr' ? 'IBKR' : source === 'rithmic' ? 'Rithmic' : undefined;
}

/** The line of the average entry. */
export function positionLevel(position: ChartPosition | undefined): OrderLevel[] {
  if (!position?.quantity || !Number.isFinite(position.average)) return [];
  const provider = providerOf(position);
  return [
    {
      role: 'position',
      kind: 'position-entry',
      label: 'Entrée moyenne de la position',
      tag: provider ? `Pos. ${provider}` : 'Pos.',
      price: position.average!,
      color: sideColor(position.quantity > 0 ? 'buy' : 'sell'),
    },
  ];
}

/**
 * The lines with the held one at the pointer. The scale keeps to the stored price, or to `inSight` for a new line: a
 * chart that followed the drag would run away under it.
 */
export function withHeldLine(
  levels: OrderLevel[],
  held: HeldLine | undefined,
  inSight?: number,
): OrderLevel[] {
  if (!held) return levels;
  const added = held.drag.line?.(held.price);
  const id = held.drag.lineId ?? added?.id;
  const stored = id === undefined ? undefined : levels.find(level => level.id === id);
  if (!stored) return added ? [...levels, { ...added, scalePrice: inSight }] : levels;
  return levels.map(level =>
    level === stored ? { ...level, price: held.price, scalePrice: level.price } : level,
  );
}

/** All that trading puts on the price axis. */
export function orderMarks(
  levels: readonly OrderLevel[],
  draft: ChartDraft | undefined,
  losses: readonly ChartLevel[],
): LevelMark[] {
  const mark = (rank: number, level: ChartLevel): LevelMark => ({ rank, line: 'under', level });
  const marks = levels.map(level => mark(roleRanks[level.role], level));
  if (draft)
    marks.push(
      mark(ranks.drafts, { color: draftColor, ...draft.line, price: draft.price, kind: 'replay-order' }),
    );
  return [...marks, ...losses.map(level => mark(ranks.loss, level))];
}
