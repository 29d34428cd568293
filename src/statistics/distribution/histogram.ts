/*
 * Paints one half of a distribution onto a canvas: a density grid with labels, a zero line, the
 * bars, the density curve and a dashed upright for each marked measure. Two closures map values
 * and densities to pixels, and all the marks go through them, so they share one scale. The frame
 * is drawn before the group is looked up, which leaves a side without a group with axes only.
 */
import { decimal } from '../../shell/formats';
import type { Side } from './collector';
import type { VariationDistributionResult } from './distribution';

/** The measures that are marked in a histogram, with the colour that also underlines their caption. */
export const measures = [
  { key: 'mean', label: 'Moyenne', color: '#89baff' },
  { key: 'median', label: 'Médiane', color: '#ffc16f' },
  { key: 'mode', label: 'Mode estimé', color: '#dfa0ff' },
] as const;

/**
 * A side indexes its colour here directly. The bars append `55` as alpha, which needs these to
 * stay six-digit hex.
 */
const colors = { bull: '#59dd9e', bear: '#ff8496', grid: '#384658', text: '#bacce1' };

/** Two decimals, but more where the steps of an axis would all read the same. */
const axisFormat = (step: number) =>
  decimal({
    maximumFractionDigits: Math.min(6, Math.max(2, Math.ceil(-Math.log10(step)))),
    signDisplay: 'negative',
  });

/** Draws one side of a distribution; `peak` is the density at the top of the plot. */
export function drawHistogram(
  canvas: HTMLCanvasElement,
  { lower, upper, width, groups }: VariationDistributionResult,
  side: Side,
  peak: number,
  axisLabel: string,
): void {
  const pen = canvas.getContext('2d');
  if (!pen) return;
  // Zero is the right edge for `bear` and the left edge for `bull`.
  const [from, to] = side === 'bear' ? [lower, 0] : [0, upper];
  const [left, right, top, bottom] = [65, canvas.width - 22, 22, canvas.height - 54];
  const x = (value: number) => left + ((value - from) / (to - from)) * (right - left);
  const y = (density: number) => bottom - (density / peak) * (bottom - top);
  const line = (color: string, ...points: [number, number][]) => {
    pen.strokeStyle = color;
    pen.beginPath();
    // On an empty path the first `lineTo` acts as `moveTo`, so no separate start is needed.
    for (const point of points) pen.lineTo(...point);
    pen.stroke();
  };
  const upright = (value: number, color: string) => line(color, [x(value), top], [x(value), bottom]);

  pen.clearRect(0, 0, canvas.width, canvas.height);
  pen.font = '14px system-ui';
  pen.fillStyle = colors.text;
  pen.lineWidth = 1;
  pen.textAlign = 'right';
  // With a peak of 0.02 the step is 0.005; -log10 gives 2.3, rounded up to 3 decimals.
  const densityText = axisFormat(peak / 4);
  for (let step = 0; step <= 4; step++) {
    const density = (peak * step) / 4;
    line(colors.grid, [left, y(density)], [right, y(density)]);
    pen.fillText(densityText(density), left - 8, y(density) + 4, left - 28);
  }
  pen.textAlign = 'center';
  const valueText = axisFormat((to - from) / 6);
  for (let step = 0; step <= 6; step++) {
    const value = from + ((to - from) * step) / 6;
    const text = valueText(value);
    // A long last label would leave the canvas.
    pen.fillText(text, Math.min(x(value), canvas.width - pen.measureText(text).width / 2), bottom + 20);
  }
  pen.fillText(axisLabel, (left + right) / 2, canvas.height - 9);
  pen.save();
  pen.translate(15, (top + bottom) / 2);
  pen.rotate(-Math.PI / 2);
  pen.fillText('Densité de probabilité', 0, 0);
  pen.restore();
  upright(0, colors.text);

  const group = groups[side];
  if (!group) return;
  pen.fillStyle = `${colors[side]}55`;
  pen.strokeStyle = colors[side];
  for (const [bin, height] of group.bars.entries()) {
    // Stroking an empty bin would still leave a line on the baseline.
    if (!height) continue;
    // Bins count from `lower` on both sides, so a `bull` bar needs the same offset as a `bear`
    // one.
    const box = [x(lower + bin * width), y(height), x(width) - x(0), bottom - y(height)] as const;
    pen.fillRect(...box);
    pen.strokeRect(...box);
  }
  // Points of the other side would be drawn outside the axes.
  const curve = group.density.filter(([value]) => value >= from && value <= to);
  pen.lineWidth = 2.5;
  line(colors[side], ...curve.map(([value, density]): [number, number] => [x(value), y(density)]));
  pen.lineWidth = 1;
  pen.setLineDash([7, 4]);
  for (const { key, color } of measures) upright(group[key], color);
  // The context keeps its dash between calls, and `clearRect` doesn't reset it: the next grid
  // would be dashed.
  pen.setLineDash([]);
}
