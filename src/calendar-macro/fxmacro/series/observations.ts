/*
 * Turns announcement answers into observations for display and carries them over between downloads
 * and sessions. Rows are put in date order and normalized, unchanged observations get their
 * first-seen time and forecasts back from the saved ones, and what comes from the storage is
 * checked before use. Two kinds of time run through it: a verified release time and the moment a
 * value was first seen, which stands in when the release can't be verified. Values without a
 * usable form are left out, not approximated.
 */
import { safeLink } from '../../../shell/net/parse-address';
import { ServiceError } from '../../../shell/net/service-error';
import {
  type AnswerRow,
  answerRows,
  isDate,
  isIndicator,
  isNumber,
  isRow,
  isValueText,
  plainText,
  stampTime,
  unixTime,
} from '../answer-values';
import { currencyCountry, fxMacroCountries } from './countries';
import { type FxForecasts, hasValidConsensus } from './forecasts';
import { type FxIndicatorRule, fxIndicatorRule } from './indicator-rules';
import { type FxValueForm, fxGenericRepresentation, isFixedIndicator, representation } from './value-forms';

/** One published observation of a series, with what was expected before it. */
export interface FxObservation extends FxForecasts {
  /**
   * The announcement's id, or currency, series and date joined when the service gives none.
   */
  id: string;
  title: string;
  /** The release when its time is verified, else the moment at which the value was first seen. */
  time: number;
  currency: string;
  country: string;
  impact: 'High';
  kind: 'High';
  actual: string;
  actualSuffix: string;
  /**
   * Has the suffix of actual; missing when the earlier value is unknown or in another unit.
   */
  previous?: string;
  source: string;
  period: string;
  observationDate: string;
  knownAt: number;
  fetchedAt: number;
  timingVerified: boolean;
  publicationTimeStatus: string;
  timeBasis: 'release' | 'observation';
  /**
   * Also set when the timing isn't verified; time doesn't use it then.
   */
  scheduledTime?: number;
  indicator: string;
  unit: string;
  selectedSeriesId: string;
  observationId?: string;
  vintageStatus: string;
  firstRelease: boolean;
  /** Good enough to count as a surprise of the last minutes. */
  shortTermEligible: boolean;
  valueBasis: 'normalized' | 'explicit_derived_change';
  frequency?: string;
  sourceUrl?: string;
  sourceStale?: boolean;
  importanceBasis: string;
  /** The series was found in the data catalogue. */
  catalogueDiscovered?: true;
  fxRule?: FxIndicatorRule;
  /** The series has no direction for equities. */
  contextOnly?: boolean;
  analysisNote?: string;
}

/** What an announcements answer is read for. */
export interface AnnouncementOptions {
  currency?: string;
  indicator?: string;
  fetchedAt?: number;
  /** The series' member of the data catalogue. */
  metadata?: AnswerRow;
  /** Reads any series of the data catalogue, not only the fixed ones. */
  dynamic?: boolean;
}

const dayOf = (date: string) => Date.parse(`${date}T00:00:00Z`);

const europeanCountries: Record<string, string> = {
  de: 'DE',
  germany: 'DE',
  deutschland: 'DE',
  fr: 'FR',
  france: 'FR',
  it: 'IT',
  italy: 'IT',
  es: 'ES',
  spain: 'ES',
};

/** The country of a row: series of the euro may belong to one of its members. */
function countryFor(row: AnswerRow, payload: AnswerRow, currency: string): string {
  if (currency !== 'EUR') return currencyCountry[currency];
  // The row's own place goes before the answer's. " Germany " is trimmed and lowered to give DE; a
  // missing or unlisted place gives EZ.
  const place = row.country || row.geography || payload.country || payload.geography;
  return europeanCountries[plainText(place).trim().toLowerCase()] ?? 'EZ';
}

/**
 * Needs BigInt, as today's count of nanoseconds is beyond what a number holds exactly. The
 * division drops the rest: "1772803804123456789" becomes 1772803804123.
 */
const nanoseconds = (value: unknown) =>
  typeof value === 'string' && /^\d+$/.test(value) ? Number(BigInt(value) / 1_000_000n) : undefined;

/** When the service had the value: the first of its clocks that isn't ahead of the download. */
function captureTime(row: AnswerRow, fetchedAt: number): number {
  const timing = isRow(row.release_timing) ? row.release_timing : {};
  const clocks = [
    stampTime(timing.available_at),
    stampTime(row.collected_at_iso),
    stampTime(timing.collected_at),
    nanoseconds(row.collected_at_ns_string),
    nanoseconds(row.observed_at_ns_string),
  ];
  // The order of the list decides, not the age: available_at wins even when a later clock in the
  // list shows an earlier time. With no usable clock the download counts, so the result is at most
  // fetchedAt.
  return clocks.find(time => isNumber(time) && time <= fetchedAt) ?? fetchedAt;
}

/**
 * Status and precision must be stated, whereas the two flags count only when they are true: a row
 * without them passes.
 */
