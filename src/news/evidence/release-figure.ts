import type { ReleaseValue } from '../../calendar-macro/calendar/types';
import { consensusClasses } from '../../calendar-macro/fxmacro/series/forecasts';
import { clockTime, type NewsTiming } from '../article/times';
import { isRateRange, type MacroSignal, macroFigure, macroSignal } from './macro-signal';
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

/** Only what forecasters really expected before the release counts. */
export function consensusOf({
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

/** Whether a release of the United States is certain enough to surprise by its figure. */
export function isCertainRelease(release: MacroRelease): boolean {
  const { currency, country, timingVerified, sourceStale, shortTermEligible, status = '' } = release;
  const isDoubtful = timingVerified === false || sourceStale || shortTermEligible === false;
  return (
    (currency || country) === 'USD' && !isDoubtful && !['cancelled', 'time-unannounced'].includes(status)
  );
}

/** What a release measures; nothing for one that doesn't weigh on the Nasdaq-100. */
export function measureOf({ title, indicator = '', unit, impact }: MacroRelease): MacroSignal | undefined {
  const signal = macroSignal(title, indicator, unit ?? '');
  return signal?.secondary && impact !== 'Medium' && impact !== 'High' ? undefined : signal;
}

/** How far the result lies from a consensus, which another source may tell: from -1 to 1. */
export function surpriseOf(
  release: MacroRelease,
  signal: MacroSignal,
  teller: MacroRelease = release,
): number | undefined {
  const expected = consensusOf(teller);
  // The middle of a range against its upper end would be a surprise that isn't one.
  if (signal.family === 'fed' && isRateRange(release.actual) !== isRateRange(expected)) return undefined;
  const actual = macroFigure(release.actual, signal, release.unit ?? '');
  const consensus = macroFigure(expected, signal, teller.unit ?? '');
  return actual === undefined || consensus === undefined
    ? undefined
    : fullAtOne((actual - consensus) / signal.scale);
}

/** How good a source's word on a release is, from 0 to 5. */
export function releaseQuality({
  timingVerified,
  timeBasis,
  forecastMetadata,
  valueBasis,
}: MacroRelease): number {
  const timing = timingVerified && timeBasis === 'release' ? 2 : 0;
  return timing + (forecastMetadata?.preRelease ? 2 : 0) + Number(valueBasis === 'canonical-announcement');
}
