import {
  candlestickKey,
  candlesWithin,
  drawCandlestickGuide,
  drawFigureGuide,
  figureKey,
  highlight,
} from '../../chart/layers/figures';
import type { Surface } from '../../chart/types';
import { barEndExclusive } from '../../market-time/time/clock';
import type { Frame } from '../../market-time/types';
import type { VisualCue } from '../types';
import { bearColor, bullColor } from './focus-lines';

/** The figures of a cue, as the chart's own layers name them: what the focus shows isn't drawn twice. */
export function shownFigures({ pattern, candlestick }: VisualCue, frame: Frame): string[] {
  return [
    ...(pattern ? [figureKey(frame, pattern)] : []),
    ...(candlestick ? [candlestickKey(frame, candlestick)] : []),
  ];
}

/** Frames around the displayed candles in which the candles of a cue lie. */
function outlineCandles(surface: Surface, cue: VisualCue, frame: Frame): void {
  const { context, spacing, x, y } = surface;
  const { candle, candles = candle ? [candle] : [], candleAlignment: side } = cue;
  context.strokeStyle = side ? (side === 'bull' ? bullColor : bearColor) : highlight;
  context.lineWidth = 2;
  for (const bar of candles) {
    const places = candlesWithin(surface, bar.time, barEndExclusive(frame, bar));
    if (!places) continue;
    const left = x(places[0]) - spacing / 2;
    const top = y(bar.h) - 3;
    context.strokeRect(left, top, x(places[1]) + spacing / 2 - left, y(bar.l) + 3 - top);
  }
}

/** The candles, the candlestick pattern and the chart figure of a cue. Nothing later than `until` is known. */
export function drawCueFigures(surface: Surface, cue: VisualCue, frame: Frame, until: number): void {
  const { candlestick, pattern, patternLabel } = cue;
  outlineCandles(surface, cue, frame);
  if (candlestick) drawCandlestickGuide(surface, candlestick, frame);
  if (pattern) drawFigureGuide(surface, pattern, until, patternLabel);
}
