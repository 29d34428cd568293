/*
 * Paints a cumulative result on a canvas as a stepped line over a labelled grid. The value range
 * is found first, then the space for the labels, and from both come the two scales that all later
 * drawing uses. The context keeps its state between strokes, so the order of style changes
 * matters.
 */
import { clearCanvas } from '../../../chart/surface';
import { counted } from '../../../shell/french';
import { amount } from '../figures/formats';
import type { TradeUnit } from '../types';

const colors = { gain: '#79e4ba', loss: '#ff9eab', grid: '#233143', text: '#b4c2d4', zero: '#8496ab' };

/** Draws the running result as steps, one a closing. */
export function plotPerformance(canvas: HTMLCanvasElement, curve: readonly number[], unit: TradeUnit): void {
  const { clientWidth: width, clientHeight: height } = canvas;
  const context = canvas.getContext('2d');
  if (!context || width < 100 || height < 90) return;
  clearCanvas(canvas, context, width, height);
  context.font = '11px system-ui';

  // Both folds start at 0, so the zero line is always inside the range.
  const low = curve.reduce((a, b) => Math.min(a, b), 0);
  const high = curve.reduce((a, b) => Math.max(a, b), 0);
  // A range of 0 to 200 gets 14 on each side. A flat curve at zero takes 10 as its range, which
  // keeps the vertical scale from dividing by zero.
  const margin = 0.07 * (high - low || 10);
  const [lower, upper] = [low - margin, high + margin];
  // The font must be set before this measurement. Labels start at 4, so the widest of the two end
  // labels leaves a gap of 10.
  const left = Math.max(...[lower, upper].map(value => context.measureText(amount(value, unit)).width)) + 14;
  const [right, top, bottom] = [width - 12, 12, height - 27];
  if (left >= right) return;
  // With a single value the loop below never runs, so this division by zero isn't reached.
  const x = (index: number) => left + (index * (right - left)) / (curve.length - 1);
  const y = (value: number) => bottom - ((value - lower) * (bottom - top)) / (upper - lower);
  const level = (value: number, color: string, dash: number[]) => {
    context.strokeStyle = color;
    context.setLineDash(dash);
    context.beginPath();
    context.moveTo(left, y(value));
    context.lineTo(right, y(value));
    context.stroke();
  };

  context.fillStyle = colors.text;
  for (let step = 0; step <= 4; step++) {
    const value = lower + ((upper - lower) * step) / 4;
    level(value, colors.grid, []);
    context.fillText(amount(value, unit), 4, y(value) + 4);
  }
  level(0, colors.zero, [4, 4]);

  // The zero line left its dashes set; without this the curve would be dashed too.
  context.setLineDash([]);
  context.strokeStyle = curve.at(-1)! >= 0 ? colors.gain : colors.loss;
  context.lineWidth = 2;
  context.beginPath();
  context.moveTo(left, y(0));
  // Each closing draws a flat run at the previous value, then a vertical jump to its own. The
  // first entry is the level before any closing, hence the count of length minus one below.
  for (let index = 1; index < curve.length; index++) {
    context.lineTo(x(index), y(curve[index - 1]));
    context.lineTo(x(index), y(curve[index]));
  }
  context.stroke();
  context.fillText('0', left, height - 8);
  context.textAlign = 'right';
  context.fillText(counted(curve.length - 1, 'clôture'), right, height - 8);
}
