import type { Bar } from '../types';

/** The price of a bar at which a swing is looked for: its high or its low. */
export type SwingField = 'h' | 'l';

/** How a swing compares with the one before it on the same side. */
export type StructureLabel = 'HH' | 'LH' | 'EQH' | 'HL' | 'LL' | 'EQL';

/** A swing high or low. */
export interface StructurePivot {
  bar: Bar;
  /** Place of the bar in the list that was searched. */
  index: number;
  field: SwingField;
  price: number;
  /** Absent for the first pivot of a side, like `previous`. */
  label?: StructureLabel;
  previous?: number;
}

/** The last two swings of one side. */
export interface PivotComparison {
  label: StructureLabel;
  price: number;
  previous: number;
  /** Start of the latest pivot's bar. */
  time: number;
}

/** The last swings of both sides; a side with fewer than two is null, and so is the direction then. */
export interface MarketStructure {
  high: PivotComparison | null;
  low: PivotComparison | null;
  direction: 'Bull' | 'Bear' | 'Mixte' | null;
}

/** A double top or bottom whose neckline has just been broken. */
export interface PatternSignal {
  name: string;
  neckline: number;
}

const pivotWidth = 2;
const lookback = 40;
/** Share of the price by which the two extremes of a pattern may differ. */
const tolerance = 0.0015;
const leastGap = 4;

/** The patterns looked for; `direction` is the side on which the neckline breaks. */
export const chartPatterns = [
  { name: 'Double sommet (M)', field: 'h', direction: -1 },
  { name: 'Double creux (W)', field: 'l', direction: 1 },
] as const;

/** Swings are looked for at every bar of a backtest, where `bar[field]` costs several times as much. */
const extremeOf = (bar: Bar, field: SwingField) => (field === 'h' ? bar.h : bar.l);

/** Whether every neighbour stays strictly inside the bar's extreme; an equal one prevents the pivot. */
function isPivot(bars: readonly Bar[], index: number, left: number, right: number, field: SwingField) {
  const price = extremeOf(bars[index], field);
  for (let other = index - left; other <= index + right; other++)
    if (other !== index && !(field === 'h' ? price > bars[other].h : price < bars[other].l)) return false;
  return true;
}

function structureLabel(field: SwingField, price: number, previous: number): StructureLabel {
  if (field === 'h') return price > previous ? 'HH' : price < previous ? 'LH' : 'EQH';
  return price > previous ? 'HL' : price < previous ? 'LL' : 'EQL';
}

/**
 * Every swing high in time order, then every swing low. `labels` keeps only those labels; a swing that is left out
 * still is the one that the next swing compares with.
 */
export function chartStructurePivots(
  bars: readonly Bar[],
  left: number,
  right: number,
  labels?: readonly string[],
): StructurePivot[] {
  const pivots: StructurePivot[] = [];
  for (const field of ['h', 'l'] as const) {
    let previous: number | undefined;
    for (let index = left; index + right < bars.length; index++) {
      if (!isPivot(bars, index, left, right, field)) continue;
      const bar = bars[index];
      const price = extremeOf(bar, field);
      const label = previous === undefined ? undefined : structureLabel(field, price, previous);
      if (!labels || (label && labels.includes(label)))
        pivots.push({ bar, index, field, price, label, previous });
      previous = price;
    }
  }
  return pivots;
}

/** The places of the last two pivots that were confirmed when the bar at `index` closed. Later bars are not read. */
function lastTwoPivots(
  bars: readonly Bar[],
  index: number,
  field: SwingField,
  maxLookback = lookback,
): number[] {
  const pivots: number[] = [];
  const oldest = Math.max(pivotWidth, index - maxLookback);
  for (let at = index - pivotWidth; at >= oldest && pivots.length < 2; at--)
    if (isPivot(bars, at, pivotWidth, pivotWidth, field)) pivots.push(at);
  return pivots.reverse();
}

function comparePivots(bars: readonly Bar[], field: SwingField): PivotComparison | null {
  const [first, second] = lastTwoPivots(bars, bars.length - 1, field);
  if (second === undefined) return null;
  const previous = bars[first][field];
  const { time, [field]: price } = bars[second];
  return { label: structureLabel(field, price, previous), price, previous, time };
}

/** Whether the last two swing highs and lows of the last 40 bars rise, fall or disagree. */
export function marketStructure(bars: readonly Bar[]): MarketStructure {
  const high = comparePivots(bars, 'h');
  const low = comparePivots(bars, 'l');
  let direction: MarketStructure['direction'] = null;
  if (high && low) {
    if (high.label === 'HH' && low.label === 'HL') direction = 'Bull';
    else if (high.label === 'LH' && low.label === 'LL') direction = 'Bear';
    else direction = 'Mixte';
  }
  return { high, low, direction };
}

/** The double tops and bottoms whose neckline the bar at `index` is the first to break. */
export function confirmedPatterns(bars: readonly Bar[], index = bars.length - 1): PatternSignal[] {
  const signals: PatternSignal[] = [];
  if (!bars[index]) return signals;
  for (const { name, field, direction } of chartPatterns) {
    const [first, second] = lastTwoPivots(bars, index, field);
    if (second === undefined || second - first < leastGap) continue;
    const between = bars.slice(first + 1, second);
    const neckline =
      direction > 0 ? Math.max(...between.map(({ h }) => h)) : Math.min(...between.map(({ l }) => l));
    const left = bars[first][field];
    const right = bars[second][field];
    const depth = Math.min((neckline - left) * direction, (neckline - right) * direction);
    const threshold = Math.abs(left) * tolerance;
    if (!(depth >= threshold) || Math.abs(left - right) > Math.min(threshold, depth / 2)) continue;
    const breaks = ({ c }: Bar) => (c - neckline) * direction > 0;
    if (breaks(bars[index]) && !bars.slice(second + pivotWidth, index).some(breaks))
      signals.push({ name, neckline });
  }
  return signals;
}

/** The last two swing highs and the last two swing lows of the whole list; a side with fewer gives nothing. */
export function automaticTrendPivots(
  closed: readonly Bar[],
): { field: SwingField; first: Bar; second: Bar }[] {
  return (['h', 'l'] as const).flatMap(field => {
    const [first, second] = lastTwoPivots(closed, closed.length - 1, field, closed.length);
    return second === undefined ? [] : [{ field, first: closed[first], second: closed[second] }];
  });
}
