import type { ReleaseValue } from '../../calendar-macro/calendar/types';
import { consensusClasses } from '../../calendar-macro/fxmacro/series/forecasts';
import type { BiasEvidence } from '../../journal/adjustments/types';
import type { NewsWeights } from '../../journal/types';
import { minute } from '../../market-time/time/clock';
import { clockTime, isTimedBiasNews, type NewsTiming } from '../article/times';
import { isInflation, isRateRange, type MacroSignal, macroFigure, macroSignal } from './macro-signal';
import { fullAtOne } from './surprise';

/** What the bias reads of a publication of the calendar or of a series. */
export interface MacroRelease extends NewsTiming {
  title: string;
  currency?: string;
  country?: string;
  impact?: string;
  actual?: ReleaseValue;
  forecast?: ReleaseValue;
  consensus?: ReleaseValue;
  unit?: string | null;
  indicator?: string;
  source?: string;
  provider?: string;
  status?: string;
  sourceStale?: boolean;
  shortTermEligible?: boolean;
  valueBasis?: string;
  alternateSources?: readonly MacroRelease[];
  forecastMetadata?: {
    preRelease?: boolean;
    eventCompatible?: boolean;
    reconstructedWithLaterData?: boolean;
    generatedAt?: number | string;
    predictionClass?: string;
  };
}

/** What the two kinds of macro evidence can weigh. */
export type MacroWeights = Pick<NewsWeights, 'majorMacro' | 'otherMacro'>;

/** A figure that can be compared with its consensus. */
interface Figure {
  release: MacroRelease;
  time: number;
  signal: MacroSignal;
  surprise: number;
}

/** Figures so close belong to one publication. */
const together = 5 * minute;

/** Only what forecasters really expected before the release counts. */
function consensusOf({
  forecastMetadata: about,
  forecast,
  consensus,
  time,
}: MacroRelease): ReleaseValue | undefined {
  if (about) {
    const { preRelease, eventCompatible, reconstructedWithLaterData, generatedAt, predictionClass } = about;
    if (preRelease === false || eventCompatible === false || reconstructedWithLaterData) return undefined;
    if (clockTime(generatedAt) >= time!) return undefined;
    if (predictionClass && !consensusClasses.includes(predictionClass)) return undefined;
  }
  return forecast ?? consensus;
}

function isUsable(release: MacroRelease, now: number): boolean {
  const { currency, country, timingVerified, sourceStale, shortTermEligible, status = '' } = release;
  if ((currency || country) !== 'USD' || !isTimedBiasNews(release, now)) return false;
  const isDoubtful = timingVerified === false || sourceStale || shortTermEligible === false;
  return !isDoubtful && !['cancelled', 'time-unannounced'].includes(status);
}

function figureOf(release: MacroRelease): Figure | undefined {
  const unit = release.unit ?? '';
  const signal = macroSignal(release.title, release.indicator ?? '', unit);
  if (!signal || (signal.secondary && release.impact !== 'Medium' && release.impact !== 'High'))
    return undefined;
  const expected = consensusOf(release);
  // The middle of a range against its upper end would be a surprise that isn't one.
  if (signal.family === 'fed' && isRateRange(release.actual) !== isRateRange(expected)) return undefined;
  const actual = macroFigure(release.actual, signal, unit);
  const consensus = macroFigure(expected, signal, unit);
  if (actual === undefined || consensus === undefined) return undefined;
  return { release, time: release.time!, signal, surprise: fullAtOne((actual - consensus) / signal.scale) };
}

function quality({ timingVerified, timeBasis, forecastMetadata, valueBasis }: MacroRelease): number {
  const timing = timingVerified && timeBasis === 'release' ? 2 : 0;
  return timing + (forecastMetadata?.preRelease ? 2 : 0) + Number(valueBasis === 'canonical-announcement');
}

function replaces(figure: Figure, kept: Figure): boolean {
  if (Math.abs(figure.time - kept.time) > together) return figure.time > kept.time;
  const byPeriod = (figure.signal.periodRank ?? 0) - (kept.signal.periodRank ?? 0);
  return (byPeriod || quality(figure.release) - quality(kept.release)) > 0;
}

function figureText({ release }: Figure): string {
  const { title, actual, unit } = release;
  const published = typeof actual === 'number' && unit ? `${actual} ${unit}` : actual;
  return `${title} ${published} contre ${consensusOf(release)} attendu`;
}

function familyEvidence(all: Figure[], config: MacroWeights): BiasEvidence {
  const time = Math.max(...all.map(figure => figure.time));
  const figures = all
    .filter(figure => time - figure.time <= together)
    .sort((a, b) => b.signal.part - a.signal.part);
  const lead = figures[0].signal;
  const loneShare =
    figures.length === 1 && isInflation(lead) ? (lead.component === 'core' ? 0.8 : 0.7) : undefined;
  const score = figures.reduce(
    (sum, { surprise, signal }) => sum + surprise * signal.sign * (loneShare ?? signal.part),
    0,
  );
  const category = lead.secondary ? 'otherMacro' : 'majorMacro';
  const sources = new Set(figures.map(({ release }) => release.source || release.provider));
  return {
    key: `macro:${lead.family}`,
    time,
    title: figures.map(figureText).join(' · '),
    direction: Math.abs(score) < 0.00001 ? 0 : Math.sign(score),
    weight: Math.abs(score) * config[category] * lead.intensity,
    verified: true,
    priority: lead.secondary ? 2 : 4,
    category,
    source: [...sources].filter(Boolean).join(' / '),
    signalBasis: 'Résultat comparé au consensus',
  };
}

/** What the recent figures of the United States weigh against their consensus: one piece for each family. */
export function macroReleaseEvidence(
  economy: readonly MacroRelease[],
  now: number,
  config: MacroWeights,
): BiasEvidence[] {
  const families = new Map<string, Map<string, Figure>>();
  function offer(release: MacroRelease): void {
    const figure = isUsable(release, now) && figureOf(release);
    if (!figure) return;
    const { family, component } = figure.signal;
    const components = families.get(family) ?? new Map<string, Figure>();
    const kept = components.get(component);
    if (!kept || replaces(figure, kept)) families.set(family, components.set(component, figure));
  }
  for (const release of economy) {
    if (release.cancelled) continue;
    offer(release);
    release.alternateSources?.forEach(offer);
  }
  return [...families.values()].map(components => familyEvidence([...components.values()], config));
}
