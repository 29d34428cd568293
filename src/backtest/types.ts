import type { Bar } from '../market-time/types';

/** A bar that a tracker is fed with. */
export type SourceBar = Pick<Bar, 'time' | 'o' | 'h' | 'l' | 'c' | 'v'>;

/** A bar or a trade of the history that a test runs over. */
export interface HistoryBar extends SourceBar {
  contractCode?: string;
  /** The first bar after a hole in the data. */
  historyBreak?: boolean;
}

/** Such bars in rising time, read by position: a plain list, or columns. */
export interface HistoryBars {
  readonly length: number;
  at(index: number): HistoryBar | undefined;
}

/** Which way trades have crossed the open of their bar. */
export interface OpenCross {
  up?: boolean;
  down?: boolean;
}

/** What was traded at one price of the tick grid. */
export interface ProfileLevel {
  price: number;
  /** Source bars that fell on the price. */
  count: number;
  volume: number;
}

/** What was traded at which price inside a bar. */
export interface BarProfile {
  volume: number;
  /** Sum of price × volume. */
  weighted: number;
  /** The most frequent price, and the one with the most volume; of equal ones the first that got there. */
  mode?: ProfileLevel;
  poc?: ProfileLevel;
}

/** A bar rebuilt from shorter ones or from trades. Its volume is absent when one of them had none. */
export interface TrackerBar extends Bar {
  /** Exclusive. */
  end: number;
  /** Only from trades. */
  openCross?: OpenCross;
  profile?: BarProfile;
}

/** The bars of one unit, rebuilt while source bars come in. */
export interface TestTracker {
  /** Oldest first. */
  readonly closed: TrackerBar[];
  readonly current: TrackerBar | undefined;
  /** The last price before the newest source bar. */
  readonly beforePrice: number | undefined;
  /** Earlier bars of the same minute of the day, for the bar that closed last and for the forming one. */
  readonly slotReference: readonly TrackerBar[] | undefined;
  readonly currentSlotReference: readonly TrackerBar[] | undefined;
  readonly tickSize: number | undefined;
  /**
   * Takes a source bar in; true when it closed a bar and began the next. `resolution` is its length in ms, 0 for a
   * trade. With `openingOnly` its open alone is known yet, and `include` completes it later.
   */
  add(bar: SourceBar, resolution: number, openingOnly?: boolean): boolean;
  include(bar: SourceBar, resolution: number): void;
  /** Closes the forming bar. */
  finish(): void;
}
