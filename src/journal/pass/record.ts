import type { Contract, MarketState } from '../../feeds/types';
import type { OpeningTest } from '../../market-time/levels/session-levels';
import type { UnitVolumeLevel } from '../../market-time/levels/unit-volume-levels';
import type { Bar, BarSeries, PriceMark } from '../../market-time/types';
import type { NewsBias } from '../adjustments/types';
import type { FoundationCue } from '../arguments/foundation-averages';
import type { SwingChoice } from '../arguments/reentry-choices';
import type { JournalPriceImpulse } from '../arguments/texts';
import type { ConfluenceReading } from '../arguments/unit-confluence';
import type { ConsensusContext, LevelConfluence, RangeReading } from '../outlook/types';
import type { JournalChoices } from '../panel/choices';
import type { FastAverageExtension } from '../readings/fast-average-extension';
import type { OpeningGapCue, OpeningGapReading, SessionBiasReading, SessionCue } from '../session/types';
import type { SessionOdds } from '../statistics/types';
import type {
  ChartChoice,
  JournalLevel,
  JournalPlan,
  JournalRow,
  JournalSettings,
  JournalSource,
  RecentReading,
  SessionVwapReading,
} from '../types';

/** All that one pass of the journal knows. Each group is written once, by one step, from the groups above it. */
export interface JournalPass extends Partial<OptionalGroups> {
  readonly market: PassMarket;
  readonly session: PassSession;
  readonly units: PassUnits;
  readonly bias: PassBias;
  readonly context: PassContext;
}

/**
 * Groups of features that may be missing: absent when not built, not wanted now, or failed. The feature that writes a
 * group adds it here by declaration, as the wiring adds entries to the panel.
 */
// biome-ignore lint/suspicious/noEmptyInterface: features add their groups by declaration.
export interface OptionalGroups {}

/** What somebody outside wants a pass to compute beside the bias. */
export type JournalDemand = 'predictions' | 'speech' | 'realtime' | 'consensus-log' | 'targets';

/** The shown market and the trader's choices at the time of a pass. */
export interface PassMarket {
  readonly state?: MarketState;
  readonly contract?: Contract;
  /** The replay's clock during a replay. */
  readonly now: number;
  readonly replay: boolean;
  /** The last price is fresh, or a replay runs. */
  readonly live: boolean;
  /** `live`, and the quote isn't later than `now`. */
  readonly quoted: boolean;
  readonly equity: boolean;
  /** A stock whose extended hours are followed. */
  readonly extended: boolean;
  /** A Nasdaq-100 future. */
  readonly nasdaq: boolean;
  readonly tickSize?: number;
  readonly quote?: PriceMark;
  readonly choices: JournalChoices;
  /** The trader's weights with the tick size: one object until something changes. */
  readonly settings: JournalSettings;
  readonly wanted: ReadonlySet<JournalDemand>;
  readonly sources: PassSources;
  /** The forming day, else the last closed one. */
  readonly day?: Bar;
}

/** The bars of the pass. None ends after `now`, the forming one excepted. */
export interface PassSources {
  /** The journal's own reading of a unit, else the chart's. */
  of(key: string): JournalSource | undefined;
  /** A unit as the chart shows it. */
  chart(key: string): JournalSource | undefined;
  /** Verified candles of a unit for trade statistics, else the chart's, else the journal's. */
  execution(key: string): JournalSource | undefined;
  readonly minutes?: BarSeries;
  readonly repairedMinutes: readonly Bar[];
  readonly daily?: BarSeries;
  volumeLevels(key: string, includeMode?: boolean): readonly UnitVolumeLevel[];
}

/** What the running session says. */
export interface PassSession {
  /** Futures only. */
  readonly cue?: SessionCue;
  /** The session as the journal writes it; empty when unknown. */
  readonly line: string;
  /** Live futures only. */
  readonly bias?: SessionBiasReading;
  readonly gap?: OpeningGapReading;
  readonly gapCue?: OpeningGapCue;
  /** What the last hour did with the opening prices; the plan has them as arguments. */
  readonly openingTests: readonly OpeningTest[];
  readonly vwapActive: boolean;
  readonly vwap?: SessionVwapReading;
  readonly impulse?: JournalPriceImpulse;
}

/** The units as the journal reads them, each analysed once a pass. */
export interface PassUnits {
  /** The enabled units of the journal, in their fixed order. */
  readonly rows: readonly JournalRow[];
  /** A unit without data has a row without a bar and without levels. */
  row(key: string): JournalRow;
  /** The same, from the chart's bars where the journal has none. */
  chartRow(key: string): JournalRow;
  readonly dayLevels: readonly JournalLevel[];
  readonly confluence?: LevelConfluence;
}

/** The bias of the trader's horizon, and how to ask for another one. */
export interface PassBias {
  /** The trader follows all units at once. */
  readonly general: boolean;
  /** The outlook of the units with the session. */
  readonly technical: JournalPlan;
  /** The same after everything that adjusts it. */
  readonly plan: JournalPlan;
  /** The unit that leads the horizon; the general one has none. */
  readonly mainKey?: string;
  readonly main?: JournalRow;
  /** The rows of the general horizon, else the main one. */
  readonly rows: readonly JournalRow[];
  /** The technical plan of another horizon, kept for the pass. Only an active one knows the price and its levels. */
  unitPlan(key: string, active?: boolean): JournalPlan;
  /** Adjusts another technical plan as that of the pass, for a trade of some minutes. */
  adjusted(technical: JournalPlan, minutes: number): JournalPlan;
}

/** What surrounds the bias: the chart's unit, levels, structure, news and odds. */
export interface PassContext {
  /** The chart's unit. */
  readonly displayedFrame: string;
  /** The journal's unit that stands for it. */
  readonly selectedKey?: string;
  readonly consensus: ConsensusContext;
  readonly confluenceDetail: string;
  readonly extension?: FastAverageExtension;
  readonly range?: RangeReading;
  readonly swings: readonly SwingChoice[];
  readonly orderBlock?: ChartChoice;
  readonly swingFailure?: ChartChoice;
  readonly foundation?: FoundationCue;
  /** The perfect alignments of the averages, and the row that shows them. */
  readonly alignments: readonly ChartChoice[];
  readonly alignmentRow?: JournalRow;
  readonly unitConfluence?: ConfluenceReading;
  readonly news?: NewsBias;
  /** How the next candle of the main unit usually ends at this time of day. */
  readonly odds?: SessionOdds;
  oddsFor(key: string, row: JournalRow, recent?: RecentReading, durationMs?: number): SessionOdds | undefined;
}