const hasVerifiedTiming = (row: AnswerRow) =>
  row.publication_time_status === 'confirmed' &&
  row.publication_time_precision === 'minute' &&
  row.release_time_assumed !== true &&
  row.release_time_upper_bound !== true;

/** What the catalogue adds to an observation of one of its series. */
function catalogueFields(
  payload: AnswerRow,
  metadata: AnswerRow,
  { rule }: FxValueForm,
): Partial<FxObservation> {
  const series = isRow(payload.selected_series) ? payload.selected_series : {};
  // Staleness can be reported by the answer or by the catalogue's coverage; one of them is enough.
  const quality = isRow(payload.data_quality) && payload.data_quality.is_stale === true;
  const frequency = series.period_aggregation || metadata.frequency || series.frequency;
  // Spread last over the observation, so these values replace the general frequency and staleness.
  return {
    catalogueDiscovered: true,
    fxRule: rule,
    contextOnly: !rule,
    frequency: plainText(frequency) || undefined,
    sourceStale: quality || (isRow(metadata.coverage) && metadata.coverage.freshness_quality === 'stale'),
    analysisNote: rule
      ? 'Série du catalogue ; contribution selon unité, horizon et qualité.'
      : 'Donnée chargée en contexte ; sens actions ambigu, sans direction arbitraire.',
  };
}

/**
 * The observations of one announcements answer, without what can't be shown truly or is still to come. Fails when the
 * answer belongs to another series.
 */
export function normalizeFxAnnouncements(
  payload: unknown,
  options: AnnouncementOptions = {},
): FxObservation[] {
  const answer = isRow(payload) ? payload : {};
  const { fetchedAt = Date.now(), metadata = {}, dynamic = false } = options;
  // What the caller asked for wins over what the answer says, and the check below compares the
  // two. Without options the answer is compared with itself, and the known currencies and series
  // are the limit.
  const currency = (options.currency ?? plainText(answer.currency)).toUpperCase();
  const indicator = options.indicator ?? plainText(answer.indicator);
  const isFixed = isFixedIndicator(indicator);
  const rows = answerRows(answer);
  if (
    !Object.hasOwn(currencyCountry, currency) ||
    !(isFixed || (dynamic && isIndicator(indicator))) ||
    plainText(answer.currency).toUpperCase() !== currency ||
    answer.indicator !== indicator ||
    !rows
  )
    throw new ServiceError('invalid', 'Réponse FXMacroData incompatible avec la série demandée.');

  const formOf = (row: AnswerRow) =>
    isFixed
      ? representation(answer, indicator, row, metadata)
      : fxGenericRepresentation(answer, indicator, row, metadata);
  // Periods that begin after the download are left out. Dates as text sort in time order, which
  // the loop below needs to find the period before.
  const candidates = rows
    .flatMap(row => (isDate(row.date) && dayOf(row.date) <= fetchedAt ? [{ row, date: row.date }] : []))
    .sort((a, b) => (a.date < b.date ? -1 : Number(a.date > b.date)));
  const forms = new Map(candidates.map(({ row, date }) => [date, formOf(row)]));

  const series = isRow(answer.selected_series) ? answer.selected_series : {};
  const selectedSeriesId = plainText(answer.selected_series_id) || plainText(series.series_id);
  const stale = isRow(answer.data_quality) ? answer.data_quality.is_stale : undefined;
  const kept = new Map<string, FxObservation>();
  let current = '';
  let earlier = '';
  for (const { row, date } of candidates) {
    // Moves on only at a new date: with January, February, February, both February rows have
    // January as the earlier period. It runs before the skip below, so a period that is left out
    // still counts as the earlier one.
    if (date !== current) [earlier, current] = [current, date];
    const form = forms.get(date);
    const scheduledTime = unixTime(row.announcement_datetime);
    // A missing announcement time doesn't exclude a row; one after the download does.
    if (!form || (scheduledTime && scheduledTime > fetchedAt)) continue;
    const verified = hasVerifiedTiming(row) && scheduledTime !== undefined;
    const knownAt = captureTime(row, fetchedAt);

    // The period that the row names goes first; the one before it in the answer stands in where
    // that has no form.
    const priorForm = forms.get(plainText(row.previous_date)) ?? forms.get(earlier);
    // A stated previous value speaks of the series' own value, so it can't stand beside a derived
    // change.
    const stated = form.direct && isNumber(row.previous_value) ? row.previous_value : undefined;
    // Units must agree: a level in thousands beside one in persons would read as a jump.
    const previous = stated ?? (priorForm?.unit === form.unit ? priorForm.value : undefined);

    // The fallback reads, for instance, usd_gdp_2026-02-01.
    const id = plainText(row.announcement_id) || `${currency.toLowerCase()}_${indicator}_${date}`;
    const country = countryFor(row, answer, currency);
    // A later row with the same key replaces the earlier one. The country is part of the key, so
    // that euro members with the same id don't overwrite each other.
    kept.set(`${country}:${id}:${selectedSeriesId}`, {
      id,
      title: form.title,
      time: verified ? scheduledTime : knownAt,
      currency,
      country,
      impact: 'High',
      kind: 'High',
      actual: form.value + form.suffix,
      actualSuffix: form.suffix,
      previous: previous === undefined ? undefined : previous + form.suffix,
      source: `FXMacroData · ${plainText(row.source) || plainText(answer.source) || 'éditeur officiel'}`,
      period: date,
      observationDate: date,
      knownAt,
      fetchedAt,
      timingVerified: verified,
      publicationTimeStatus: plainText(row.publication_time_status) || 'unknown',
      timeBasis: verified ? 'release' : 'observation',
      scheduledTime,
      indicator,
      unit: form.unit,
      selectedSeriesId,
      observationId: typeof row.observation_id === 'string' ? row.observation_id : undefined,
      vintageStatus: plainText(row.vintage_status) || 'unknown',
      firstRelease: row.is_first_release === true,
      shortTermEligible: verified && row.is_first_release === true && row.vintage_status === 'source_vintage',
      valueBasis: form.direct ? 'normalized' : 'explicit_derived_change',
      frequency: plainText(series.period_aggregation) || (indicator === 'gdp' ? 'quarterly' : 'monthly'),
      sourceUrl: safeLink(row.announcement_source_url || row.source_url || answer.source_url),
      sourceStale: typeof stale === 'boolean' ? stale : undefined,
      importanceBasis: 'Classification de travail des publications macro sélectionnées',
      ...(dynamic && catalogueFields(answer, metadata, { ...form, rule: fxIndicatorRule(indicator) })),
    });
  }
  return [...kept.values()];
}

