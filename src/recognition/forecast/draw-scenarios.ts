/*
 * Paints what is projected right of the last candle. One pass registers the area's names and
 * legend as reserved boxes with a deferred write; the other paints tint, target ticks, lines and
 * candles. Both measure the area from `forecastStart` and do nothing without scenarios or below 12
 * pixels. A long path is first merged into as many candles as its lanes have room for, and the
 * lines run through the closes of those merged candles.
 */
import { textGround } from '../../chart/layers/plot-texts';
import type { Surface } from '../../chart/types';
import {
  drawForecastDivider,
  forecastStart,
  nameForecastSides,
} from '../../journal/statistics/projection/projection-area';
import {
  recognitionLabels,
  recognitionTargetTag,
  scenarioDirection,
} from '../../journal/statistics/scenarios';
import type { CandlePrices } from '../search/types';
import type { PlotScenario } from './choice';
import { drawProjectedCandle, forecastTint, projectedBodyWidth } from './projected-candle';

/**
 * Indexed by what `scenarioDirection` gives, so legend and line of a scenario share one colour.
 */
const pathColors = { 1: '#6ee4aa', 0: '#c9ddef', [-1]: '#ffa0ac' } as const;

/** The scenarios that get a line through their closes. */
const traced = [
  { key: 'continuation', dash: [] },
  { key: 'correction', dash: [4, 3] },
] as const;

const legendFont = '9px system-ui';

/** What the area right of the last candle shows. */
export interface ScenarioPicture {
  direction?: number;
  scenarios: readonly PlotScenario[];
  targets: readonly { price: number; color: string }[];
}

/** Each scenario has a lane in each group of steps: so many groups that a lane keeps two pixels. */
export function scenarioLanes(scenarios: readonly PlotScenario[], start: number, width: number) {
  // The longest path sets the grid, so equal steps of different scenarios stand in the same group.
  // An empty list would give -Infinity; the drawing pass returns before that.
  const steps = Math.max(...scenarios.map(({ path }) => path.length));
  // With 100 pixels and three scenarios, floor(92 / 6) = 15 groups, so 60 steps are merged four to
  // a candle. The minimum of one keeps a group in a very narrow area.
  const groups = Math.min(steps, Math.max(1, Math.floor((width - 8) / (2 * scenarios.length))));
  const step = (width - 8) / groups;
  const slot = step / scenarios.length;
  const lanes = scenarios.map((scenario, lane) => {
    const candles: (CandlePrices & { x: number })[] = [];
    for (let group = 0; group < groups; group++) {
      // A part ends where the next one begins, so no step is lost or counted twice when the
      // division isn't even.
      const part = scenario.path.slice(
        Math.floor((group * steps) / groups),
        Math.floor(((group + 1) * steps) / groups),
      );
      // A shorter path has run out and later parts would be empty too; their high would come out
      // as -Infinity. The first part of a path with steps is never empty, which the line's start
      // relies on.
      if (!part.length) break;
      candles.push({
        x: start + group * step + (lane + 0.5) * slot,
        o: part[0].o,
        h: Math.max(...part.map(({ h }) => h)),
        l: Math.min(...part.map(({ l }) => l)),
        c: part[part.length - 1].c,
      });
    }
    return { ...scenario, candles };
  });
  return { lanes, bodyWidth: projectedBodyWidth(slot) };
}

/** The scenarios with a line, in their looks. */
const tracedOf = <Scenario extends PlotScenario>(scenarios: readonly Scenario[], direction?: number) =>
  traced.flatMap(({ key, dash }) => {
    // Callers pass plain scenarios or lanes; the generic type keeps the candles of a lane for the
    // drawing.
    const scenario = scenarios.find(each => each.key === key);
    return scenario ? [{ ...scenario, key, dash, color: pathColors[scenarioDirection(key, direction)] }] : [];
  });

/** The names of the area and its legend. They stand still: the other texts go around them. */
export function nameScenarios(surface: Surface, { direction, scenarios }: ScenarioPicture): void {
  // The legend needs more room than the names of the two sides: from 12 pixels the sides are
  // named, from 49 the legend joins with short tags, and from 91 it has whole names.
  const { right, top, measure, box, line, text } = surface;
  const start = forecastStart(surface);
  const width = right - start;
  if (!scenarios.length || width < 12) return;
  nameForecastSides(surface);
  if (width < 49) return;
  for (const [row, scenario] of tracedOf(scenarios, direction).entries()) {
    const { key, dash, color, illustrative } = scenario;
    const baseline = top + 24 + 12 * row;
    const wholeName = `${recognitionLabels[key]}${illustrative ? ' · indic.' : ''}`;
    const name = width >= 91 ? wholeName : recognitionTargetTag(key, 0)!;
    const nameLeft = start + 19;
    const place = {
      left: start + 3,
      right: nameLeft + measure(name, legendFont) + 2,
      top: baseline - 9,
      bottom: baseline + 2,
    };
    // Nothing is painted yet. The entry reserves its box, and `write` later fills that same box
    // behind the text, so the two must stay in step.
    surface.taken.push({
      ...place,
      text: name,
      write() {
        box(place.left, place.top, place.right - place.left, place.bottom - place.top, textGround);
        line(start + 5, baseline - 3, start + 15, baseline - 3, color, dash);
        text(name, nameLeft, baseline, { color, font: legendFont });
      },
    });
  }
}

/** The projected candles of the scenarios side by side, with their lines and target ticks. */
export function drawRecognitionForecast(
  surface: Surface,
  { direction, scenarios, targets }: ScenarioPicture,
): void {
  const { context, right, top, bottom, y, line, box } = surface;
  const start = forecastStart(surface);
  const width = right - start;
  if (!scenarios.length || width < 12) return;
  const { lanes, bodyWidth } = scenarioLanes(scenarios, start, width);
  const lined = tracedOf(lanes, direction);

  // The clip keeps wicks, lines and ticks inside the area. It is undone before the divider, which
  // is drawn without this clip or the dashes set here.
  context.save();
  context.beginPath();
  context.rect(start, top, width, bottom - top);
  context.clip();
  box(start, top, width, bottom - top, forecastTint);
  // A tick hugs the right edge and takes at most half of a narrow area: 10 pixels of 20, but 24 of
  // 100.
  for (const { price, color } of targets)
    line(right - Math.min(24, width / 2), y(price), right, y(price), color, [3, 3]);
  // Lines go first so that the candles lie over them. Each starts on the left edge at its first
  // open, then goes through the middle of its lane at every close.
  for (const { candles, dash, color } of lined) {
    context.beginPath();
    context.moveTo(start, y(candles[0].o));
    for (const { x, c } of candles) context.lineTo(x, y(c));
    context.lineWidth = 1;
    context.setLineDash(dash);
    context.strokeStyle = color;
    context.stroke();
  }
  for (const candle of lanes.flatMap(({ candles }) => candles))
    drawProjectedCandle(context, candle, { x: candle.x, y, width: bodyWidth });
  context.restore();
  drawForecastDivider(surface);
}
