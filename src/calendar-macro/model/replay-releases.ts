import type { MacroRelease } from './types';

/** A time that a source gives in ms or as a text; not a number when it gives none. */
export const timeOf = (value: number | string | undefined): number =>
  typeof value === 'string' ? Date.parse(value) : (value ?? NaN);

/** Each publication followed by what other sources tell of it. */
export function withAlternates<Release extends MacroRelease>(events: readonly Release[]): Release[] {
  return events.flatMap(event => [event, ...((event.alternateSources ?? []) as Release[])]);
}

const noPublicationTime = ['observation', 'first-seen', 'received', 'scheduled', 'estimated'];

function wasKnown(event: MacroRelease, now: number): boolean {
  if (!Number.isFinite(event.time) || event.time! > now) return false;
  if (event.cancelled || event.withdrawn || event.allDay || event.dateOnly) return false;
  if (event.timingVerified === false || event.timePrecision === 'day') return false;
  if (noPublicationTime.includes(event.timeBasis!)) return false;
  const learnt = [event.knownAt ?? event.fetchedAt, event.actualKnownAt, event.updatedAt];
  return !learnt.some(time => timeOf(time) > now);
}

/** The publications as they were known at a time of the past, without forecasts that were made later. */
export function replayMacroReleases<Release extends MacroRelease>(
  events: readonly Release[],
  now: number,
): Release[] {
  return withAlternates(events)
    .filter(event => wasKnown(event, now))
    .map(event => {
      const known: MacroRelease = { ...event };
      delete known.alternateSources;
      if (timeOf(known.modelForecastMetadata?.generatedAt) > now) {
        delete known.modelForecast;
        delete known.modelForecastMetadata;
        delete known.prediction;
      }
      if (timeOf(known.forecastMetadata?.generatedAt) > now) {
        delete known.forecast;
        delete known.forecastMetadata;
      }
      return known as Release;
    });
}
