/*
 * Turns the choice into marks for the price axis, prices to keep in view and painters. A chosen
 * journal projection is handed on whole to its own plan. Otherwise the recognition's targets and
 * the spoken ones become marks, and the scenarios are painted in two slots from one shared
 * picture.
 */
import { highlight } from '../../chart/layers/figures';
import { type ChartFacts, type LayerPlan, type LevelMark, ranks, slots } from '../../chart/types';
import { pathEnds, projectionPlan } from '../../journal/statistics/projection/projection-plan';
import { directionalKeys, recognitionTargetTag, scenarioDirection } from '../../journal/statistics/scenarios';
import type { ForecastChoice } from './choice';
import { drawRecognitionForecast, nameScenarios } from './draw-scenarios';
import { forecastColors } from './projected-candle';
import type { ScenarioForecast } from './types';

function scenarioTargets({ allScenarios = [], direction }: ScenarioForecast = {}) {
  // A scenario without a known target is left out, and a choice without targets gives an empty
  // list.
  return directionalKeys.flatMap(key => {
    const price = allScenarios.find(each => each.key === key)?.target;
    const side = scenarioDirection(key, direction);
    const tag = recognitionTargetTag(key, side);
    const color = side > 0 ? forecastColors.rising : forecastColors.falling;
    return price === undefined ? [] : [{ label: tag, tag, price, color }];
  });
}

/** What the chart draws of a choice: one projection, and each target price once. */
export function forecastPlan(choice: ForecastChoice, facts: ChartFacts): LayerPlan {
  const { pot, potBehind, paths: scenarios, spokenTargets } = choice;
  // Set before the early return, so that the facts hold for either kind of projection.
  facts.projection = pot !== undefined || scenarios.length > 0;
  if (pot) return projectionPlan(pot);
  const targets = scenarioTargets(choice.targets);
  // The first mark at a price wins. Own targets come first, so a spoken 95 gives way to the
  // correction's 95 and its tag.
  const marks = [...targets, ...spokenTargets]
    .filter(({ price }, index, all) => all.findIndex(other => other.price === price) === index)
    .map(
      ({ label = '', tag, price, color = highlight }): LevelMark => ({
        rank: ranks.forecast,
        line: 'none',
        level: { label, tag, price, color, kind: 'forecast' },
      }),
    );
  // Spoken targets are not in the picture: they get a mark but no tick in the area.
  const picture = { direction: choice.targets?.direction, scenarios, targets };
  return {
    marks: [...marks, ...(potBehind ? pathEnds(potBehind, true) : [])],
    prices: scenarios.flatMap(({ path }) => path.flatMap(({ h, l }) => [h, l])),
    paint: [
      [slots.backdrop, surface => nameScenarios(surface, picture)],
      [slots.recognition, surface => drawRecognitionForecast(surface, picture)],
    ],
  };
}
