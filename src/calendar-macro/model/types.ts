import type { CalendarEvent, ReleaseValue } from '../calendar/types';
import type { Pillar } from './horizons';

/** A publication of any source: each tells only some of these fields. */
export interface MacroRelease extends Partial<Omit<CalendarEvent, 'alternateSources'>> {
  id?: string;
  alternateSources?: readonly MacroRelease[];
  sourceUrl?: string;
  withdrawn?: boolean;
  dateOnly?: boolean;
  updatedAt?: number | string;
  timingVerified?: boolean;
  timeBasis?: string;
  shortTermEligible?: boolean;
  sourceStale?: boolean;
  indicator?: string;
  selectedSeriesId?: string;
  catalogueDiscovered?: boolean;
  frequency?: string;
  /** The observed period, YYYY-MM-DD. */
  period?: string;
  observationDate?: string;
  importanceBasis?: string;
  consensus?: ReleaseValue;
  prediction?: ReleaseValue;
  modelForecast?: ReleaseValue;
  modelForecastMetadata?: ForecastOrigin;
  forecastMetadata?: ForecastOrigin & {
    preRelease?: boolean;
    eventCompatible?: boolean;
    announcementMappingVerified?: boolean;
  };
}

/** Who expected a value, and when. */
export interface ForecastOrigin {
  predictionClass?: string;
  source?: string;
  generatedAt?: number | string;
}

/** A publication whose time and title are known. */
export type TimedRelease = MacroRelease & { time: number; title: string };

/** What the comparison of two values of a series says about equities. */
export interface MacroSignal {
  /** From -1 to 1. */
  signal: number;
  basis: string;
  actual: ReleaseValue;
  baseline: ReleaseValue;
  delta: number;
  scale: number;
  observations: number;
  spanDays: number;
}

/** One scored series of one country. */
export interface MacroEvidence extends MacroSignal {
  country: string;
  key: string;
  pillar: Pillar;
  title: string;
  time: number;
  source: string;
  sourceUrl?: string;
  provider?: string;
  unit?: string | null;
  knownAt?: number;
  fetchedAt?: number;
  impact: string;
  importance: number;
  /** What is left of its weight at its age, from 0 to 1. */
  decay: number;
  /** Present when it is dated by the period that it measures, not by its publication. */
  timeBasis?: 'observation';
  observationPeriod?: string;
  publicationTimeKnown?: boolean;
}

/** What one pillar gives to a country's score. */
export interface MacroPillarScore {
  key: Pillar;
  label: string;
  weight: number;
  score: number;
  coverage: number;
  items: MacroEvidence[];
}

/** A score with what may be made of it. */
export interface MacroVerdict {
  score: number;
  coverage: number;
  qualified: boolean;
  direction: number;
  label: string;
  status: string;
}

/** The reading of one country. */
export interface MacroCountryRow extends MacroVerdict {
  id: string;
  name: string;
  currency: string;
  analysis: string;
  pillars: MacroPillarScore[];
  /** Newest first. */
  evidence: MacroEvidence[];
  upcoming: TimedRelease[];
}
