import { calendarDay } from '../../market-time/time/clock';
import { clamp } from '../../shell/values/clamp';
import type { FxIndicatorRule } from '../fxmacro/series/indicator-rules';
import { type MacroValue, macroValue } from '../macro-value';
import { type MacroHorizon, macroHorizons } from './horizons';
import { headlinePmi } from './title-rules';
import type { MacroSignal, TimedRelease } from './types';

/** How a value stands to its baseline, on a scale of 15 % of it and at least `floor`. */
export function compareValues(
  actual: number,
  baseline: number,
  { floor, polarity }: Pick<FxIndicatorRule, 'floor' | 'polarity'>,
): Pick<MacroSignal, 'delta' | 'scale' | 'signal'> {
  const delta = actual - baseline;
  const scale = Math.max(Math.abs(baseline) * 0.15, floor);
  return { delta, scale, signal: clamp(delta / scale, -1, 1) * polarity };
}

/** A signal in which the level of a figure counts more than its change. */
export const withLevel = (signal: number, level: number): number => 0.6 * clamp(level, -1, 1) + 0.4 * signal;

/** Falling prices are a risk, never a welcome disinflation. */
export const withDeflation = (signal: number, yearlyRate: number): number =>
  yearlyRate < 0 ? Math.min(signal, -0.5) : signal;

/** What is left of a figure's weight at an age in ms. */
export const decayAt = (age: number, horizon: MacroHorizon): number =>
  2 ** (-age / (macroHorizons[horizon].halfLife * calendarDay));

const bases: Record<MacroHorizon, string> = {
  short: 'surprise contre consensus',
  medium: 'évolution contre précédent',
  long: 'tendance sur au moins 3 publications couvrant 90 jours',
};

function floorOf(title: string, actual: MacroValue, rule: FxIndicatorRule): number {
  if (headlinePmi(title)) return 2;
  if (actual.unit === 'percent' || /rate|gdp|sales|production|spending/i.test(title))
    return rule.key === 'rates' ? 0.25 : rule.key === 'growth' ? 0.5 : 0.2;
  return /claims|claimant|job openings/i.test(title) ? 30_000 : rule.floor;
}

/** The signal of a series whose publications are given by time, one for each; nothing without a fit baseline. */
export function signalFor(
  events: readonly TimedRelease[],
  rule: FxIndicatorRule,
  horizon: MacroHorizon,
): MacroSignal | undefined {
  const latest = events.at(-1)!;
  const { title } = latest;
  const spanDays = (latest.time - events[0].time) / calendarDay;
  const baseline = {
    short: latest.forecast,
    medium: macroValue(latest.previous) ? latest.previous : events.at(-2)?.actual,
    long: events.length >= 3 && spanDays >= 90 ? events[0].actual : undefined,
  }[horizon];
  const actual = macroValue(latest.actual);
  const before = macroValue(baseline);
  if (!actual || !before) return undefined;
  const units = [actual.unit, before.unit];
  if (actual.unit !== before.unit && !units.includes('unspecified')) return undefined;
  const isPmi = headlinePmi(title);
  if (isPmi && [actual, before].some(({ value }) => value < 0 || value > 100)) return undefined;

  const compared = compareValues(actual.value, before.value, {
    ...rule,
    floor: floorOf(title, actual, rule),
  });
  let { signal } = compared;
  if (isPmi && horizon !== 'short') signal = withLevel(signal, (actual.value - 50) / 5);
  if (rule.key === 'inflation' && /y\/y|yoy|annual/i.test(title))
    signal = withDeflation(signal, actual.value);
  return {
    ...compared,
    signal,
    basis: bases[horizon],
    actual: latest.actual!,
    baseline: baseline!,
    observations: events.length,
    spanDays,
  };
}
