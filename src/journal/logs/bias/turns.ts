import type { LogUnit } from '../types';

const second = 1000;

/**
 * The units to read in a pass: the one on screen or "all", and each other one about once a second, as the log tells whole
 * seconds. Their turns are spread over that second. Everything is due in the first pass, which has no time `before` it.
 */
export function dueUnits(
  units: readonly LogUnit[],
  shown: string | undefined,
  time: number,
  before = Number.NaN,
): readonly LogUnit[] {
  const isTurn = (index: number) => {
    const share = index / units.length;
    return Math.floor(time / second + share) !== Math.floor(before / second + share);
  };
  return shown === 'all' ? units : units.filter(({ key }, index) => key === shown || isTurn(index));
}
