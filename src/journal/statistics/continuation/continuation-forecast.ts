import { percentile } from '../../../market-time/indicators/next-bar';
import { sessionClock } from '../../../market-time/time/clock';
import { candleFrameWindow } from '../../unit-window';
import { archiveFrame } from '../session-odds';
import { ageGroup } from '../trend-regime';
import type { AverageSeries, BiasStudy, ContinuationForecast } from '../types';
import { continuationOutcome, matchingCases, minimumContinuationCases } from './continuation';

/** Bars that a forecast looks ahead. */
export const trendForecastSteps = 5;

const forecasts = new WeakMap<BiasStudy, ContinuationForecast>();

type Counts = ContinuationForecast['counts'];

/** The kind of a whole stretch of bars after a case. */
function kindOf(
  study: BiasStudy,
  index: number,
  direction: number,
  after: BiasStudy['bars'],
  sides: readonly (number | undefined)[],
): keyof Counts {
  const finalSide = sides.includes(-direction) ? -direction : sides[sides.length - 1];
  const stretch = {
    h: Math.max(...after.map(({ h }) => h)),
    l: Math.min(...after.map(({ l }) => l)),
    c: after[after.length - 1].c,
  };
  const { averages, bars } = study;
  const { category } = continuationOutcome(averages, index, bars[index], stretch, direction, finalSide);
  if (category === 'continuation') return finalSide === direction ? category : 'other';
  return category === 'reversal' || category === 'other' ? category : 'correction';
}

/** Where trends like that of the last bar went over the next bars; nothing while the study runs or has no trend. */
export function continuationForecast(study: BiasStudy): ContinuationForecast | undefined {
  const { pending, regime, bars, directions, maximumGap = Infinity } = study;
  if (pending || !regime) return undefined;
  const known = forecasts.get(study);
  if (known) return known;

  const { direction } = regime;
  const counts: Counts = { continuation: 0, correction: 0, reversal: 0, other: 0 };
  const changes: number[][] = Array.from({ length: trendForecastSteps }, () => []);
  let total = 0;
  const follows = (index: number) => {
    const { time, h, l, c } = bars[index];
    const gap = time - bars[index - 1].time;
    return gap > 0 && gap <= maximumGap && Number.isFinite(h + l + c) && directions[index] !== undefined;
  };
  for (const { index } of matchingCases(study)) {
    const { c } = bars[index];
    const after = bars.slice(index + 1, index + 1 + trendForecastSteps);
    if (!(c > 0) || after.length < trendForecastSteps || !after.every((_, step) => follows(index + 1 + step)))
      continue;
    const sides = directions.slice(index + 1, index + 1 + trendForecastSteps);
    counts[kindOf(study, index, direction, after, sides)]++;
    total++;
    for (const [step, bar] of after.entries()) changes[step].push((bar.c - c) / c);
  }
  for (const step of changes) step.sort((a, b) => a - b);
  const path = (share: number) => changes.map(step => percentile(step, share));
  const forecast: ContinuationForecast = {
    direction,
    total,
    counts,
    paths: total >= minimumContinuationCases ? [path(0.1), path(0.5), path(0.9)] : undefined,
  };
  forecasts.set(study, forecast);
  return forecast;
}

/** Forecasts that were counted over a long archive. */
export interface ForecastArchive {
  /** First and last date. */
  coverage: readonly [from: string, to: string];
  /** Time up to which it knows the market. */
  end: number;
  /** By unit in minutes, then by direction and what the cases have in common. */
  frames: Readonly<Record<number, Readonly<Record<string, ArchivedForecast>>>>;
}

/** The outcomes (continuation, correction, reversal, other) and the paths of one group of past trends. */
export interface ArchivedForecast {
  counts: readonly [number, number, number, number];
  paths: NonNullable<ContinuationForecast['paths']>;
}

/** The forecasts that come with the product. None do so far: the loaded bars answer instead. */
export const nqProjectionArchive: ForecastArchive = { coverage: ['', ''], end: 0, frames: {} };

const fewestArchiveBars = 50;
/** An older trend is in the last group anyway. */
const longestAge = 31;

/** The side of a bar by its close and by the order of its short and its long averages. */
function averageDirection(study: BiasStudy, index: number): number {
  const value = (kind: AverageSeries['kind'], period: number) =>
    study.averages.find(each => each.kind === kind && each.period === period)?.values[index] ?? Number.NaN;
  const { c } = study.bars[index];
  const sides = (['SMA', 'EMA'] as const).flatMap(kind => [
    Math.sign(c - value(kind, 50)),
    Math.sign(value(kind, 20) - value(kind, 50)),
  ]);
  return sides.every(side => side && side === sides[0]) ? sides[0] : 0;
}

/** The forecast of an archive for the present trend; nothing at a time that the archive already knows. */
export function archivedNqForecast(
  archive: ForecastArchive | undefined,
  study: BiasStudy,
  time: number,
): ContinuationForecast | undefined {
  const { key, bars } = study;
  const table = archive?.frames[key === '1d' ? 1440 : (archiveFrame(key) ?? Number.NaN)];
  if (!archive || !table || !(time >= archive.end) || bars.length < fewestArchiveBars) return undefined;
  const last = bars.length - 1;
  const direction = averageDirection(study, last);
  if (!direction) return undefined;
  let age = 1;
  while (age < longestAge && age <= last && averageDirection(study, last - age) === direction) age++;

  const group = `a${ageGroup(age)}`;
  const hour = Math.floor(sessionClock(candleFrameWindow(key, bars).endFor(bars[last])).minute / 60);
  const cohorts = [
    [`${group}/h${hour}`, `${hour} h NY et durée de tendance comparable`],
    [`h${hour}`, `${hour} h NY`],
    [group, 'durée de tendance comparable'],
    ['all', 'même sens de tendance'],
  ];
  for (const [cohort, label] of cohorts) {
    const found = table[`${direction}/${cohort}`];
    if (!found) continue;
    const [continuation, correction, reversal, other] = found.counts;
    return {
      direction,
      total: continuation + correction + reversal + other,
      counts: { continuation, correction, reversal, other },
      paths: found.paths,
      cohort: label,
      coverage: archive.coverage,
    };
  }
  return undefined;
}
