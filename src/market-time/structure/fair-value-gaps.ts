import type { Bar } from '../types';

/** A price zone that trading has skipped. */
export interface FairValueZone {
  /** The bar, in the list given, at whose start the zone begins. */
  index: number;
  low: number;
  high: number;
  bullish: boolean;
}

type Gap = Omit<FairValueZone, 'index'>;
type Candle = Pick<Bar, 'h' | 'l' | 'c'>;

/** The gap between the outer two of three bars, where the middle one spans it. */
function fairValueGap(first: Candle, middle: Candle, third: Candle): Gap | null {
  if (third.l > first.h && middle.l <= first.h && middle.h >= third.l) {
    return { low: first.h, high: third.l, bullish: true };
  }
  if (third.h < first.l && middle.h >= first.l && middle.l <= third.h) {
    return { low: third.h, high: first.l, bullish: false };
  }
  return null;
}

/**
 * The gaps that later trading has not filled, oldest first. `current` is the forming bar and then the last of `bars`:
 * it fills gaps but makes none.
 */
export function activeFairValueGaps(bars: readonly Candle[], current?: Candle | null): FairValueZone[] {
  const zones: FairValueZone[] = [];
  let laterLow = current ? current.l : Number.POSITIVE_INFINITY;
  let laterHigh = current ? current.h : Number.NEGATIVE_INFINITY;
  for (let i = closedCount(bars, current) - 1; i >= 2; i--) {
    const gap = fairValueGap(bars[i - 2], bars[i - 1], bars[i]);
    if (gap && (gap.bullish ? laterLow > gap.low : laterHigh < gap.high))
      zones.push({ index: i - 1, ...gap });
    laterLow = Math.min(laterLow, bars[i].l);
    laterHigh = Math.max(laterHigh, bars[i].h);
  }
  return zones.reverse();
}

/**
 * The gaps that a later close went through and that have worked the other way round since, by the bar that inverted
 * them. A close back through the other side ends a zone for good.
 */
export function activeInverseFairValueGaps(
  bars: readonly Candle[],
  current?: Candle | null,
): FairValueZone[] {
  const zones: FairValueZone[] = [];
  const end = closedCount(bars, current);
  for (let i = 2; i < end - 1; i++) {
    const gap = fairValueGap(bars[i - 2], bars[i - 1], bars[i]);
    const index = gap && inversion(bars, gap, i + 1, end);
    if (gap && index) zones.push({ index, low: gap.low, high: gap.high, bullish: !gap.bullish });
  }
  return zones.sort((a, b) => a.index - b.index);
}

/** The bar whose close went through the gap; none when no close did or a later one came back through it. */
function inversion(bars: readonly Candle[], gap: Gap, from: number, end: number): number | undefined {
  const { low, high, bullish } = gap;
  let index: number | undefined;
  for (let i = from; i < end; i++) {
    const close = bars[i].c;
    // Against the gap until a close goes through it, back its way afterwards.
    const down = bullish === (index === undefined);
    if (down ? close >= low : close <= high) continue;
    if (index !== undefined) return undefined;
    index = i;
  }
  return index;
}

const closedCount = (bars: readonly Candle[], current: Candle | null | undefined) =>
  current ? bars.length - 1 : bars.length;
