/*
 * Draws two histograms with density curves on one page, gains on the left and losses on the right.
 * `drawSide` runs once per entry of `sides`, which gives the group to read, its place and its
 * colours. Both halves share the density scale, so their heights compare directly, but each
 * spreads its own range of values over the full plot width.
 */
import { decimal } from '../../../shell/formats';
import type { VariationDistributionResult } from '../../distribution/distribution';
import { colors, type PdfPage, page } from '../../pdf/page';
import { sectionPage } from '../../pdf/sections';
import { figure, percent } from '../figures/formats';
import { rule } from './drawing';
import type { StatsReport } from './report';

const sides = [
  {
    key: 'bull',
    origin: 32,
    title: 'Gains',
    empty: 'Aucune clôture gagnante.',
    color: colors.green,
    fill: '0.70 0.87 0.79',
  },
  {
    key: 'bear',
    origin: 403,
    title: 'Pertes',
    empty: 'Aucune clôture perdante.',
    color: colors.red,
    fill: '0.94 0.75 0.77',
  },
] as const;

/**
 * The keys are read from the group, and the order decides the place in the legend, two to a line.
 */
const measures = [
  { key: 'mean', label: 'Moyenne', color: colors.blue },
  { key: 'median', label: 'Médiane', color: '0.59 0.34 0.08' },
  { key: 'mode', label: 'Mode estimé', color: '0.42 0.22 0.57' },
  { key: 'sd', label: 'Écart type', color: colors.muted },
] as const;

/** Densities over dollars are thousandths: with two decimals the whole scale would read 0. */
const densityText = decimal({
  maximumFractionDigits: 2,
  maximumSignificantDigits: 2,
  roundingPriority: 'morePrecision',
});

const plot = { width: 309, top: 168, bottom: 406 };

function drawSide(
  target: PdfPage,
  { amount, distributionUnit }: StatsReport,
  { groups, lower, upper, width, total }: VariationDistributionResult,
  { key, origin, title, empty, color, fill }: (typeof sides)[number],
): void {
  const group = groups[key];
  target.text(origin, 112, title, 16, color, true);
  if (!group) {
    target.text(origin, 137, empty, 10, colors.muted);
    return;
  }
  target.text(origin, 136, `${group.count} clôture(s) · ${percent(group.count / total)}`, 10, colors.muted);
  target.text(origin, 155, 'Densité de probabilité', 8, colors.muted);

  // Gathers bars and curves of both sides, whichever is being drawn, so that both calls reach the
  // same peak.
  const heights = [groups.bull, groups.bear].flatMap(side =>
    side ? [...side.bars, ...side.density.map(([, density]) => density)] : [],
  );
  // Leaves 8% of headroom. With a highest density of 0.005 the peak is 0.0054, and that bar rises
  // about 220 of the plot's 238. The floor keeps `y` from dividing by zero when the densities are
  // all zero.
  const peak = 1.08 * Math.max(0.000001, ...heights);
  // Zero is the inner end of both ranges. `x` divides by their length, so a side that has a group
  // needs a bound other than zero.
  const [start, end] = key === 'bull' ? [0, upper] : [lower, 0];
  const left = origin + 35;
  const x = (value: number) => left + (plot.width * (value - start)) / (end - start);
  const y = (density: number) => plot.bottom - ((plot.bottom - plot.top) * density) / peak;
  for (let step = 0; step <= 4; step++) {
    const [density, value] = [(peak * step) / 4, start + ((end - start) * step) / 4];
    rule(target, left, left + plot.width, y(density), colors.grid);
    target.text(origin, y(density) + 3, densityText(density), 8, colors.muted);
    target.text(x(value) - 10, 423, figure(value), 8, colors.muted);
  }
  group.bars.forEach((density, bin) => {
    // Bins are counted from `lower` across both signs, so one that spans zero is cut at it. With
    // `lower` -250 and `width` 100, bin 2 runs from -50 to 50: the gains draw 0 to 50, the losses
    // -50 to 0.
    const from = x(Math.max(start, lower + bin * width));
    const to = x(Math.min(end, lower + (bin + 1) * width));
    // A bin that lies wholly on the other side ends up with `to` at or before `from` and is
    // skipped.
    if (density && to > from)
      target.rect(from, y(density), Math.max(0, to - from - 0.5), plot.bottom - y(density), fill);
  });
  // Points beyond the range are dropped rather than moved to its edge, which would bend the curve.
  const curve = group.density
    .filter(([value]) => value >= start && value <= end)
    .map(([value, density]) => [x(value), y(density)] as const);
  target.path(curve, color, 1.5);
  target.text(left, 443, `PnL par clôture (${distributionUnit})`, 9, colors.muted);

  measures.forEach((measure, index) => {
    const value = group[measure.key];
    // The standard deviation is a spread, not a place on the axis, so it gets a legend entry but
    // no dashed line. Dashes are 4 long and start every 7.
    if (measure.key !== 'sd')
      for (let top = plot.top; top < plot.bottom; top += 7) {
        const dash = [top, top + 4].map(at => [x(value), at] as const);
        target.path(dash, measure.color);
      }
    const text = `${measure.label} ${amount(value)}`;
    target.text(origin + (index % 2) * 174, 472 + Math.floor(index / 2) * 20, text, 9, measure.color, true);
  });
}

/** The gains and the losses side by side, on one scale. */
export function distributionPage(report: StatsReport, result: VariationDistributionResult): PdfPage {
  const scope = report.journalDay
    ? `Clôtures de la séance du ${report.journalDay}`
    : 'Toutes les clôtures filtrées';
  const target = sectionPage('Distribution des gains et des pertes', scope);
  for (const side of sides) drawSide(target, report, result, side);
  target.text(page.left, 550, `${result.neutral} clôture(s) à zéro`, 9, colors.muted);
  return target;
}
