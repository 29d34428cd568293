/*
 * Plots the running total of net results on a canvas, with a zero line and the highest and lowest
 * totals as labels. Segments are gathered into one path per tone, so three strokes draw them all.
 */
import { clearCanvas } from '../../chart/surface';
import { money, toneOf } from '../formats';
import type { BacktestTrade } from '../run/types';

/** More segments than this lie several to a pixel, and would hold the page up. */
const mostSegments = 4000;

/** Draws the sum of the trades' net results, each step in its own colour. */
export function drawEquity(canvas: HTMLCanvasElement, trades: readonly BacktestTrade[]): void {
  const { clientWidth: width, clientHeight: height } = canvas;
  const context = canvas.getContext('2d');
  if (!context || !width || !height) return;
  clearCanvas(canvas, context, width, height);
  // Starting at 0 keeps the zero line within the range; nets of 50 and -20 give 0, 50, 30.
  const sums = [0];
  for (const { net } of trades) sums.push(sums[sums.length - 1] + net);
  const low = sums.reduce((a, b) => Math.min(a, b));
  const high = sums.reduce((a, b) => Math.max(a, b));
  const x = (index: number) => 64 + (index * (width - 74)) / (trades.length || 1);
  // `low` lands 22 pixels above the bottom and `high` 18 below the top; `|| 1` avoids 0 / 0 when
  // all sums are equal.
  const y = (value: number) => height - 22 - ((value - low) * (height - 40)) / (high - low || 1);

  const lines = { gain: new Path2D(), loss: new Path2D(), neutral: new Path2D() };
  // 10,000 trades give a stride of 3; with no trades it is 0, but then the loop does not run.
  const stride = Math.ceil(trades.length / mostSegments);
  for (let from = 0; from < trades.length; from += stride) {
    const to = Math.min(trades.length, from + stride);
    const line = lines[toneOf(sums[to] - sums[from])];
    line.moveTo(x(from), y(sums[from]));
    line.lineTo(x(to), y(sums[to]));
  }
  const style = getComputedStyle(canvas);
  context.fillStyle = style.getPropertyValue('--line-strong');
  context.fillRect(64, y(0) - 0.5, width - 74, 1);
  context.lineWidth = 2;
  for (const [tone, line] of Object.entries(lines)) {
    context.strokeStyle = style.getPropertyValue(`--${tone}`);
    context.stroke(line);
  }
  context.fillStyle = style.getPropertyValue('--text-soft');
  context.font = '11px system-ui';
  context.fillText(money(high), 4, 14);
  context.fillText(money(low), 4, height - 8);
}
