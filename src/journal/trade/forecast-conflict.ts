/*
 * Weighs a forecast against an entry of one side and answers with a dated note, perhaps a conflict
 * and perhaps a refusal. The checks run from crude to fine: readable dates first, then age, then
 * sound frequencies, and only then the scenarios that point against the side. A failed check
 * returns at once, so the later steps rely on what the earlier ones settled. A likely reversal or
 * continuation refuses the entry, while a likely correction is told as a conflict and leaves the
 * entry open.
 */
import { whole } from '../../shell/formats';
import { entryShare } from '../formats';
import type { ForecastCue } from '../statistics/types';
import type { ForecastScenario, JournalForecast } from '../types';
import { entryPrice, forecastTime, sideName } from './texts';
import type { ForecastConflict, ForecastContext, TradeSide } from './types';

/** What a forecast means for an entry. */
export interface ForecastReading {
  context?: ForecastContext;
  /** A likely scenario against the entry: it never allows a market order. */
  conflict?: ForecastConflict;
  /** French sentence that dates the forecast; empty without one. */
  note: string;
  /** Why there can be no entry at all, in French. */
  refusal?: string;
}

const likelyFrom = 0.65;
/**
 * With fewer cases no scenario raises a conflict, however frequent it is.
 */
const leastCases = 30;
/**
 * The farthest that a JavaScript Date reaches from 1970 in either direction, in milliseconds. NaN
 * fails the comparison too.
 */
const latestTime = 8.64e15;

/** Whether a number can be a date. */
export const isTime = (time: number): boolean => Math.abs(time) <= latestTime;

const isDuration = (ms: number) => Number.isSafeInteger(ms) && ms > 0;

/**
 * 600000 ms is told as 10 minutes, but 90000 ms as 90 seconds, since it isn't a whole number of
 * minutes.
 */
const durationText = (ms: number) =>
  ms % 60_000 === 0 ? `${entryPrice(ms / 60_000)} min` : `${entryPrice(ms / 1000)} s`;

function hasSoundFrequencies(scenarios: readonly ForecastScenario[]): boolean {
  let sum = 0;
  for (const { frequency } of scenarios) {
    // An unknown frequency is no error; it just adds nothing to the sum.
    if (frequency === undefined) continue;
    if (!(frequency >= 0 && frequency <= 1)) return false;
    sum += frequency;
  }
  // The margin forgives rounding when the shares add up to a hair over 1.
  return sum <= 1 + 1e-6;
}

/** The most serious of the likely scenarios against a side. */
function likeliestAgainst(side: TradeSide, scenarios: readonly ForecastScenario[]) {
  // Frequencies that passed the sum check can't hold two scenarios of 0.65 or more, so at most one
  // is found.
  for (const kind of ['reversal', 'continuation', 'correction'] as const) {
    const frequencies = scenarios
      .filter(({ key, direction }) => key === kind && direction === -side)
      .map(({ frequency = 0 }) => frequency);
    // Without a matching scenario this is -Infinity, which stays below the threshold.
    const frequency = Math.max(...frequencies);
    if (frequency >= likelyFrom) return { kind, frequency };
  }
  return undefined;
}

/** The forecast that an entry is compared with: one that can't say how far it looks speaks of no trade. */
export function entryForecast(cue: ForecastCue | undefined): JournalForecast | undefined {
  const forecast = cue?.visual.forecast;
  return forecast && forecast.horizonMs > 0 ? forecast : undefined;
}

/** Compares a forecast with an entry of one side that may last `tradeHorizonMs`. */
export function readForecast(
  forecast: JournalForecast | undefined,
  side: TradeSide,
  now: number,
  tradeHorizonMs: number,
): ForecastReading {
  if (!forecast) return { note: '' };
  const { horizonMs, asOf, closedAt, sampleSize, scenarios = [] } = forecast;
  // One readable date is enough to get past this check; the next one then refuses with its own
  // message.
  if (!isDuration(horizonMs) || !(isTime(asOf) || isTime(closedAt)))
    return {
      note: '',
      refusal:
        'Prévision non datée ou horizon inconnu : attendre des données comparables avant de proposer une entrée.',
    };
  if (!isTime(asOf) || !isTime(closedAt))
    return { note: '', refusal: 'Horodatage de prévision invalide : aucune entrée autorisée.' };
  if (asOf > now || closedAt > now)
    return { note: '', refusal: 'Prévision future par rapport au graphique : aucune entrée autorisée.' };

  // A different horizon changes the note and this flag only: the forecast can still refuse the
  // entry below.
  const comparable = horizonMs === tradeHorizonMs;
  const difference = comparable ? '' : ' : horizons différents, aucun taux transposé au trade';
  const note = `Prévision du ${forecastTime(asOf)} NY, horizon ${durationText(horizonMs)} ; trade ${durationText(tradeHorizonMs)}${difference}.`;
  // An unusable count becomes undefined, and then no conflict can arise.
  const cases = Number.isSafeInteger(sampleSize) && sampleSize >= 0 ? sampleSize : undefined;
  const context = { asOf, horizonMs, tradeHorizonMs, comparable, sampleSize: cases };
  const refuse = (refusal: string) => ({ context, note, refusal: `${refusal} ${note}` });
  // A forecast of ten minutes made at 10:00 still holds at 10:10 sharp.
  if (now - asOf > horizonMs) return refuse('Prévision périmée.');
  if (!hasSoundFrequencies(scenarios))
    return refuse('Fréquences de prévision invalides : attendre une prévision vérifiée.');

  const against = cases !== undefined && cases >= leastCases && likeliestAgainst(side, scenarios);
  if (!against) return { context, note };
  const { kind, frequency } = against;
  const conflict = { kind, direction: -side, frequency, sampleSize: cases, horizonMs, asOf, comparable };
  const share = `${entryShare(frequency)} sur ${whole(cases)} cas`;
  const entry = sideName(side);
  const isLong = side > 0;
  if (kind === 'reversal')
    return {
      conflict,
      ...refuse(
        `Attendre : retournement ${isLong ? 'baissier' : 'haussier'} annoncé à ${share}. Aucune entrée ${entry} tant que cette prévision contraire n’est pas révisée.`,
      ),
    };
  if (kind === 'continuation')
    return {
      conflict,
      ...refuse(
        `Attendre : continuation ${isLong ? 'baissière' : 'haussière'} annoncée à ${share}, contraire à l’entrée ${entry}. Un setup à contre-tendance devrait être validé séparément ; aucune entrée dans ce sens sur cette prévision.`,
      ),
    };
  // Only a correction gets here, so there is no refusal.
  return { context, conflict, note };
}
