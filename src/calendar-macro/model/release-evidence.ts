/*
 * Picks the publications that can be scored, gathers them into series and gives one piece of
 * evidence for each series that yields a signal. In the short horizon figures are placed by their
 * time of publication; in the longer ones those of FXMacroData are placed by the period they
 * measure. The loop of readReleases filters and groups, evidenceOf scores a group, and scoreSeries
 * then removes what several sources tell twice. Publications still to come leave the loop early
 * and are returned apart.
 */
import { calendarDay } from '../../market-time/time/clock';
import { calendarDate } from '../../market-time/time/wall-time';
import { publicationIdentity } from '../calendar/event-names';
import { consensusClasses } from '../fxmacro/series/forecasts';
import { type FxIndicatorRule, fxIndicatorRule } from '../fxmacro/series/indicator-rules';
import { macroValue } from '../macro-value';
import { macroCountry } from './countries';
import { type MacroHorizon, macroHorizons } from './horizons';
import { timeOf, withAlternates } from './replay-releases';
import { decayAt, signalFor } from './signal';
import { isPmiComponent, seriesKey, titleRule } from './title-rules';
import type { MacroEvidence, MacroRelease, TimedRelease } from './types';

/** What is asked of the publications. */
export interface ReleaseQuestion {
  countries: readonly string[];
  horizon: MacroHorizon;
  now: number;
}

interface Series {
  country: string;
  rule: FxIndicatorRule;
  /** Its figures are dated by the period that they measure. */
  byPeriod: boolean;
  /**
   * Keyed by the start of the period or the time of publication, one event for each moment. It is
   * never empty once readReleases has stored the series.
   */
  events: Map<number, TimedRelease>;
  /** The country and the indicator of an FXMacroData series. */
  indicator?: string;
  /** It comes from that service's calendar, not from its histories. */
  isCopy: boolean;
}

/**
 * An impact outside this table has no importance, which keeps its publication out of both the
 * scores and the coming week.
 */
const importances: Record<string, number | undefined> = { High: 1, Medium: 0.6, Low: 0.3 };

const isFx = ({ source }: MacroRelease) => Boolean(source?.startsWith('FXMacroData'));
const periodOf = (event: MacroRelease) => event.period ?? event.observationDate;

/** Estimates of models never make a surprise. */
function fxConsensus({ forecastMetadata: origin, ...event }: MacroRelease): boolean {
  // Only the short horizon asks this. One missing mark is enough to refuse the figure.
  if (!event.timingVerified || !event.shortTermEligible || event.timeBasis !== 'release') return false;
  if (!origin || !consensusClasses.includes(origin.predictionClass!)) return false;
  return Boolean(origin.preRelease && origin.eventCompatible && origin.announcementMappingVerified);
}

function isFigure(event: MacroRelease): event is TimedRelease {
  // Passing this check is what lets later code rely on a finite time and a title.
  if (!Number.isFinite(event.time) || !event.title || event.allDay || event.kind === 'Speech') return false;
  return !/speak|speech|minutes|testifies|press conference/i.test(event.title);
}

function ruleOf({ catalogueDiscovered, indicator = '', title }: TimedRelease): FxIndicatorRule | undefined {
  const rule = catalogueDiscovered ? fxIndicatorRule(indicator) : titleRule(title);
  // A component of a PMI is not the activity index itself, so it may not count as growth.
  return rule?.key === 'growth' && isPmiComponent(title) ? undefined : rule;
}

function replaces(event: TimedRelease, kept: TimedRelease): boolean {
  // A later version of a figure from FXMacroData wins; a kept one without a known moment counts as
  // 0 and gives way.
  if (isFx(event) && timeOf(event.knownAt) > (timeOf(kept.knownAt) || 0)) return true;
  // Otherwise the first event stays, unless it lacks a readable forecast and the new one has it.
  return !macroValue(kept.forecast) && macroValue(event.forecast) !== undefined;
}

/** For how many days after its period a series still tells of the present. */
function freshDays({ catalogueDiscovered, frequency = '', indicator, title }: TimedRelease): number {
  // A GDP period that ended on 31 December thus counts until 29 July, while other series outside
  // the catalogue stop after 90 days.
  if (!catalogueDiscovered) return /gdp/i.test(indicator ?? title) ? 210 : 90;
  if (/year|annual/i.test(frequency)) return 550;
  if (/quarter/i.test(frequency)) return 210;
  if (/week/i.test(frequency)) return 35;
  // Monthly series and unknown frequencies end up at 90 days.
  return /daily|day/i.test(frequency) ? 10 : 90;
}

function latestOf({ events }: Series): [time: number, event: TimedRelease] {
  const newest = Math.max(...events.keys());
  return [newest, events.get(newest)!];
}

