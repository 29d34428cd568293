import type { BarProfile, OpenCross } from '../../backtest/types';
import type { TechnicalSource } from '../../chart/series/unit-source';
import type { Bar } from '../../market-time/types';

/** The answer of a condition. Undefined is "cannot be known", and stays apart from false. */
export type Verdict = boolean | undefined;

/** A type of condition: all that lists, editors and evaluators have to know of it stands in this one record. */
export interface ConditionType {
  /** Stored with the trader's rules: it never changes. */
  key: string;
  label: string;
  /** It tells an event: in a list that reads closed bars only, it holds at the close of its bar and no longer. */
  atClose?: boolean;
  /** The family under which menus list it. */
  family: string;
  /** What a row of the trader's alerts and filters says beside its type and unit. */
  fields: readonly ConditionField[];
  /** The family by which the alert log filters it; without one it follows the averages that a row names. */
  indicator?: string;
  /** The side that it speaks for, where a row names none. */
  side?: 1 | -1;
  /** A row may ask for either direction. */
  neutral?: boolean;
  /** `length` is a number of tests and `threshold` their distance in ticks. */
  countsTests?: boolean;
  /** What a row begins with when the type is chosen. */
  defaults?: { length?: number; threshold?: number };
  /** Limits of `threshold`. */
  bounds?: { min: number; max?: number };
}

/** One condition of a strategy. Every field is always there; its type says which ones it reads. */
export interface TestRule {
  type: string;
  frame: string;
  /** "current" reads the forming bar too, the others closed bars only. */
  bar: 'next' | 'current' | 'previous';
  /** 1 bullish or above, -1 bearish or below. */
  direction: number;
  /** How the rule joins the result of those before it. */
  join: 'and' | 'or';
  family: string;
  otherFamily: string;
  /** Period, window or number of tests. */
  length: number;
  /** Period of the second average. */
  second: number;
  /** Ratio, per cent, RSI level, points or ticks. */
  threshold: number;
  signal: string;
  measure: string;
  comparison: string;
  level: string;
  structure: string;
}

/** A condition as it can be asked: fields that are missing take their usual value. */
export type RuleQuestion = Pick<TestRule, 'type'> & Partial<TestRule>;

/** A bar as rules read it; only bars rebuilt from trades or shorter bars have the last two. */
export interface TestBar extends Bar {
  openCross?: OpenCross;
  profile?: BarProfile;
}

/** What a rule reads of its unit. Live callers have closed bars and a tick size only. */
export interface TestSeries {
  closed: readonly TestBar[];
  current?: TestBar;
  /** The last price before the newest one. */
  beforePrice?: number;
  /** Earlier bars of the same minute of the day, for the last closed and for the forming bar. */
  slotReference?: readonly TestBar[];
  currentSlotReference?: readonly TestBar[];
  tickSize?: number;
}

/** One condition of the trader's alerts, entry filters and chart strategy. It has the fields of its type only. */
export interface AlertCondition extends Partial<Omit<TestRule, 'bar'>> {
  join: 'and' | 'or';
  type: string;
  /** One of the units of the chart. */
  frame: string;
  /** "touch" for a return into a zone or a level that is reached, "created" for a new one. */
  event?: string;
  /** Name of a chart figure, or "all". */
  pattern?: string;
  /** Id of a candlestick pattern, or "all". */
  candlePattern?: string;
  /** "regular" or "non-confirmation". */
  divergence?: string;
}

/** A field that only some condition types have. */
export type ConditionField = Exclude<keyof AlertCondition, 'join' | 'type' | 'frame'>;

/** A condition as it is asked of one unit. */
export type UnitCondition = Pick<AlertCondition, 'type'> & Partial<AlertCondition>;

/** What conditions read of a unit: its closed bars, the tick size, and its volume levels. */
export type ConditionUnit = Pick<TechnicalSource, 'closed' | 'revision' | 'tickSize' | 'indicatorLevel'>;

/** A list of conditions that is watched for the moment at which it turns true. */
export interface ObservedRule {
  enabled: boolean;
  /** The markets on which it is watched. */
  mode: 'both' | 'live' | 'replay';
  conditions: readonly AlertCondition[];
}

/** An alert that the trader made of conditions. */
export interface CompositeAlertRule extends ObservedRule {
  id: string;
  name: string;
  /** Its latest alerts stay at the top of the log, unless this is false. */
  pin?: boolean;
}
