import { tickPrice } from '../../market-time/levels/price-grid';
import type { BiasCase, HistoricalSignal } from './types';

const calibrationMinimum = 20;
const validationMinimum = 20;
const calibrationShare = 0.6;
const leastWins = 0.55;
/** What rounding may take from a whole number of ticks. */
const dust = 1e-7;

type Outcome = Pick<BiasCase, 'up' | 'down' | 'change'>;

/** What a next bar did for the position and against it, in ticks. */
interface Move {
  gain: number;
  loss: number;
  change: number;
}

/** The move below which a share of them lies, always one of them. */
function quantile(moves: readonly Move[], field: 'gain' | 'loss', share: number): number {
  const values = moves.map(move => move[field]).sort((a, b) => a - b);
  return values[Math.floor((values.length - 1) * share)];
}

/**
 * A target and a stop for the next bar: the older cases set them, the newer ones must have earned with them. Nothing
 * when there are too few cases or when it didn't hold up.
 */
export function historicalSignal(
  cases: readonly Outcome[],
  side: number,
  tickSize: number,
): HistoricalSignal | undefined {
  const { length } = cases;
  if (!(tickSize > 0) || Math.abs(side) !== 1 || length < calibrationMinimum + validationMinimum)
    return undefined;
  // In ticks, so that a level that is reached exactly counts.
  const moves = cases.map(({ up, down, change }) => ({
    gain: (side > 0 ? up : down) / tickSize + dust,
    loss: (side > 0 ? down : up) / tickSize + dust,
    change: (side * change) / tickSize,
  }));
  const split = Math.max(
    calibrationMinimum,
    Math.min(length - validationMinimum, Math.floor(length * calibrationShare)),
  );
  const older = moves.slice(0, split);
  const newer = moves.slice(split);
  const target = Math.round(quantile(older, 'gain', 0.45));
  const stop = Math.ceil(quantile(older, 'loss', 0.7) - 2 * dust);
  if (target < 2 || stop < 1 || target < stop) return undefined;

  let wins = 0;
  let total = 0;
  for (const { gain, loss, change } of newer) {
    // A bar doesn't tell which of both came first: it counts as a loss.
    if (loss >= stop) total -= stop;
    else if (gain >= target) {
      wins++;
      total += target;
    } else total += change;
  }
  if (wins / newer.length < leastWins || total <= 0) return undefined;
  return {
    target: tickPrice(target, tickSize),
    stop: tickPrice(stop, tickSize),
    wins,
    sampleSize: newer.length,
  };
}