function evidenceOf(series: Series, { horizon, now }: ReleaseQuestion): MacroEvidence[] {
  const { country, rule, byPeriod } = series;
  const [newest, latest] = latestOf(series);
  // Series dated by period skip the window of the horizon in readReleases, so this is where
  // outdated ones are dropped.
  if (byPeriod && now - newest > freshDays(latest) * calendarDay) return [];
  // The year is counted back from the newest figure, not from now. The events go to signalFor from
  // oldest to newest, with the period as their time where the series is dated by it.
  const events = [...series.events]
    .filter(([time]) => horizon !== 'long' || newest - time <= 366 * calendarDay)
    .sort(([a], [b]) => a - b)
    .map(([time, event]) => (byPeriod ? { ...event, time } : event));
  const signal = signalFor(events, rule, horizon);
  if (!signal) return [];
  // The evidence keeps the publication time of the newest figure, but its decay below runs from
  // the key of the series. A period of 31 January read on 15 March is 43 days old, just under the
  // medium half-life of 45.
  const { title, time, impact, source, sourceUrl, unit } = latest;
  return [
    {
      ...signal,
      country,
      key: seriesKey(title),
      pillar: rule.key,
      title,
      time,
      sourceUrl,
      unit,
      source: source || 'Calendrier économique',
      knownAt: timeOf(latest.knownAt) || undefined,
      impact: impact!,
      importance: importances[impact!]!,
      decay: decayAt(now - newest, horizon),
      ...(byPeriod && { timeBasis: 'observation', observationPeriod: periodOf(latest) }),
      ...(isFx(latest) && { provider: 'fxmacrodata' }),
    },
  ];
}

/**
 * FXMacroData tells a figure in its history and again, in other units, in its calendar, and the free calendar tells it
 * without a unit: it counts once.
 */
function scoreSeries(allSeries: readonly Series[], question: ReleaseQuestion): MacroEvidence[] {
  // Scoring comes before the removal of doubles, so a history that is outdated or gives no signal
  // cannot hide a copy that does.
  const scored = allSeries.flatMap(series => evidenceOf(series, question).map(item => ({ ...series, item })));
  const histories = new Set(scored.flatMap(({ isCopy, indicator }) => (!isCopy && indicator) || []));
  const publicationOf = (series: Series) => publicationIdentity(latestOf(series)[1]);
  const preferred = new Set(scored.filter(({ item }) => item.provider).map(publicationOf));
  // First a calendar copy yields to a scored history of the same country and indicator; then a
  // series from another source yields to one of FXMacroData with the same publication identity.
  return scored
    .filter(series => !series.isCopy || !histories.has(series.indicator!))
    .filter(series => series.item.provider || !preferred.has(publicationOf(series)))
    .map(({ item }) => item);
}

/** The scored series among the publications, and those of the coming week, which never score. */
export function readReleases(
  releases: readonly MacroRelease[],
  question: ReleaseQuestion,
): { evidence: MacroEvidence[]; upcoming: TimedRelease[] } {
  const { countries, horizon, now } = question;
  const oldest = now - macroHorizons[horizon].days * calendarDay;
  const allSeries = new Map<string, Series>();
  const upcoming = new Map<string, TimedRelease>();
  for (const event of withAlternates(releases)) {
    const fx = isFx(event);
    const byPeriod = fx && horizon !== 'short';
    // An event without a time passes this comparison and is refused by isFigure below.
    if (!byPeriod && event.time! < oldest) continue;
    const country = macroCountry(event)!;
    if (!countries.includes(country) || !isFigure(event)) continue;
    const period = fx ? calendarDate(periodOf(event) ?? '') : undefined;
    // The negated comparison also refuses a moment or period that reads as NaN, which a plain
    // "later than now" would let through.
    if (fx && (event.sourceStale || !(timeOf(event.knownAt) <= now && period! <= now))) continue;
    if (event.time > now) {
      // High and medium impact reach 0.6, low does not, and an unknown impact compares as false.
      const isWatched = event.time <= now + 7 * calendarDay && importances[event.impact!]! >= 0.6;
      // Several sources announce the same publication.
      if (isWatched) upcoming.set(`${country}:${event.time}:${event.title}`, event);
      // Nothing after now may reach the scoring below, whatever result it already carries.
      continue;
    }
    if (fx && !byPeriod && !fxConsensus(event)) continue;
    // A figure of 0 passes, because macroValue answers with an object and not with the bare
    // number.
    const rule = importances[event.impact!] && macroValue(event.actual) && ruleOf(event);
    if (!rule) continue;

    const isCopy = fx && event.provider !== undefined;
    const indicator = fx && event.indicator ? `${country}:${event.indicator}` : undefined;
    // The prefix keeps FXMacroData apart from the free calendar, and the last part keeps its copy
    // apart from each selected history: fx:initial_jobless_claims:true beside
    // fx:initial_jobless_claims:a.
    const name = fx
      ? `fx:${event.indicator ?? seriesKey(event.title)}:${isCopy || event.selectedSeriesId}`
      : seriesKey(event.title);
    // The first accepted event settles the rule for the whole series.
    const series = allSeries.get(`${country}:${name}`) ?? {
      country,
      rule,
      byPeriod,
      indicator,
      isCopy,
      events: new Map(),
    };
    allSeries.set(`${country}:${name}`, series);
    // Keyed by period, two versions of the same month meet in one slot and replaces decides
    // between them, instead of both counting as separate figures.
    const time = byPeriod ? period! : event.time;
    const kept = series.events.get(time);
    if (!kept || replaces(event, kept)) series.events.set(time, event);
  }
  return {
    evidence: scoreSeries([...allSeries.values()], question),
    upcoming: [...upcoming.values()].sort((a, b) => a.time - b.time),
  };
}
