/*
 * Joins the forecasts of a predictions answer to observations, provided that they can be proven to
 * predate the release. Both attach functions hand the rows of the answer to findPredictions, which
 * finds the group of an observation by its announcement id and passes the group's predictions
 * through eligiblePrediction. Professional classes end in forecast, model classes in
 * modelForecast. An observation that gains a forecast is a new object, so several answers can be
 * applied one after another. hasValidConsensus repeats the proof later on a stored observation,
 * from the metadata that attachFxConsensus wrote beside the value.
 */
import { ServiceError } from '../../../shell/net/service-error';
import {
  type AnswerRow,
  answerRows,
  isDate,
  isNumber,
  isRow,
  isValueText,
  plainText,
  unixTime,
} from '../answer-values';
import type { FxObservation } from './observations';

/** Where a consensus comes from, and the proof that it stood before the release. */
export interface ConsensusMetadata {
  predictionClass: string;
  source: string;
  sourceLabel: string;
  generatedAt: number;
  timeBasis: 'publisher';
  preRelease: true;
  eventCompatible: true;
  announcementMappingVerified: true;
  selectedSeriesId: string;
  observationId?: string;
  unit: string;
  targetPeriod: string;
  /**
   * Kept as the service gave it, because hasValidConsensus checks it against the precise list
   * again.
   */
  timestampPrecision: unknown;
  reconstructedWithLaterData: false;
}

/** Where a model's forecast comes from. */
export interface ModelForecastMetadata {
  predictionClass: string;
  source: string;
  generatedAt: number;
  targetPeriod: string;
  unit: string;
}

/** What was expected of an observation: by professionals, and by models. */
export interface FxForecasts {
  /**
   * Text made of the predicted value and the observation's own suffix, so that it reads like the
   * actual value: 4.1 with the suffix % gives 4.1%.
   */
  forecast?: string;
  forecastMetadata?: ConsensusMetadata;
  modelForecast?: string;
  modelForecastMetadata?: ModelForecastMetadata;
}

/** The classes of professional forecasts, the best first. */
export const consensusClasses = ['compiled_consensus', 'forecaster_survey'];

/**
 * The order carries no weight here, unlike that of consensusClasses: attachFxDisplayForecasts
 * takes the newest prediction whatever its class.
 */
const modelClasses = [
  'market_implied',
  'model_nowcast',
  'central_bank_projection',
  'institutional_projection',
  'fxmacrodata',
  'expectations_survey',
];

/** Time stamps that can prove what came first. */
const precise = ['minute', 'second', 'millisecond', 'microsecond', 'timestamp', 'datetime', 'exact'];

/** A unit without the differences of its spelling. */
export const compactUnit = (unit: unknown): string => plainText(unit).toLowerCase().replace(/[\s_]/g, '');

/**
 * A missing provenance becomes an empty row, whose reconstructed_with_later_data is undefined. The
 * strict comparison with false then refuses the prediction instead of throwing.
 */
const provenanceOf = ({ provenance }: AnswerRow) => (isRow(provenance) ? provenance : {});
const precisionOf = (prediction: AnswerRow) =>
  prediction.publication_precision || provenanceOf(prediction).generated_at_precision;

/**
 * Whether a prediction is proven to be one of this very observation, published before its release and never rebuilt
 * with later data.
 */
function eligiblePrediction(
  prediction: AnswerRow,
  event: FxObservation,
  group: AnswerRow,
  payload: AnswerRow,
  now: number,
  classes: readonly string[] = consensusClasses,
): boolean {
  // Undefined when the moment can't be read, which refuses the prediction below.
  const generatedAt = unixTime(prediction.generated_at);
  const { scheduledTime, selectedSeriesId, observationId } = event;
  // Each flag is compared strictly, so a missing one counts as a refusal. The prediction must be
  // older than the release: one generated at the very second of the release is refused, while one
  // generated exactly now passes. The observation id must be present as well as equal, since two
  // missing ids would otherwise match each other.
  return (
    classes.includes(plainText(prediction.prediction_class)) &&
    prediction.is_pre_release === true &&
    prediction.event_compatible === true &&
    prediction.announcement_mapping_verified === true &&
    isNumber(prediction.predicted_value) &&
    provenanceOf(prediction).reconstructed_with_later_data === false &&
    generatedAt !== undefined &&
    scheduledTime !== undefined &&
    generatedAt < scheduledTime &&
    generatedAt <= now &&
    precise.includes(plainText(precisionOf(prediction)).toLowerCase()) &&
    selectedSeriesId !== '' &&
    selectedSeriesId === plainText(group.selected_series_id || payload.selected_series_id) &&
    Boolean(observationId) &&
    observationId === group.observation_id &&
    isDate(prediction.target_period) &&
    prediction.target_period === event.period &&
    compactUnit(prediction.unit) === compactUnit(event.unit)
  );
}

