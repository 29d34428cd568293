import type { Contract, MarketState } from '../../feeds/types';
import type { Bar } from '../../market-time/types';
import type { NewsBias } from '../adjustments/types';
import type { FoundationCue } from '../arguments/foundation-averages';
import type { TechnicalRisk } from '../grades/types';
import type { BiasStudy, DailyBiasContext, DailyBiasCoverage, SessionOdds } from '../statistics/types';
import type { EntryConfirmation, EntryReadings, FastAverageEntryReading } from '../trade/types';
import type {
  ChartChoice,
  JournalForecast,
  JournalPlan,
  JournalRow,
  JournalSettings,
  JournalSource,
  UnitWeights,
} from '../types';

export type { UnitWeights };

/** The bias of any set of units for a trade of some duration. */
export interface TradeBiasPlan extends JournalPlan, Pick<JournalRow, 'candleSequence' | 'fibonacciContext'> {
  durationMs?: number;
  forecast?: JournalForecast;
  /** What `journalEntryGuard` reads: the readings of the pass with this plan's own range. */
  entry: EntryReadings;
  entryReference?: number;
  entryAsOf: number;
  technicalRisk?: TechnicalRisk;
  foundation?: FoundationCue;
  sessionOdds?: SessionOdds;
  sessionOddsText?: string;
  /** The run in its direction is exhausted. */
  extreme: boolean;
  biasCoverage?: DailyBiasCoverage;
}

/** An argument as ideas show and speak it. */
export type IdeaSignal = Partial<Pick<ChartChoice, 'key'>> &
  Pick<ChartChoice, 'text' | 'kind' | 'speech' | 'direction' | 'visual'>;

/** A price that matters to an idea. */
export interface IdeaLevel extends Pick<ChartChoice, 'direction' | 'visual'> {
  label: string;
  price: number;
  tested?: boolean;
  /** False for a level that one of the signals tells already. */
  argument?: boolean;
}

/** What the journal has to say of the units of a trade. */
export interface TradeJournal {
  signals: IdeaSignal[];
  levels: IdeaLevel[];
}

/** The units and the duration that an idea is judged on. */
export interface TradeProfile {
  weights: UnitWeights;
  resolution: string;
  biasResolution?: string;
  durationMs?: number;
}

/** Bars of one unit from the trader's files. */
export interface IdeaArchive {
  key: string;
  label: string;
  pending: boolean;
  bars?: readonly Bar[];
  coverage?: { start: string; end: string; bars: number };
  error?: string;
}

/** All that the journal knows of a profile. The bias fields come with a daily bias only. */
export interface TradeProfileAnalysis extends Partial<Omit<DailyBiasContext, 'bars'>> {
  plan: TradeBiasPlan;
  study: BiasStudy;
  biasSettings?: JournalSettings;
  archive(): (IdeaArchive & { study?: BiasStudy }) | undefined;
  journal(): TradeJournal;
}

/** One pass of the journal as ideas and automation read it. Its readers work when asked and answer for that pass. */
export interface TradeIdeaSnapshot {
  state: MarketState;
  contract: Contract;
  /** The quote. */
  price?: number;
  time?: number;
  now: number;
  live: boolean;
  replay: boolean;
  minimumRewardRisk: number;
  forecast?: JournalForecast;
  fastEntry?: FastAverageEntryReading;
  entryConfirmation?: EntryConfirmation;
  /** The unit of the journal's study. */
  legacyKey: string;
  newsBias?: NewsBias;
  sourceFor(key: string): JournalSource | undefined;
  biasFor(weights: UnitWeights, durationMs?: number): TradeBiasPlan & { journal(): TradeJournal };
  /** May raise. */
  analysisFor(profile: TradeProfile): TradeProfileAnalysis;
}
