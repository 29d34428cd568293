/*
 * Draws a mini chart in one pass: past and future candles side by side, the present shape as a
 * line of closes over them, a dashed divider and captions. Two helpers map an index to a
 * horizontal position and a price to a height, and everything drawn at a price goes through them.
 * Later steps paint over earlier ones, so the tint comes first and the text last.
 */
import { clearCanvas } from '../../chart/surface';
import {
  drawProjectedCandle,
  forecastCandleColor,
  forecastTint,
  projectedBodyWidth,
} from '../forecast/projected-candle';
import type { CandlePrices } from '../search/types';

/** A shape and what follows it. */
export interface MiniCandles {
  history: readonly CandlePrices[];
  future: readonly CandlePrices[];
}

/** An analog under the yellow line of the present shape; with `projection`, its future is only projected. */
export function drawRecognitionMini(
  canvas: HTMLCanvasElement,
  { history, future }: MiniCandles,
  pattern: readonly CandlePrices[],
  { projection = false } = {},
): void {
  // A canvas without layout measures 0, hence the fallback size.
  const width = canvas.clientWidth || 300;
  const height = canvas.clientHeight || 170;
  const context = canvas.getContext('2d')!;
  clearCanvas(canvas, context, width, height);
  const candles = [...history, ...future];
  // The pattern counts in the scale, so its line stays inside the plot even where it leaves the
  // range of the candles.
  const all = [...candles, ...pattern];
  const highest = Math.max(...all.map(({ h }) => h));
  // The floor keeps flat prices from dividing by zero in `y`.
  const span = Math.max(0.25, highest - Math.min(...all.map(({ l }) => l)));
  // Eight pixels stay free on either side: 71 candles in a width of 300 get 284 / 71 = 4 pixels
  // each, and the first is centred at 10.
  const slot = (width - 16) / candles.length;
  const x = (index: number) => 8 + (index + 0.5) * slot;
  const y = (price: number) => 12 + ((highest - price) / span) * (height - 30);
  // Half an index before the first future candle, so the divider falls between two candles.
  const cut = x(history.length - 0.5);
  const stroke = (points: number[][], color: string, lineWidth: number, dash: number[] = []) => {
    context.beginPath();
    // On an empty path the first lineTo acts as a moveTo.
    for (const [left, top] of points) context.lineTo(left, top);
    context.strokeStyle = color;
    context.lineWidth = lineWidth;
    context.setLineDash(dash);
    context.stroke();
  };

  if (projection && future.length) {
    context.fillStyle = forecastTint;
    context.fillRect(cut, 5, width - cut, height - 19);
  }
  const body = Math.max(1, Math.min(8, 0.65 * slot));
  for (const [index, candle] of candles.entries()) {
    const isFuture = index >= history.length;
    context.globalAlpha = isFuture ? 1 : 0.8;
    if (isFuture && projection) {
      drawProjectedCandle(context, candle, { x: x(index), y, width: projectedBodyWidth(slot) });
      continue;
    }
    const { o, h, l, c } = candle;
    context.fillStyle = forecastCandleColor(candle);
    context.fillRect(x(index) - 0.5, y(h), 1, y(l) - y(h));
    // At least one pixel high, so that a candle with equal open and close stays visible.
    context.fillRect(x(index) - body / 2, y(Math.max(o, c)), body, Math.max(1, Math.abs(y(o) - y(c))));
  }
  // Without a future the last candle leaves the alpha at 0.8, which would dim the lines and text.
  context.globalAlpha = 1;
  stroke(
    pattern.map(({ c }, index) => [x(index), y(c)]),
    '#fff0bb',
    1.2,
  );
  stroke(
    [5, height - 14].map(top => [cut, top]),
    '#ffffff',
    2,
    [4, 3],
  );

  context.font = '10px system-ui';
  context.fillStyle = '#edf6ff';
  if (future.length)
    context.fillText(projection ? 'Forecast →' : 'Suite historique →', Math.min(cut + 4, width - 90), 14);
  context.fillStyle = '#c9ddef';
  const caption = projection
    ? 'Forme analysée / forecast fictif vert-rouge →'
    : 'Forme passée / suite réellement observée →';
  context.fillText(caption, 8, height - 3, width - 12);
}
