import { roundToTick } from '../../market-time/levels/price-grid';
import type { Bar } from '../../market-time/types';
import { number, whole } from '../../shell/formats';
import { visualCue } from '../analysis/visual-cues';
import { journalPercent, journalPercentNumber } from '../formats';
import type { PassMarket } from '../pass/record';
import { percentages } from '../percentages';
import type { ForecastScenario, JournalForecast } from '../types';
import { candleFrameWindow, frameDuration } from '../unit-window';
import { minimumPotCases } from './comparable-windows';
import { minimumContinuationCases } from './continuation/continuation';
import {
  archivedNqForecast,
  continuationForecast,
  nqProjectionArchive,
  trendForecastSteps,
} from './continuation/continuation-forecast';
import { directionalKeys, directionalScenarioLabel, scenarioDirection } from './scenarios';
import { projectionTouchProbabilities } from './touch-odds';
import type { BiasStudy, ContinuationForecast, ForecastCue, PathTouch } from './types';

const colors = { 1: '#79e4ba', 0: '#e0eaf5', [-1]: '#ff9eab' } as const;

/** The three paths of a projection: the 10th, the 50th and the 90th percentile of the past moves. */
export const projectionPaths: readonly { name: string; color: string }[] = [
  { name: 'Bas P10', color: colors[-1] },
  { name: 'Central P50', color: '#a8d7ff' },
  { name: 'Haut P90', color: colors[1] },
];

const outcomes = [...directionalKeys, 'other'] as const;

/** The four ways in which a trend may go on. */
export function projectionScenarios(direction: number): ForecastScenario[] {
  return outcomes.map(key => {
    const side = scenarioDirection(key, direction);
    const label = key === 'other' ? 'Autres cas' : directionalScenarioLabel(key, side);
    return { key, label, direction: side, color: colors[side] };
  });
}

/** The time at which an archive was read, and the sample that it gave, if any. The projection begins then. */
export interface ArchivedSample {
  sample?: ContinuationForecast;
  time: number;
}

/** Only a live Nasdaq future is projected from now; any other market from its last close. */
export function archiveReading(
  { nasdaq, replay, now }: Pick<PassMarket, 'nasdaq' | 'replay' | 'now'>,
  study: BiasStudy,
): ArchivedSample | undefined {
  if (!nasdaq || replay) return undefined;
  return { time: now, sample: archivedNqForecast(nqProjectionArchive, study, now) };
}

function coverageText({ total, coverage, cohort }: ContinuationForecast): string {
  if (!coverage) return `${whole(total)} cas · historique chargé`;
  return [`NQ ${coverage[0]} au ${coverage[1]}`, cohort, `${whole(total)} cas`].filter(Boolean).join(' · ');
}

/** Where the cases come from, as it is spoken. */
function sourceText({ coverage }: ContinuationForecast): string {
  const [from, to] = (coverage ?? []).map(date => date.slice(0, 4));
  return from ? `du NQ de ${from} à ${to}` : 'de l’historique chargé';
}

function potSummary(touches: readonly PathTouch[]): string {
  const targets = touches.map(({ price, probability }, index) => {
    const chance = probability === undefined ? 'non chiffré' : journalPercent(probability);
    return `${projectionPaths[index].name} ${number(price)} · ${chance}`;
  });
  const cases = Math.max(...touches.map(({ total }) => total));
  return (
    `POT des cibles sur ${trendForecastSteps} bougies : ${targets.join(' | ')}` +
    ` · historique chargé, ${whole(cases)} cas comparables (minimum ${minimumPotCases})`
  );
}

/** The time that a projection looks ahead, in ms and in words; a unit without a length has none. */
function horizonOf(key: string): { ms: number; window: string; minutes: string } {
  const ms = trendForecastSteps * (frameDuration(key) ?? 0);
  return {
    ms,
    window: `${trendForecastSteps} prochaines bougies`,
    minutes: ms ? ` (${Number((ms / 60_000).toFixed(2))} min)` : '',
  };
}

/** The scenarios of a projection with how often each came true, in whole per cents that add up to 100. */
function countedScenarios(scenarios: readonly ForecastScenario[], counts: ContinuationForecast['counts']) {
  const shares = percentages(scenarios.map(({ key }) => [key, counts[key]]));
  return scenarios.map(scenario => {
    const frequency = shares[scenario.key] / 100;
    return { ...scenario, frequency, text: `${scenario.label} ${journalPercent(frequency)}` };
  });
}

/**
 * The projection of a studied unit from a price over its next bars: how often each scenario came true, three paths, and
 * how often their ends were touched. With too few cases it says so. Nothing without a price or a trend.
 */
export function forecastForVoice(
  study: BiasStudy,
  label: string,
  price: number | undefined,
  tickSize = 0,
  archived?: ArchivedSample,
): ForecastCue | undefined {
  const sample = archived?.sample ?? continuationForecast(study);
  if (!sample || !(price! > 0 && price! < Infinity)) return undefined;
  const { key, bars } = study;
  const { total, counts, coverage } = sample;
  const last: Bar | undefined = bars[bars.length - 1];
  if (!last) return undefined;

  const anchor = roundToTick(price!, tickSize);
  const paths = sample.paths?.map(path => path.map(change => roundToTick(anchor * (1 + change), tickSize)));
  const touches = projectionTouchProbabilities(study, anchor, paths, trendForecastSteps);
  const labelled = projectionScenarios(sample.direction);
  const scenarios = paths && countedScenarios(labelled, counts);
  const { ms, window, minutes } = horizonOf(key);
  const cases = coverageText(sample);
  const forecast: JournalForecast = {
    key,
    anchor,
    paths,
    touchProbabilities: touches,
    scenarios,
    sampleSize: total,
    direction: sample.direction,
    horizonMs: ms,
    asOf: archived?.time ?? candleFrameWindow(key, bars).endFor(last),
    closedAt: last.time,
    summary: scenarios
      ? [...scenarios.map(({ text }) => text), cases].join(' · ')
      : `Historique insuffisant · ${total}/${minimumContinuationCases} cas comparables`,
    potSummary: paths && potSummary(touches),
    coverage: cases,
    archiveCoverage: coverage && [coverage[0], coverage[1]],
    title: `Projection · ${label} · ${window}${minutes}`,
  };
  const shares = scenarios?.map(
    scenario => `${scenario.label}, ${journalPercentNumber(100 * scenario.frequency)} pour cent.`,
  );
  return {
    signature: [last.time, total, ...outcomes.map(outcome => counts[outcome])].join(':'),
    text: shares
      ? `Sur les ${window}, d’après ${whole(total)} cas comparables ${sourceText(sample)}. ${shares.join(' ')}`
      : `Projection à ${trendForecastSteps} bougies. Historique comparable insuffisant.`,
    visual: { ...visualCue({ key, label }, 'Projection historique'), forecast, fitLevels: true },
  };
}