/**
 * knownAt, fetchedAt and time aren't listed: they can differ from one download to the next and
 * would make an unchanged observation look new.
 */
const stableFields = [
  'period',
  'actual',
  'previous',
  'scheduledTime',
  'selectedSeriesId',
  'unit',
  'timeBasis',
  'timingVerified',
  'observationId',
  'vintageStatus',
] satisfies (keyof FxObservation)[];

/** New observations that keep, where nothing changed, when they were first seen and what was expected. */
export function keepSavedEvents(
  events: readonly FxObservation[],
  saved: readonly FxObservation[],
): FxObservation[] {
  const savedById = new Map(saved.map(event => [event.id, event]));
  return events.map(event => {
    const before = savedById.get(event.id);
    // A correction, say from 2.1% to 2.2%, returns the new observation as it is, without the saved
    // times and forecasts.
    if (!before || stableFields.some(field => before[field] !== event[field])) return event;
    const { knownAt, fetchedAt, forecast, forecastMetadata, modelForecast, modelForecastMetadata } = before;
    // The saved time is needed just where it is a first-seen moment; a release has the same time
    // on both sides, since scheduledTime and timeBasis were compared. Saved forecasts, where
    // present, replace those of the new observation.
    return {
      ...event,
      knownAt,
      fetchedAt,
      ...(event.timeBasis === 'observation' && { time: before.time }),
      ...(forecast && { forecast, forecastMetadata }),
      ...(modelForecast && { modelForecast, modelForecastMetadata }),
    };
  });
}

/** An observation from the storage, checked and with the rules of today; undefined when it can't be used. */
export function restoredEvent(stored: unknown, now: number): FxObservation | undefined {
  if (!isRow(stored)) return undefined;
  // The cast checks nothing, so the members still have to pass the guards below.
  const event = stored as unknown as FxObservation;
  const { currency, country, indicator, period, time, timeBasis, catalogueDiscovered } = event;
  const isPast = (value: unknown) => isNumber(value) && value <= now;
  // Country and currency must belong together, and a series outside the fixed ones needs the mark
  // of the catalogue. A release must also have a confirmed time equal to scheduledTime; an
  // observation needs no such proof.
  const usable =
    Object.hasOwn(currencyCountry, plainText(currency)) &&
    fxMacroCountries[plainText(country)] === currency &&
    isIndicator(indicator) &&
    (isFixedIndicator(indicator) || catalogueDiscovered === true) &&
    isDate(period) &&
    isPast(dayOf(period)) &&
    [time, event.knownAt, event.fetchedAt].every(isPast) &&
    isValueText(event.actual) &&
    (timeBasis === 'observation' ||
      (timeBasis === 'release' &&
        event.timingVerified === true &&
        event.publicationTimeStatus === 'confirmed' &&
        time === event.scheduledTime));
  if (!usable) return undefined;

  // A consensus that fails its check costs the forecast, not the observation.
  const { forecast, forecastMetadata, ...rest } = event;
  const restored: FxObservation = hasValidConsensus(event, now)
    ? { ...rest, forecast, forecastMetadata }
    : rest;
  // Worked out again from the indicator, so that a changed rule also reaches observations saved
  // earlier. The stored object isn't touched, as restored is a new one.
  if (catalogueDiscovered) restored.fxRule = fxIndicatorRule(indicator);
  return restored;
}
