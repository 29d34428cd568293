import { type CandlestickPattern, candlestickCaption } from '../../chart/detectors/candlestick-patterns';
import type { ChartPattern } from '../../chart/detectors/chart-pattern-analysis';
import { number } from '../../shell/formats';
import type { CandleAlignment, ChartChoice, CuePivot, JournalRow, VisualCue } from '../types';

/** The unit that a cue speaks of. */
type CueUnit = Pick<JournalRow, 'key' | 'label'> | undefined;

/** A cue of a unit; its overlays may replace the title and the unit. */
export function visualCue(row: CueUnit, title: string, overlays: VisualCue = {}): VisualCue {
  return { title, frame: row?.key, unit: row?.label, ...overlays };
}

/** One argument of the journal. */
export function chartChoice(
  key: string,
  text: string | undefined,
  visual?: ChartChoice['visual'],
  direction = 0,
): ChartChoice {
  return { key, text, visual, direction };
}

function candleAlignment({ candle }: JournalRow): CandleAlignment | undefined {
  if (!candle?.side || candle.side !== candle.trend) return undefined;
  return candle.side > 0 ? 'bull' : 'bear';
}

/** Shows the candle of a unit. */
export function candleCue(row: JournalRow, title = 'Dernière bougie'): VisualCue {
  return visualCue(row, title, { candle: row.bar, candleAlignment: candleAlignment(row) });
}

/** Shows the trend lines of a unit. */
export function trendCue(row: JournalRow): VisualCue {
  return visualCue(row, row.trendLines?.heading ?? '', { trends: row.trendLines?.lines });
}

/** Shows the last swings of a unit. */
export function structureCue(row: JournalRow): VisualCue {
  const { high, low } = row.structure ?? {};
  const pivots: CuePivot[] = [];
  if (high) pivots.push({ ...high, field: 'h' });
  if (low) pivots.push({ ...low, field: 'l' });
  const names = pivots.map(({ label, price }) => `${label} ${number(price)}`);
  return visualCue(row, `Structure · ${names.join(' / ')}`, { pivots });
}

/** Shows the regression line of a unit up to its forming bar. */
export function regressionCue(row: JournalRow): VisualCue {
  return visualCue(row, 'Régression linéaire', {
    regression: row.regression,
    current: row.averageSource?.current,
  });
}

/** Shows a chart figure of a unit. */
export function patternCue(row: CueUnit, pattern: ChartPattern): VisualCue {
  const level = pattern.level ?? pattern.neckline;
  const title = Number.isFinite(level) ? `${pattern.name} · ${number(level)}` : pattern.name;
  return visualCue(row, title, { pattern });
}

/** A candlestick pattern as an argument. */
export function candlestickChoice(row: CueUnit, candlestick: CandlestickPattern, direction = 0): ChartChoice {
  const caption = candlestickCaption(candlestick);
  return {
    ...chartChoice(
      `candlestick:${candlestick.id}:${candlestick.last.time}`,
      caption,
      visualCue(row, caption, { candlestick }),
      direction,
    ),
    kind: 'candlestick',
    speech: caption.replaceAll(' · ', '. '),
  };
}

/** Shows some prices; those that are missing are left out. */
export function priceLinesCue(
  row: CueUnit,
  title: string,
  ...prices: readonly (number | null | undefined)[]
): VisualCue {
  const known = prices.filter((price): price is number => Number.isFinite(price));
  return visualCue(row, title, { lines: known.map(price => ({ price })) });
}
