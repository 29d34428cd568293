import type { Contract } from '../../feeds/types';
import { dollarsPerPoint } from '../../market-time/levels/price-grid';
import type { BracketLevel } from './types';

/** The levels of a bracket, in the order of a dialog's rows. */
export const levelTags = ['TP1', 'TP2', 'TP3', 'SL1', 'SL2', 'SL3'];

/** A level can stand at this distance: there are no parts of a tick. */
export const isDistance = ({ value, unit }: Pick<BracketLevel, 'value' | 'unit'>): boolean =>
  Number.isFinite(value) && value > 0 && (unit !== 'ticks' || Number.isInteger(value));

/** A distance that an order can carry. */
export const validBracketTicks = (ticks: number): boolean => Number.isSafeInteger(ticks) && ticks > 0;

/** A distance in ticks; dollars are the risk of all contracts together. NaN when it can't be told. */
export function bracketTicks(
  { value, unit }: { value: number; unit: string },
  contract: Pick<Contract, 'tickSize' | 'tickValue'>,
  contracts: number,
  reference: number | undefined,
): number {
  const { tickSize } = contract;
  if (unit === 'ticks') return value;
  if (unit === 'points') return Math.round(value / tickSize);
  if (unit === 'percent') return Math.round((value * Math.abs(reference ?? Number.NaN)) / (100 * tickSize));
  if (unit !== 'usd') return Number.NaN;
  return Math.round(value / ((dollarsPerPoint(contract) ?? Number.NaN) * tickSize * contracts));
}
