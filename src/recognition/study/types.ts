import type { Bar, Span } from '../../market-time/types';

/** One of the study's own windows of the New York day, on its date. */
export interface StudySession extends Span {
  key: string;
  label: string;
}

/** How far a setup has come. */
export type StudyState =
  | 'provisional'
  | 'pending'
  | 'same-bar'
  | 'delayed'
  | 'held'
  | 'unresolved'
  | 'testing'
  | 'rejected'
  | 'broken'
  | 'unconfirmed'
  | 'confirmed';

/** One detected event. */
export interface NqStudyPattern {
  setup: 'Fausse cassure' | 'Fibonacci' | 'Repli';
  variant: string;
  /** 1 for a support or a rising trend. */
  side: number;
  state: StudyState;
  level: number;
  triggerTime: number;
  /** When it was confirmed. */
  signalTime?: number;
  session?: StudySession;
  /** A time inside the window that it belongs to. */
  sessionTime?: number;
  initialDepth?: number;
  atrPts?: number;
  triggerCandle?: Bar;
}

/** What a detector may ask about a time. */
export interface DetectorOptions {
  now: number;
  tickSize?: number;
  /** Start of the Globex day. */
  dayAt(time: number): number;
  sessionAt(time: number): StudySession | undefined;
  atr5mAt(time: number): number | undefined;
}

/** In how many of some past cases an event came. */
export interface StudyShare {
  n: number;
  event: number;
}

/** The past cases of a setup in one period. */
export interface StudyCounts extends StudyShare {
  period: string;
  metric: string;
  p90Pts?: number;
  depth?: StudyShare & { label: string };
  closedBeyond?: StudyShare & { label: string };
}

/** What followed a signal, with a target and a stop one ATR away. */
export interface StudyOutcome {
  valid: number;
  tp: number;
  sl: number;
  ambiguous: number;
  neither: number;
  grossLowR: number;
}

/** The outcomes up to a horizon; `control` is the same trend without the setup. */
export interface StudyFollowUp extends StudyOutcome {
  horizon: number;
  period: string;
  control?: StudyOutcome;
}

/** What one period knows of a setup. */
export interface StudyHistory {
  raw?: StudyCounts;
  forward?: StudyFollowUp;
}

/** An event with its words and its history. */
export interface StudyReading extends NqStudyPattern, StudyHistory {
  title: string;
  stateLabel: string;
  direction: number;
  session: StudySession;
  recent: StudyHistory;
  benchmarks: (StudyCounts & { label: string })[];
}

/** All that the study says at one time. */
export interface NqStudyEvidence {
  session?: StudySession;
  coverage: {
    start?: string;
    end?: string;
    availableFrom?: string;
    periodLabel: string;
    source: string;
    minuteBars: number;
  };
  horizon?: number;
  patterns: StudyReading[];
  summary?: string;
  status: 'ready' | 'replay-ineligible' | 'unavailable';
  /** Signed points out of 100 by which it moved the bias, and the title of the event that did. */
  biasImpact?: number;
  biasPattern?: string;
}