/** For each observation, its eligible predictions of some classes, the newest first. */
function findPredictions(payload: AnswerRow, groups: AnswerRow[], now: number, classes: readonly string[]) {
  // When two groups carry the same announcement id, the later one in the answer replaces the
  // earlier.
  const byAnnouncement = new Map(groups.map(group => [plainText(group.announcement_id), group]));
  return (event: FxObservation): AnswerRow[] => {
    const group = byAnnouncement.get(event.id);
    // The id alone isn't enough: currency, indicator, period and release time must agree too, or
    // the group is treated as if it held no predictions. A release that was moved since the
    // observation was read therefore gets no forecast from it.
    if (
      !group ||
      plainText(group.currency).toUpperCase() !== event.currency ||
      group.indicator !== event.indicator ||
      group.date !== event.period ||
      unixTime(group.announcement_datetime) !== event.scheduledTime ||
      !Array.isArray(group.predictions)
    )
      return [];
    // The filter makes a new array, so sorting here and again in attachFxConsensus leaves the
    // answer untouched.
    return group.predictions
      .filter(isRow)
      .filter(prediction => eligiblePrediction(prediction, event, group, payload, now, classes))
      .sort((a, b) => Number(b.generated_at) - Number(a.generated_at));
  };
}

/**
 * A smaller rank is better: compiled_consensus gives 0, forecaster_survey 1, and a class that
 * isn't listed -1.
 */
const rank = (predictionClass: unknown) => consensusClasses.indexOf(plainText(predictionClass));

/** The observations with the best consensus of a predictions answer; a better one that they hold stays. */
export function attachFxConsensus(
  events: readonly FxObservation[],
  payload: unknown,
  now = Date.now(),
): FxObservation[] {
  const groups = answerRows(payload);
  // Unlike the display forecasts, an unreadable consensus answer is an error that the caller has
  // to handle.
  if (!groups || !isRow(payload)) throw new ServiceError('invalid', 'Prévisions FXMacroData illisibles.');
  const predictionsOf = findPredictions(payload, groups, now, consensusClasses);
  return events.map(event => {
    // The sort is stable, so within the best class the newest prediction stays first.
    const [best] = predictionsOf(event).sort((a, b) => rank(a.prediction_class) - rank(b.prediction_class));
    const held = event.forecastMetadata;
    // A held compiled_consensus (0) outlasts a new forecaster_survey (1), but a held survey gives
    // way to a compiled consensus. At equal rank the new answer wins, which lets a later one
    // refresh the value.
    if (!best || (held && rank(held.predictionClass) < rank(best.prediction_class))) return event;
    return {
      ...event,
      forecast: `${best.predicted_value}${event.actualSuffix}`,
      forecastMetadata: {
        predictionClass: plainText(best.prediction_class),
        source: plainText(best.prediction_source),
        sourceLabel: plainText(best.prediction_source_label),
        generatedAt: unixTime(best.generated_at)!,
        timeBasis: 'publisher',
        preRelease: true,
        eventCompatible: true,
        announcementMappingVerified: true,
        selectedSeriesId: event.selectedSeriesId,
        observationId: event.observationId,
        unit: plainText(best.unit),
        targetPeriod: plainText(best.target_period),
        timestampPrecision: precisionOf(best),
        reconstructedWithLaterData: false,
      },
    };
  });
}

/** The observations with the newest forecast of a model; an answer without forecasts changes nothing. */
export function attachFxDisplayForecasts(
  events: readonly FxObservation[],
  payload: unknown,
  now = Date.now(),
): FxObservation[] {
  const groups = answerRows(payload);
  if (!groups || !isRow(payload)) return [...events];
  const predictionsOf = findPredictions(payload, groups, now, modelClasses);
  return events.map(event => {
    const [newest] = predictionsOf(event);
    // Without an eligible prediction, a model forecast that the observation already holds stays.
    if (!newest) return event;
    return {
      ...event,
      modelForecast: `${newest.predicted_value}${event.actualSuffix}`,
      modelForecastMetadata: {
        predictionClass: plainText(newest.prediction_class),
        source: plainText(newest.prediction_source_label) || plainText(newest.prediction_source),
        generatedAt: unixTime(newest.generated_at)!,
        targetPeriod: plainText(newest.target_period),
        unit: plainText(newest.unit),
      },
    };
  });
}

/** Whether the consensus of a stored observation still proves itself. */
export function hasValidConsensus(event: FxObservation, now: number): boolean {
  const { forecast, forecastMetadata: proof, scheduledTime } = event;
  // Metadata from storage is checked at run time although its type promises literal values. An
  // observation without a scheduled time fails, because no moment lies before negative infinity.
  return (
    isValueText(forecast) &&
    isRow(proof) &&
    rank(proof.predictionClass) >= 0 &&
    proof.preRelease === true &&
    proof.eventCompatible === true &&
    proof.announcementMappingVerified === true &&
    proof.reconstructedWithLaterData === false &&
    precise.includes(plainText(proof.timestampPrecision)) &&
    proof.selectedSeriesId === event.selectedSeriesId &&
    proof.observationId === event.observationId &&
    proof.targetPeriod === event.period &&
    compactUnit(proof.unit) === compactUnit(event.unit) &&
    isNumber(proof.generatedAt) &&
    proof.generatedAt < (scheduledTime ?? Number.NEGATIVE_INFINITY) &&
    proof.generatedAt <= now
  );
}
