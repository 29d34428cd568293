import type { CalendarEvent } from '../calendar-macro/calendar/types';
import type { Bar } from '../market-time/types';
import type { FinvizFeedState } from '../providers/finviz/feed';
import type { ArchiveClient } from '../recognition/archive/client';
import type { BiasEvidence, IndexFundSnapshot } from './adjustments/types';
import type { TechnicalRisk } from './grades/types';
import type { PassMarket } from './pass/record';
import type { ReasonArgument } from './reasons/types';
import type { ProbabilityPolicy, SizingAccount, SizingSettings } from './sizing/types';
import type { RecognitionVoiceInput } from './speech/report/recognition';
import type { JournalAnnouncements, NewsTranslator } from './speech/types';
import type { SizeTrade } from './trade/entry/entry-decision';
import type { JournalSource, NewsWeights } from './types';

/**
 * What other features tell the journal. Each of them sets its entry from its own wiring; the journal reads it when it
 * needs it and hides what depends on an absent one.
 */
export interface JournalReaders {
  /** Scored evidence of the last three hours; nothing while news are off. */
  newsEvidence?(now: number, weights: NewsWeights): readonly BiasEvidence[] | undefined;
  /** The funds behind the VIX and the dollar index, and how their feed is. */
  marketIndices?(): { snapshot?: IndexFundSnapshot; state?: FinvizFeedState } | undefined;
  /** The heaviest companies of the Nasdaq-100, weight and change in per cent. */
  nasdaqLeaders?(): readonly { symbol: string; weight: number; change: number }[] | undefined;
  /** What the VIX and the dollar index do. */
  macroMarkets?(): { text: string; speech?: string } | undefined;
  /** The NQ minute archive. */
  archive?: Pick<
    ArchiveClient,
    | 'startHistoricalPot'
    | 'historicalPotStatus'
    | 'historicalNqArchive'
    | 'historicalNqSessionOdds'
    | 'historicalPot'
    | 'historicalDailyBars'
    | 'historicalFastAverageBaseline'
    | 'historicalVarSummary'
  >;
  /** Minutes of the shown contract that were read again because its series had holes. */
  repairedMinutes?(): readonly Bar[];
  /** Verified candles of a unit for the statistics of trades. */
  tradeCandles?(key: string, now: number): JournalSource | undefined;
  /** The open position in the shown contract. */
  position?(): { side: 1 | -1; entry: number; quantity: number } | undefined;
  /** What the study of past NQ days says for or against a trade. */
  studyReasons?(market: PassMarket): readonly ReasonArgument[] | undefined;
  /** What the chart recognition says of the shown chart. */
  recognition?(): RecognitionVoiceInput | undefined;
  /** What the account's own rules say of each side; nothing while they load. */
  technicalRisk?(now: number): TechnicalRisk | undefined;
  /** The trader's position sizing. */
  sizingPolicy?(): SizingSettings;
  /** The trader's accounts; a simulated one stands in for them. */
  sizingAccounts?(): readonly SizingAccount[];
  probabilityPolicy?(): ProbabilityPolicy;
  /** How many contracts the selected account allows for a trade. */
  sizeTrade?: SizeTrade;
  /** Units that trade ideas are judged on. */
  ideaUnits?(): readonly string[];
  calendarEvents?(): readonly CalendarEvent[];
  /** Major figures are published on this New York date, written YYYY-MM-DD. */
  isReleaseDate?(date: string): boolean;
  /** What the voice must announce: the economic events of the next minute and, in real time, the latest news. */
  announcements?(realtime: boolean): JournalAnnouncements | undefined;
  /** Turns foreign headlines into French before they are said. */
  newsTranslator?: NewsTranslator;
  /** Silences the other speakers. */
  takeAudioFocus?(): void;
}
