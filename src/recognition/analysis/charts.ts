/*
 * Draws two figures on canvas: the rolling error of a model beside a naive one, and forecast moves
 * against real ones. Both go through `canvasSize`, which sizes and resets the surface, then
 * `chartFrame`, which draws the grid and returns `line` and `squares` in the units of the data.
 * With nothing to plot, they write a sentence in place of the frame.
 */
import type { CompletedRecord } from '../audit/types';
import { dateTime, fixed } from './formats';

const height = 210;
const colors = {
  grid: '#334156',
  label: '#b4c2d4',
  model: '#83cfff',
  naive: '#ffcf84',
  exact: '#79e4ba',
  axis: '#66748a',
};
const dashed = [4, 3];

type Range = readonly [number, number];
type Point = readonly [number, number | undefined];

/** The figure's width, not the canvas's: a bitmap would widen its own layout while the styles load. */
function canvasSize(canvas: HTMLCanvasElement) {
  const view = canvas.ownerDocument.defaultView!;
  const figure = canvas.closest('figure')!;
  const { paddingLeft, paddingRight } = view.getComputedStyle(figure);
  const inner =
    figure.clientWidth - (Number.parseFloat(paddingLeft) || 0) - (Number.parseFloat(paddingRight) || 0);
  // A figure that is not laid out has a width of 0 and gets 520 for the time being; a very narrow
  // one is drawn at 280 or more.
  const width = figure.clientWidth ? Math.max(280, inner) : 520;
  const ratio = view.devicePixelRatio || 1;
  // The bitmap follows the screen's density while drawing stays in CSS pixels: at a ratio of 2, a
  // width of 600 gives 1200 × 420, and the transform below doubles the coordinates.
  const bitmap = { width: Math.round(width * ratio), height: Math.round(height * ratio) };
  if (canvas.width !== bitmap.width || canvas.height !== bitmap.height) Object.assign(canvas, bitmap);
  const context = canvas.getContext('2d');
  if (!context) return undefined;
  context.setTransform(ratio, 0, 0, ratio, 0, 0);
  context.clearRect(0, 0, width, height);
  // A canvas that keeps its size also keeps its drawing state. Without this reset, the right
  // alignment of the axis labels and the 0.7 opacity of the scatter would carry over into the next
  // drawing.
  Object.assign(context, {
    font: '10px system-ui',
    lineWidth: 1,
    fillStyle: colors.label,
    textAlign: 'left',
    globalAlpha: 1,
  });
  return { context, width };
}

/** Draws the grid and the labels, and gives the means to draw in the plot's own units. */
function chartFrame(
  { context, width }: NonNullable<ReturnType<typeof canvasSize>>,
  xs: Range,
  ys: Range,
  xLabel: string,
  yLabel: string,
) {
  const [left, right, top, bottom] = [50, width - 12, 16, height - 35];
  const x = (value: number) => left + ((value - xs[0]) / (xs[1] - xs[0])) * (right - left);
  // Canvas heights grow downwards, so the value is taken off the bottom. With bottom 175, top 16
  // and a range of 0 to 10, a value of 5 lands at 95.5.
  const y = (value: number) => bottom - ((value - ys[0]) / (ys[1] - ys[0])) * (bottom - top);
  function line(points: readonly Point[], color: string, dash: number[] = []): void {
    context.strokeStyle = color;
    context.setLineDash(dash);
    context.beginPath();
    // A missing value breaks the line: the point after it is moved to, not joined. The first point
    // has no predecessor and starts the same way.
    for (const [index, [at, value]] of points.entries())
      if (value !== undefined)
        context[points[index - 1]?.[1] === undefined ? 'moveTo' : 'lineTo'](x(at), y(value));
    context.stroke();
  }
  function squares(points: readonly Point[], color: string): void {
    context.fillStyle = color;
    for (const [at, value] of points)
      if (value !== undefined) context.fillRect(x(at) - 2, y(value) - 2, 4, 4);
  }
  context.fillText(yLabel, left, 10);
  context.fillText(xLabel, left, bottom + 27, width - left);
  context.textAlign = 'right';
  // Five lines, at the quarters of the range, each with its value to the left of the plot.
  for (let step = 0; step <= 4; step++) {
    const value = ys[0] + ((ys[1] - ys[0]) * step) / 4;
    line(
      xs.map(at => [at, value]),
      colors.grid,
    );
    context.fillText(fixed(value), left - 5, y(value) + 3, left - 5);
  }
  return { line, squares };
}

/** The rolling error of the model beside that of the last known price. */
export function drawRmse(
  canvas: HTMLCanvasElement,
  series: readonly { targetTime: number; rmse?: number; baselineRmse?: number }[],
  measure = 'rmse',
): void {
  const surface = canvasSize(canvas);
  if (!surface) return;
  const shown = series.filter(({ rmse }) => Number.isFinite(rmse));
  if (!shown.length)
    return void surface.context.fillText('Les erreurs seront tracées à la clôture de l’horizon.', 12, 45);
  // Points are placed by their rank, not their time, so they stand at even distances. For the MSE
  // the value is squared, 3 becoming 9, while an undefined one stays undefined and leaves a gap.
  const [model, naive] = (['rmse', 'baselineRmse'] as const).map(field =>
    shown.map(({ [field]: value }, index): Point => [index, value && measure === 'mse' ? value ** 2 : value]),
  );
  // Leaves 8% of room above the highest value. The floor of 0.01 keeps the range from being zero,
  // which `chartFrame` would divide by.
  const top = 1.08 * Math.max(0.01, ...[...model, ...naive].map(([, value]) => value ?? 0));
  const span = `${dateTime(shown[0].targetTime)} → ${dateTime(shown.at(-1)!.targetTime)} NY`;
  const name = measure === 'mse' ? 'MSE / EQM (pts²)' : 'RMSE (pts)';
  const { line, squares } = chartFrame(surface, [0, Math.max(1, shown.length - 1)], [0, top], span, name);
  // A path with a single point draws nothing, so one record is shown as squares. They ignore the
  // dash that is passed for the naive series.
  const draw = shown.length === 1 ? squares : line;
  draw(model, colors.model);
  draw(naive, colors.naive, dashed);
}

/** Each forecast move against the move that came. */
export function drawScatter(canvas: HTMLCanvasElement, records: readonly CompletedRecord[]): void {
  const surface = canvasSize(canvas);
  if (!surface) return;
  if (!records.length) return void surface.context.fillText('Aucune prévision arrivée à échéance.', 12, 45);
  const moves = records.map(
    ({ anchor, predicted, actual }) => [predicted - anchor, actual - anchor] as const,
  );
  // Both axes share one reach, which puts zero in the middle and the diagonal at equal moves. An
  // anchor of 100, a forecast of 104 and an outcome of 98 give the point (4, -2) and a reach of
  // 4.32.
  const reach = 1.08 * Math.max(0.25, ...moves.flat().map(Math.abs));
  const range = [-reach, reach] as const;
  const xLabel = 'Mouvement prévu (pts) — diagonale = erreur nulle';
  const { line, squares } = chartFrame(surface, range, range, xLabel, 'Mouvement réel (pts)');
  line(
    range.map(at => [at, at]),
    colors.exact,
    dashed,
  );
  line(
    range.map(at => [at, 0]),
    colors.axis,
  );
  line(
    range.map(at => [0, at]),
    colors.axis,
  );
  // Set after the lines, which stay opaque; squares that overlap then look denser.
  surface.context.globalAlpha = 0.7;
  squares(moves, colors.model);
}
