/*
 * Puts past statistics into spoken sentences, and returns undefined when they don't fit the unit
 * or rest on too few cases. `realtimeHistoricalOutlook` chooses between a forecast from comparable
 * cases and the odds of the session, each with an id built from what it is based on, such as the
 * last closed bar. `realtimeTradeStatistics` does the same for finished trades, from either the
 * history or the loaded sample.
 */
import { whole } from '../../../shell/formats';
import { spokenDuration } from '../../arguments/spoken-forms';
import { journalPercent } from '../../formats';
import { minimumPotCases } from '../../statistics/comparable-windows';
import { minimumContinuationCases } from '../../statistics/continuation/continuation';
import { archiveFrame } from '../../statistics/session-odds';
import type { SessionOdds } from '../../statistics/types';
import type { VoiceDecision } from '../../trade/types';
import type { ForecastScenario, JournalForecast, JournalRow } from '../../types';

/** What usually followed, with an identity that changes when there is something new to say. */
export interface HistoricalOutlook {
  id: string;
  text: string;
}

/**
 * Sets the order in which they are said; all three must be known, or the forecast isn't told.
 */
const outcomes: readonly ForecastScenario['key'][] = ['continuation', 'correction', 'reversal'];

function forecastOutlook(
  { key, direction }: JournalRow,
  forecast: JournalForecast | undefined,
  now: number,
): HistoricalOutlook | undefined {
  // A forecast made for another unit or for the opposite direction would contradict the row.
  if (!forecast || !direction || forecast.key !== key || forecast.direction !== direction) return undefined;
  const { asOf, horizonMs, sampleSize, scenarios, archiveCoverage, closedAt } = forecast;
  // Valid from `asOf` up to, but not including, the end of its horizon: one of 15 minutes made at
  // 10:00 is gone at 10:15.
  const isCurrent = asOf <= now && now < asOf + horizonMs;
  if (!isCurrent || sampleSize < minimumContinuationCases) return undefined;
  const told = outcomes.flatMap(outcome => {
    const scenario = scenarios?.find(known => known.key === outcome);
    const { label, frequency = Number.NaN } = scenario ?? {};
    // A missing frequency is NaN, which fails both comparisons and leaves its outcome out.
    return frequency >= 0 && frequency <= 1 ? [`${label} ${journalPercent(frequency)}`] : [];
  });
  if (told.length < outcomes.length) return undefined;
  const source = archiveCoverage ? 'de l’archive NQ' : 'de l’historique chargé';
  return {
    id: ['outlook', closedAt, archiveCoverage !== undefined, direction].join(':'),
    text: `Sur ${spokenDuration(horizonMs)}, d’après ${whole(sampleSize)} cas comparables ${source}. ${told.join(', ')}.`,
  };
}

function oddsOutlook(
  { probabilities, minutes, sources, archiveCoverage, context }: SessionOdds,
  closedAt: number | undefined,
): HistoricalOutlook {
  const [continuation, pause, reversal] = probabilities.map(journalPercent);
  // The first source gives the group name and the number of cases; the caller makes sure that
  // there is one.
  const [{ key, label, n }] = sources;
  const archive = archiveCoverage ? 'l’archive importée' : 'l’archive intégrée';
  return {
    id: ['session-odds', closedAt, key, n, context.direction, archiveCoverage?.revision].join(':'),
    text: `Pour la prochaine bougie de ${minutes} minutes, estimation par créneau sur ${archive}. Continuation ${continuation}, pause ou correction ${pause}, retournement ${reversal}. Groupe ${label}, ${whole(n)} cas.`,
  };
}

/** What usually followed a unit like this one: on its own past bars, else at this time of day. */
export function realtimeHistoricalOutlook(
  row: JournalRow,
  { forecast, odds }: { forecast?: JournalForecast; odds?: SessionOdds },
  now: number,
): HistoricalOutlook | undefined {
  // The direction must match, and so must the candle length that the archive uses for this unit.
  const fits = odds?.context.direction === row.direction && odds?.minutes === archiveFrame(row.key);
  const fitting = fits && odds?.sources.length ? odds : undefined;
  // Odds with `archiveCoverage` go first. Otherwise the forecast is tried, and the remaining odds
  // are the fallback.
  const counted = fitting?.archiveCoverage ? undefined : forecastOutlook(row, forecast, now);
  return counted ?? (fitting && oddsOutlook(fitting, row.averageSource?.closed.at(-1)?.time));
}

/** How often past trades like the journal's reached their target before their stop. */
export function realtimeTradeStatistics({
  history,
  sample: loaded,
  window,
}: Pick<VoiceDecision, 'history' | 'sample' | 'window'>): string | undefined {
  // A history with too few entries gives way to the loaded sample, which must then reach the same
  // minimum itself.
  const sample = history && history.entered >= minimumPotCases ? history : loaded;
  if (!sample) return undefined;
  const { entered, count, coverage, fullArchive } = sample;
  const { target, stop } = count;
  const isSound = [entered, target, stop].every(cases => Number.isInteger(cases) && cases >= 0);
  // Target and stop may add up to less than the entries, since a trade can reach neither: of 100
  // entries, 55 and 35 leave 10. More than the entries can't be right, so nothing is said.
  if (!isSound || entered < minimumPotCases || target + stop > entered) return undefined;
  // The years are named just for a full archive with known coverage; any other sample is called
  // the loaded history.
  const years = fullArchive && coverage ? [coverage.start, coverage.end].map(date => date.slice(0, 4)) : [];
  const scope = years.length ? `archive NQ ${years.join(' à ')}` : 'historique chargé';
  const [first, missed] = [target, stop].map(cases => journalPercent(cases / entered));
  return `Sur ${entered} entrées comparables, ${scope}, TP avant SL dans ${first} des cas. Stop avant objectif dans ${missed}. Durée ${window || 'du setup'}.`;
}
