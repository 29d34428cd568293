import { clipToPlot } from '../../../chart/layers/segments';
import { type LayerPlan, type LevelMark, ranks, type Surface, slots } from '../../../chart/types';
import { decimal } from '../../../shell/formats';
import type { JournalForecast, VisualCue } from '../../types';
import { projectionPaths } from '../forecast-cue';
import { currentPotProjection, validPotTargets } from './projection';
import { drawForecastDivider, forecastStart, nameForecastSides } from './projection-area';

const background = '#1b2a3d';
const chanceFormat = decimal({ style: 'percent', maximumFractionDigits: 1 });

/** The projection to show: that of a spoken step, else the journal's own, else that of what the chart explains. */
export function shownProjection(
  focus: VisualCue | undefined,
  journal: JournalForecast | undefined,
  now: number,
): JournalForecast | undefined {
  if (focus?.forecastKind === 'recognition') return undefined;
  const focused = currentPotProjection(focus?.forecast, now);
  return focus?.forecastKind === 'pot' ? focused : (journal ?? focused);
}

/** The ends of the paths on the price axis; with `countedOnly`, those whose chance of a touch is known. */
export function pathEnds(forecast: JournalForecast, countedOnly = false): LevelMark[] {
  const targets = validPotTargets(forecast);
  return (forecast.paths ?? []).flatMap((path, index): LevelMark[] => {
    const price = path[path.length - 1];
    const { name, color } = projectionPaths[index];
    const target = targets.find(each => each.price === price);
    if (countedOnly && !target) return [];
    const tag = target ? `${name} · POT ${chanceFormat(target.probability)}` : name;
    return [
      { rank: ranks.potPaths, line: 'none', level: { label: tag, tag, price, color, kind: 'forecast' } },
    ];
  });
}

function fillBackground(surface: Surface): void {
  const { right, top, bottom, box } = surface;
  const start = forecastStart(surface);
  box(start, top, right - start, bottom - top, background);
}

/** All paths begin at the price from which they were computed; the central one is solid. */
function drawPaths(surface: Surface, { anchor, paths = [] }: JournalForecast): void {
  const { context, right, y } = surface;
  const start = forecastStart(surface);
  context.save();
  clipToPlot(surface);
  context.lineWidth = 1.6;
  for (const [index, path] of paths.entries()) {
    const step = (right - start - 4) / path.length;
    context.beginPath();
    context.moveTo(start, y(anchor));
    for (const [place, price] of path.entries()) context.lineTo(start + (place + 1) * step, y(price));
    context.setLineDash(index === 1 ? [] : [4, 3]);
    context.strokeStyle = projectionPaths[index].color;
    context.stroke();
  }
  context.restore();
  drawForecastDivider(surface);
}

/** The three paths of the journal's projection, right of the last candle. */
export function projectionPlan(forecast: JournalForecast): LayerPlan {
  return {
    marks: pathEnds(forecast),
    prices: [forecast.anchor, ...(forecast.paths ?? []).flat()],
    paint: [
      [slots.backdrop, fillBackground],
      [slots.backdrop, nameForecastSides],
      [slots.pot, surface => drawPaths(surface, forecast)],
    ],
  };
}
