/*
 * Turns a forecast into the frequencies of a correction and of a reversal, and adds them to a
 * grade summary as rows and as sentences. The chart's and the journal's forecasts are first
 * brought into one shape, then one of them is chosen by its side, sample size and age. Its
 * scenarios give figures only if they agree with each other and contain both risks; otherwise the
 * technical signals give rows without figures. Nothing is stored between calls: the caller passes
 * the time, and the summary is copied, not changed.
 */
import { entryShare } from '../formats';
import { fewestAnalogs, isPrimaryRecognition, isShare, recognitionLabels } from '../statistics/scenarios';
import type { JournalForecast } from '../types';
import { joinSentences } from './accessible-label';
import { areGradesFresh } from './fresh';
import type { RiskSignal, ScenarioRisk, ScenarioRiskRow, TradeGradeSummary } from './types';

interface RiskScenario {
  key: string;
  frequency?: number;
  /** The frequency weighted with the journal's bias. */
  jointFrequency?: number;
}

/** What the risk reads of a forecast of the chart recognition. */
export interface RecognitionRiskForecast {
  illustrative?: boolean;
  direction: number;
  sampleSize: number;
  asOf: number;
  /** Minutes. */
  horizon: number;
  allScenarios?: readonly RiskScenario[];
  scenarios?: readonly RiskScenario[];
  jointContext?: { method?: string };
}

/** The forecasts in which a risk may be counted. */
export interface RiskForecasts {
  recognition?: RecognitionRiskForecast;
  journal?: JournalForecast;
}

/** Fewest comparable cases of the journal's forecast. */
const leastRemembered = 25;
/**
 * The order here is the order of the rows, and the length is the number of rows that
 * assessJournalTradeRisk demands before it shows figures.
 */
const risks = ['correction', 'reversal'] as const;

interface CountedForecast {
  direction: number;
  sampleSize: number;
  asOf: number;
  horizonMs: number;
  scenarios: readonly RiskScenario[];
  source: string;
  /** Its frequencies were weighted with the journal's bias. */
  isPrimary: boolean;
}

/**
 * Minutes become milliseconds, so that both kinds of forecast share one unit: a horizon of 30
 * gives 1,800,000. The full list of scenarios wins whenever it is present, even when it is empty,
 * because ?? falls back only on null or undefined.
 */
function readRecognition(forecast: RecognitionRiskForecast): CountedForecast {
  const { direction, sampleSize, asOf, horizon, allScenarios, scenarios = [] } = forecast;
  const isPrimary = isPrimaryRecognition(forecast);
  return {
    direction,
    sampleSize,
    asOf,
    isPrimary,
    horizonMs: horizon * 60_000,
    scenarios: allScenarios ?? scenarios,
    source: isPrimary ? 'Chart Recognition + biais du Journal' : 'Chart Recognition · historique',
  };
}

function readJournal({
  direction,
  sampleSize,
  asOf,
  horizonMs,
  scenarios = [],
}: JournalForecast): CountedForecast {
  const source = 'Prévision du Journal · secondaire';
  return { direction, sampleSize, asOf, horizonMs, scenarios, source, isPrimary: false };
}

/**
 * A forecast counts from its own time up to and including the end of its horizon: one made at
 * 10:00 for 30 minutes still holds at 10:30:00.000, but not a millisecond later. One dated after
 * now is refused, as is a direction of 0.
 */
function isUsable({ direction, sampleSize, asOf, horizonMs }: CountedForecast, least: number, now: number) {
  const hasSide = direction === 1 || direction === -1;
  return hasSide && sampleSize >= least && asOf <= now && horizonMs > 0 && now <= asOf + horizonMs;
}

/** The best forecast of now: the weighted one of the chart, that of the journal, else the plain one of the chart. */
function chooseForecast({ recognition, journal }: RiskForecasts, now: number): CountedForecast | undefined {
  const seen = recognition && !recognition.illustrative ? readRecognition(recognition) : undefined;
  const ofChart = seen && isUsable(seen, fewestAnalogs, now) ? seen : undefined;
  const known = journal && readJournal(journal);
  const ofJournal = known && isUsable(known, leastRemembered, now) ? known : undefined;
  // With a plain chart forecast and 25 cases in the journal, the journal's is taken; with 24 cases
  // it is unusable and the chart's plain one stands in. A weighted chart forecast wins over both.
  // If neither is usable the result is undefined.
  return ofChart?.isPrimary ? ofChart : (ofJournal ?? ofChart);
}

