/*
 * Builds the opening page from top to bottom: title, wrapped filter lines, tiles, then the curve
 * of the running result. Each block starts where the one before it ended, while the foot of the
 * chart is fixed. More filters or tiles therefore make the chart lower, not the page longer.
 */
import { counted } from '../../../shell/french';
import { colors, type PdfPage, page, pageCommands } from '../../pdf/page';
import { fitText, wrap } from '../../pdf/text';
import { rule, tilesAt } from './drawing';
import type { StatsReport } from './report';

const plot = { left: 138, right: 754, bottom: 531 };

function drawCurve(target: PdfPage, { curve, amount }: StatsReport, top: number): void {
  // Starting from 0 keeps the zero line within the chart, even for a curve that stays on one side
  // of it.
  const low = curve.reduce((a, b) => Math.min(a, b), 0);
  const high = curve.reduce((a, b) => Math.max(a, b), 0);
  // For a curve from -30 to 120 the pad is 15, so the scale runs from -45 to 135. A curve that
  // stays at 0 uses a height of 1 instead, since `y` would otherwise divide by zero.
  const pad = 0.1 * (high - low || 1);
  const [start, length] = [low - pad, high - low + 2 * pad];
  const y = (value: number) => plot.bottom - ((value - start) / length) * (plot.bottom - top);
  for (let step = 0; step <= 4; step++) {
    const value = start + (length * step) / 4;
    rule(target, plot.left, plot.right, y(value), colors.grid);
    target.text(page.left, y(value) + 3, amount(value), 8, colors.muted);
  }
  rule(target, plot.left, plot.right, y(0), colors.muted);
  // The curve has one point more than there are closings, its first standing for none. `x` divides
  // by this count, so the caller must pass at least two points.
  const closings = curve.length - 1;
  const x = (index: number) => plot.left + ((plot.right - plot.left) * index) / closings;
  const points = curve.map((value, index) => [x(index), y(value)] as const);
  target.path(points, colors.blue, 1.5);
  target.text(plot.left, 550, '0 clôture', 9, colors.muted);
  target.text(680, 550, counted(closings, 'clôture'), 9, colors.muted);
}

/** The first page: the selection, its figures and its running result. */
export function overviewPage(report: StatsReport): PdfPage {
  const target = pageCommands();
  target.rect(page.left, 32, page.inside, 5, colors.blue);
  target.text(page.left, 68, report.title, 27, colors.ink, true);
  target.text(page.left, 89, fitText(report.subtitle, 10, page.inside), 10, colors.muted);
  const lines = report.filters.flatMap(filter => wrap(filter, 9, page.inside));
  for (const [index, line] of lines.entries())
    target.text(page.left, 108 + 12 * index, line, 9, colors.muted);
  // Two filter lines put the tiles at 109 + 24 = 133, and the heading follows 14 below the place
  // where they end.
  const heading = tilesAt(target, report.metrics, 109 + 12 * lines.length) + 14;
  target.text(page.left, heading, 'PnL réalisé cumulé', 15, colors.ink, true);
  if (report.curve.length > 1) drawCurve(target, report, heading + 22);
  else target.text(page.left, heading + 22, 'Aucune clôture dans cette sélection.', 10, colors.muted);
  return target;
}
