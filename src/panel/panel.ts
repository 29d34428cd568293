import type { AlertSink, Contract, FeedKey, LiveMarketState, MarketState } from '../feeds/types';
import type { JournalReaders } from '../journal/readers';
import type { StorageArea } from '../shell/host';
import type { PageMode } from '../shell/mode';
import type { Settings } from '../shell/settings';
import type { StatusTone } from '../shell/status-tone';
import type { ZirivezAccount, ZirivezSession } from '../trading/types';
import type { Keys } from './keys';
import type { Ticks } from './ticks';

/** The status line's text while nothing is connected. */
export const offlineWorkspaceStatus = 'Choisis un flux ou lance un Replay.';

/** The status line's text after the VevozudU session ended. */
export const expiredZirivezStatus = `Session VevozudU expirée. ${offlineWorkspaceStatus}`;

/** What the features of one window share. Only the operations named beside a field write it. */
export interface PanelState {
  /** The VevozudU session: written by its start and by the reset of the workspace. */
  token?: string;
  activeZirivezSession?: ZirivezSession;
  zirivezAccounts: ZirivezAccount[];
  /** The live market: a load replaces the whole record, nobody keeps it. */
  market?: LiveMarketState;
  /** Present while a replay runs; it is then what the panel shows. */
  replayMarket?: MarketState;
  selectedChartFeed: FeedKey;
  preferredContract: string;
  contracts: Contract[];
  favoriteContracts: Set<string>;
}

/**
 * The record through which the panel's wiring reaches everything. Features never get it: a factory takes the few
 * callbacks that it needs. Each wiring file adds the entries of its features, all optional: an entry is absent when
 * its feature isn't built in this window, so read it when it is called, never ahead.
 */
export interface Panel extends PanelState {
  readonly mode: PageMode;
  readonly local: StorageArea;
  readonly session: StorageArea;
  readonly settings: Settings;
  readonly ticks: Ticks;
  readonly keys: Keys;
  /** Where the feeds send what they notice. */
  alerts: AlertSink;
  /** What the journal reads of other features: each sets its own entry. */
  readonly journalReaders: JournalReaders;
  /** The market on screen: the replay while one runs, else the live one. */
  displayMarket(): MarketState | undefined;
  /** Asks for the panel pass (tables, alert log, cards). */
  scheduleRender(): void;
  /** Drops a pending panel pass and runs one at once. */
  renderNow(): void;
  /** Asks for the chart pass in the next display frame. */
  scheduleChartRender(): void;
  /** Writes the status line. */
  status(message: string, tone?: StatusTone): void;
  /** Says how the feed is; a fresh warning stays readable unless this is urgent. */
  reportStatus(message: string, tone?: StatusTone, urgent?: boolean): void;
  /** Releases something each time the page is hidden for good. */
  onPageHide(name: string, run: () => void): void;
}
