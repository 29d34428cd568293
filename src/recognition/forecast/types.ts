import type { Direction } from '../archive/types';
import type { PathCandle, RecognitionScenario, TrendReference } from '../search/types';

/** What the weighting with the journal's bias adds to a scenario. */
export interface JointScores {
  historicalFrequency?: number;
  jointFrequency?: number;
  /** 1 when the scenario goes the journal's way, -1 against it. */
  journalAlignment?: number;
}

/** The bias with which the frequencies of a forecast were weighted. */
export interface JointContext {
  direction: number;
  /** The journal leans against the forecast's trend. */
  conflict: boolean;
  label: string;
  detail: string;
  asOf: number;
  strength?: string;
  method: string;
  calibrated: false;
}

/** A scenario of any forecast. */
export interface ScenarioItem extends JointScores {
  key: string;
  direction?: number;
  frequency?: number;
  target?: number;
  path?: readonly PathCandle[];
  illustrative?: boolean;
}

/** Any forecast that is shown by scenarios: of the recognition, of the journal, or only a status in its place. */
export interface ScenarioForecast {
  allScenarios?: readonly ScenarioItem[];
  scenarios?: readonly ScenarioItem[];
  direction?: number;
  anchor?: number;
  jointContext?: JointContext;
  sourceTitle?: string;
  title?: string;
  illustrative?: boolean;
  status?: string;
  asOf?: number;
  /** Minutes; the journal's projection has `horizonMs`. */
  horizon?: number;
  horizonMs?: number;
  minutes?: number;
  sampleSize?: number;
  remaining?: number;
  partial?: boolean;
  trendReference?: TrendReference;
  frame?: string;
  allowJournal?: boolean;
}

/** A scenario as the chart draws it: its path holds display candles. */
export interface ProjectedScenario extends RecognitionScenario, JointScores {
  /** Too few analogs to count with. */
  illustrative?: boolean;
}

/** A scenario with its price at the horizon. */
export interface TargetScenario extends RecognitionScenario, JointScores {
  /** On the tick grid; only with at least 5 analogs. */
  target?: number;
  targetCount: number;
}

/** What a forecast and a full summary both tell of a result. */
export interface RecognitionReading {
  frame: string;
  minutes: number;
  trendReference?: TrendReference;
  direction: Direction;
  anchor: number;
  asOf: number;
  horizon: number;
  sampleSize: number;
  allScenarios: TargetScenario[];
  illustrative: boolean;
  sourceTitle: string;
  jointContext?: JointContext;
}

/** The projection for the chart. Paths hold only the candles that end after now. */
export interface RecognitionForecast extends RecognitionReading {
  scenarios: ProjectedScenario[];
  meanPath: PathCandle[];
  /** Whole minutes to the horizon. */
  remaining: number;
  partial: boolean;
  /** It lacks the running candle, and another one follows as soon as that is known. */
  isProvisional: boolean;
}

/** A result for the scenario box and the voice. */
export interface FullSummary extends RecognitionReading {
  unit: string;
  /** False for the analysis of a file. */
  allowJournal: boolean;
  status?: string;
}

/** A comparison was tried and there is no valid result. */
export interface AttemptSummary {
  horizon: number;
  sourceTitle: string;
  status: string;
}

/** What the scenario box can say of the recognition. */
export type RecognitionSummary = FullSummary | AttemptSummary;

/** Why the voice has no figures. */
export interface ShortSummary {
  enabled?: false;
  pending?: true;
  allowJournal?: false;
  status?: string;
}

/** The recognition for the spoken journal. */
export interface RecognitionReport {
  summary: RecognitionSummary | ShortSummary;
  forecast?: RecognitionForecast;
  now: number;
  frame: string;
  unit: string;
}
