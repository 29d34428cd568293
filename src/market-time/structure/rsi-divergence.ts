import { rsiSeries } from '../indicators/oscillators';
import type { Bar } from '../types';
import { chartStructurePivots, type StructurePivot, type SwingField } from './patterns';

/** What counts as a divergence. A caller's record replaces this one whole. */
export interface RsiDivergenceSettings {
  /** Newest bars in which the swings are looked for. */
  lookback: number;
  /** Most closed bars after the last swing, and fewest between the two. */
  maxAge: number;
  minimumGap: number;
  /** RSI points of a regular divergence, and those within which the RSI is flat. */
  rsiDifference: number;
  flatRsi: number;
}

export const rsiDivergenceDefaults: Readonly<RsiDivergenceSettings> = {
  lookback: 60,
  maxAge: 12,
  minimumGap: 3,
  rsiDifference: 2,
  flatRsi: 1,
};

/** A swing with its RSI. */
export interface DivergencePoint {
  time: number;
  price: number;
  rsi: number;
}

/** A new price extreme that the RSI did not follow. */
export interface RsiDivergence {
  /** The RSI turned back, or merely stood still. */
  kind: 'regular' | 'non-confirmation';
  /** -1 on highs, 1 on lows. */
  direction: 1 | -1;
  field: SwingField;
  first: DivergencePoint;
  last: DivergencePoint;
  /** Start of the bar whose close confirmed the last swing. */
  confirmedAt: number;
  /** Closed bars after the last swing. */
  age: number;
  priceMove: number;
  rsiMove: number;
}

const pivotWidth = 2;
const leastBars = 20;

/** The divergences between the last two swing highs and the last two swing lows, newest last swing first. */
export function rsiDivergences(
  closed: readonly Bar[],
  tickSize: number | undefined,
  settings: Readonly<RsiDivergenceSettings> = rsiDivergenceDefaults,
): RsiDivergence[] {
  if (closed.length < leastBars) return [];
  const rsi = rsiSeries(closed);
  const start = Math.max(0, closed.length - settings.lookback);
  const pivots = chartStructurePivots(closed.slice(start), pivotWidth, pivotWidth);

  function divergence(field: SwingField): RsiDivergence | undefined {
    const [first, last] = pivots
      .filter(pivot => pivot.field === field && Number.isFinite(rsi[start + pivot.index]))
      .slice(-2);
    if (!last) return undefined;
    const lastIndex = start + last.index;
    const age = closed.length - 1 - lastIndex;
    if (last.index - first.index < settings.minimumGap || age > settings.maxAge) return undefined;

    const direction = field === 'h' ? -1 : 1;
    const priceMove = last.price - first.price;
    const epsilon = Math.max(Math.abs(first.price) * 1e-10, 1e-10);
    const leastMove = tickSize! > 0 ? tickSize! : epsilon;
    const advance = -priceMove * direction;
    if (!(advance > 0) || advance < leastMove - epsilon) return undefined;

    const point = ({ bar, index, price }: StructurePivot): DivergencePoint => ({
      time: bar.time,
      price,
      rsi: rsi[start + index]!,
    });
    const from = point(first);
    const to = point(last);
    const rsiMove = to.rsi - from.rsi;
    const regular = rsiMove * direction >= settings.rsiDifference;
    if (!regular && Math.abs(rsiMove) > settings.flatRsi) return undefined;
    if (closed.slice(lastIndex + 1).some(({ c }) => (last.price - c) * direction > epsilon)) return undefined;

    return {
      kind: regular ? 'regular' : 'non-confirmation',
      direction,
      field,
      first: from,
      last: to,
      confirmedAt: closed[lastIndex + pivotWidth].time,
      age,
      priceMove,
      rsiMove,
    };
  }

  return [divergence('h'), divergence('l')]
    .filter(signal => signal !== undefined)
    .sort((a, b) => b.last.time - a.last.time);
}

/**
 * The side of the newest regular divergence; 0 when one bar holds both an upper and a lower one. Without a regular
 * divergence there is no vote.
 */
export function rsiDivergenceVote(signals: readonly RsiDivergence[] = []): 1 | -1 | 0 | undefined {
  const [newest, ...others] = signals.filter(({ kind }) => kind === 'regular');
  if (!newest) return undefined;
  const contradicted = others.some(
    ({ last, direction }) => last.time === newest.last.time && direction !== newest.direction,
  );
  return contradicted ? 0 : newest.direction;
}
