import { number } from '../shell/formats';

/** How a movement is measured: in points, or in per cent of the price from which it began. */
export type MovementUnit = 'points' | 'percent';

/** Which way the market went. */
export type Direction = 'bull' | 'bear';

/** The movements that the dashboards count, in points. */
export const pointTargets: readonly number[] = [10, 25, 50, 100, 150, 200];
/** The movements that the dashboards count, in per cent. */
export const percentTargets: readonly number[] = [0.05, 0.1, 0.25, 0.5, 0.75, 1];

/** The movements that the dashboards count. */
export const targetsOf = (unit: MovementUnit): readonly number[] =>
  unit === 'percent' ? percentTargets : pointTargets;

/** How far a price lies above another. Without rounding, 2010.1 − 2000.1 could miss the target of 10 points by a hair. */
export function priceMove(price: number, from: number): number {
  return Math.round((price - from) * 1e8) / 1e8;
}

/** The bin of a movement: one before each target and one from the last target on. */
export function binOf(movement: number, unit: MovementUnit): number {
  const targets = targetsOf(unit);
  const bin = targets.findIndex(target => target > movement);
  return bin < 0 ? targets.length : bin;
}

/** A movement with its unit. */
export function movementLabel(value: number, unit: MovementUnit): string {
  return `${number(value)} ${unit === 'percent' ? '%' : 'pts'}`;
}

/** The movements that fall in a bin. */
export function distributionLabel(bin: number, unit: MovementUnit): string {
  const targets = targetsOf(unit);
  const from = targets[bin - 1] ?? 0;
  return bin === targets.length
    ? `${movementLabel(from, unit)} et +`
    : `${number(from)} à < ${movementLabel(targets[bin], unit)}`;
}
