/*
 * Draws the trend lines of the units whose overlays ask for them and writes a name at the end of
 * each. `plan` finds the lines once and hands the same list to two paint steps, strokes in one
 * slot and names in another, so both agree within a drawing.
 */
import { chartBars } from '../chart-data';
import { chartTrendLines, type TrendLine, trendLineOverlay } from '../detectors/chart-trends';
import { type ChartLayer, type Surface, slots } from '../types';
import { nameLine, namesSlot } from './plot-texts';
import { clipToPlot, drawProjected } from './segments';
import { unitDeps } from './unit-deps';

/** The automatic trend lines of all units that show them. They don't widen the scale: far away they leave the plot. */
export function trendsLayer(): ChartLayer {
  return {
    id: 'trends',
    order: 50,
    plan(input) {
      const { bars, series, overlays, source, unitKey, cutoff } = input;
      if (!Object.values(overlays).some(kinds => kinds.includes(trendLineOverlay))) return undefined;
      // The list from `unitDeps` decides when the search runs again, so whatever else the
      // detection comes to read must be added there, or old lines stay on screen.
      const lines = input.memo(trendLineOverlay, unitDeps(input, [trendLineOverlay]), () =>
        chartTrendLines(bars, series, overlays, source, unitKey, cutoff, chartBars),
      );
      return {
        paint: [
          [slots.trends, surface => drawTrends(surface, lines)],
          [namesSlot, surface => nameTrends(surface, lines)],
        ],
      };
    },
  };
}

function drawTrends(surface: Surface, lines: readonly TrendLine[]): void {
  clipToPlot(surface);
  for (const { segments, color } of lines) drawProjected(surface, segments, color, [5, 4]);
}

function nameTrends(surface: Surface, lines: readonly TrendLine[]): void {
  const { x, y } = surface;
  for (const { segments, color, field, label } of lines) {
    // The name hangs on the end of the last segment: 5 pixels above it for highs, 12 below it for
    // lows.
    const [, , endX, endPrice] = segments[segments.length - 1];
    const isHigh = field === 'h';
    const line = y(endPrice);
    nameLine(surface, {
      text: `${isHigh ? 'Sommets' : 'Creux'} · ${label}`,
      unit: label,
      x: x(endX) - 4,
      y: line + (isHigh ? -5 : 12),
      line,
      color,
    });
  }
}