/** Whether the frequencies can all be true together. */
function areSound(scenarios: readonly RiskScenario[]): boolean {
  const frequencies = scenarios.map(({ frequency }) => frequency);
  const keys = new Set(scenarios.map(({ key }) => key));
  // A key that occurs twice would make the find in countedRows depend on the order of the list, so
  // duplicates void the whole forecast. The isShare check must come before the sum, which needs
  // numbers.
  if (keys.size !== scenarios.length || !frequencies.every(isShare)) return false;
  // The small excess over 1 leaves room for rounding: 0.5, 0.3 and 0.2 pass, while 0.5, 0.4 and
  // 0.2 add up to 1.1 and fail.
  return frequencies.reduce((sum, frequency) => sum + frequency, 0) <= 1.00001;
}

function countedRows({ scenarios, direction, isPrimary }: CountedForecast): ScenarioRiskRow[] {
  if (!areSound(scenarios)) return [];
  return risks.flatMap((key): ScenarioRiskRow[] => {
    const label = recognitionLabels[key];
    const scenario = scenarios.find(found => found.key === key);
    if (!scenario) return [];
    const { frequency: historicalFrequency = 0, jointFrequency } = scenario;
    // The joint frequency replaces the counted one only in a weighted forecast. With 0.2 counted
    // and 0.25 joint, the row shows 0.25 and names 0.2 as the historical figure; in a plain
    // forecast it shows 0.2.
    const estimated = isPrimary && isShare(jointFrequency);
    const frequency = estimated ? jointFrequency : historicalFrequency;
    const origin = estimated ? `est. · hist. ${entryShare(historicalFrequency)}` : 'hist.';
    const text = `${label} ${direction < 0 ? '↑' : '↓'} : ${entryShare(frequency)} ${origin}`;
    // Both risks run against the forecast, hence the changed sign: a forecast of 1 gives rows with
    // direction -1 and a down arrow.
    return [{ key, label, direction: -direction, frequency, historicalFrequency, estimated, text }];
  });
}

/** What technical signals warn of, without a figure. */
function signalRisk(signals: readonly RiskSignal[]): ScenarioRisk {
  const hasCorrection = signals.some(({ kind }) => kind === 'correction');
  // The first reversal in the list decides the arrow and the wording; later ones are ignored.
  // Without one, turn stays undefined and the text says that there is no figure.
  const reversal = signals.find(signal => signal.kind === 'reversal');
  const turn =
    reversal &&
    `${reversal.direction > 0 ? '↑' : '↓'} : ${reversal.confirmed ? 'signal confirmé' : 'potentiel'}`;
  return {
    available: false,
    rows: [
      {
        key: 'correction',
        signal: hasCorrection,
        text: `Correction : ${hasCorrection ? 'à surveiller' : 'non chiffrée'}`,
      },
      {
        key: 'reversal',
        signal: reversal !== undefined,
        text: `Retournement ${turn ?? ': non chiffré'}`,
      },
    ],
    source: 'Signaux techniques du Journal',
    detail: 'Historique ou forecast comparable insuffisant pour chiffrer le risque.',
    calibrated: false,
  };
}

/** How often the market turned against forecasts like the present one; without one, what the signals warn of. */
export function assessJournalTradeRisk(
  forecasts: RiskForecasts,
  now: number,
  signals: readonly RiskSignal[] = [],
): ScenarioRisk {
  const forecast = chooseForecast(forecasts, now);
  const rows = forecast ? countedRows(forecast) : [];
  // A single row isn't enough: if the chosen forecast lacks one risk or its frequencies are
  // unsound, the signals take over. The other forecast isn't tried at this point.
  if (!forecast || rows.length < risks.length) return signalRisk(signals);
  const { source, horizonMs, asOf, sampleSize: n, direction, isPrimary } = forecast;
  return {
    rows,
    source,
    horizonMs,
    asOf,
    n,
    direction,
    available: true,
    calibrated: false,
    detail: isPrimary
      ? 'Scores croisés estimés ; fréquences historiques conservées.'
      : 'Fréquences observées, non calibrées.',
  };
}

/** The grades with the risk of their scenarios; old ones, and those without a side, get no figure. */
export function withJournalTradeRisk(
  summary: TradeGradeSummary,
  forecasts: RiskForecasts,
  now: number,
): TradeGradeSummary {
  const isCurrent = areGradesFresh(summary, now) && summary.consensus.direction !== undefined;
  // The empty list is deliberate: even the summary's own signals are left out when the grades are
  // old or have no side.
  const scenarioRisk = isCurrent
    ? assessJournalTradeRisk(forecasts, now, summary.riskSignals)
    : signalRisk([]);
  const { rows, source, horizonMs } = scenarioRisk;
  const sentences = [...rows.map(({ text }) => text), source];
  if (horizonMs !== undefined) sentences.push(`Horizon ${horizonMs / 60_000} minutes`);
  // The sentences are appended to the existing label, so a summary that has already been through
  // here would read its risk twice.
  return {
    ...summary,
    scenarioRisk,
    accessibleLabel: `${summary.accessibleLabel} ${joinSentences(sentences)}`,
  };
}
