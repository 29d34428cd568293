import type { LevelKind } from '../market-time/types';
import { labelGap } from './geometry';

/** A label of the price column at its place: `lineY` is the height of its price, `labelY` the middle of its box. */
export type Placed<Label> = Label & { lineY: number; labelY: number };

/** Puts labels beside their prices, from top to bottom, so that none covers another. */
export function placeLevelLabels<Label extends { price: number }>(
  labels: readonly Label[],
  y: (price: number) => number,
  top: number,
  bottom: number,
): Placed<Label>[] {
  const placed = labels
    .map(label => ({ ...label, lineY: y(label.price), labelY: 0 }))
    .sort((first, second) => first.lineY - second.lineY);
  let next = top;
  for (const label of placed) {
    label.labelY = Math.max(next, label.lineY);
    next = label.labelY + labelGap;
  }
  next = bottom;
  for (const label of placed.toReversed()) {
    label.labelY = Math.min(next, label.labelY);
    next = label.labelY - labelGap;
  }
  return placed;
}

/** Prices that the trader acts on. */
const money = new Set<LevelKind>([
  'position-entry',
  'risk-limit',
  'replay-order',
  'replay-bracket',
  'target-stop',
  'pot-protection',
  'journal-limit',
  'journal-trade-level',
]);

function importance(kind: LevelKind): number {
  if (kind === 'last-price' || kind === 'cursor') return 2;
  return money.has(kind) ? 1 : 0;
}

/**
 * The labels that a column has room for. When there are too many, the last price and the trader's own lines keep
 * theirs, then the prices nearest to the market.
 */
export function readableLabels<Label extends { price: number; kind: LevelKind }>(
  labels: readonly Label[],
  height: number,
  market: number,
): readonly Label[] {
  const room = Math.floor(height / labelGap);
  if (labels.length <= room) return labels;
  const kept = new Set(
    labels
      .toSorted(
        (first, second) =>
          importance(second.kind) - importance(first.kind) ||
          Math.abs(first.price - market) - Math.abs(second.price - market),
      )
      .slice(0, room),
  );
  return labels.filter(label => kept.has(label));
}
