import { writeAt } from '../../../chart/layers/plot-texts';
import type { Surface } from '../../../chart/types';

const color = '#94a9bf';
const labelColor = '#edf6ff';
const font = 'bold 9px system-ui';
const widestGap = 10;

/** Left edge of the room for what is still to come, right of the last candle. */
export function forecastStart({ bars, right, spacing, x }: Surface): number {
  return Math.min(right - 1, x(bars.length - 1) + spacing / 2 + Math.min(spacing, widestGap));
}

/** The line between what happened and what may come. */
export function drawForecastDivider(surface: Surface): void {
  const { top, bottom, line } = surface;
  const start = forecastStart(surface);
  line(start, top, start, bottom, color, [4, 4]);
}

/** The names of both sides of that line where there is room. They stand still: the other texts go around them. */
export function nameForecastSides(surface: Surface): void {
  const { right, top, measure } = surface;
  const start = forecastStart(surface);
  const room = right - start;
  const write = (name: string, left: number) => {
    const place = { left, right: left + measure(name, font), top: top + 3, bottom: top + 14 };
    writeAt(surface, name, place, labelColor, font);
  };
  write('RÉEL', start - 5 - measure('RÉEL', font));
  if (room >= 31) write(room >= 55 ? 'FORECAST' : 'PRÉV.', start + 5);
}
