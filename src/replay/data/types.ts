import type { Contract } from '../../feeds/types';
import type { TradingHours } from '../../market-time/time/equity-bounds';
import type { Bar } from '../../market-time/types';

/** Bars in rising time that are read by position only: a plain list, or packed seconds. */
export interface BarList extends Iterable<Bar> {
  readonly length: number;
  at(index: number): Bar | undefined;
  /** Packed seconds take no negative positions. */
  slice(from: number, to?: number): BarList;
}

/** A unit of the replay that has a fixed length. */
export interface NativeReplayFrame {
  key: string;
  label: string;
  /** History unit code: 1 second, 2 minute, 3 hour, 4 day. */
  unit: number;
  size: number;
  minutes: number;
  /** Length in ms. */
  period: number;
  calendar?: undefined;
}

/** The week or the month. */
export interface CalendarReplayFrame {
  key: string;
  label: string;
  calendar: true;
  unit?: undefined;
  size?: undefined;
  minutes?: undefined;
  period?: undefined;
}

/** A unit of the replay. */
export type ReplayFrame = NativeReplayFrame | CalendarReplayFrame;

/** The candles of one unit at the start of a replay, and the grid on which the next ones fall. */
export interface ReplayContext {
  /** Closed before the start, oldest first. */
  history: Bar[];
  /** Begun before the start and still forming at it. */
  current?: Bar;
  /** Start of the candle that holds a time. */
  bucketTime(time: number): number;
  /** Its end. In the daily pause and at weekends it lies before the time, for days, weeks and months. */
  endTime(time: number): number;
  /** The history could not be loaded. */
  error?: boolean;
}

/** The brokers that a replay can be read from. */
export type ReplayBroker = 'ibkr' | 'rithmic';

/** The reader of the rest of a replay that plays while it loads. */
export interface ReplayStream {
  readonly done: boolean;
  /** The time up to which bars are held. */
  readonly end: number;
  readonly loading: boolean;
  readonly error?: unknown;
  /** Reads one more block into the replay's bars; true when it brought some. */
  next(signal: AbortSignal): Promise<boolean>;
}

/** One loaded replay. */
export interface ReplayData {
  /** The execution bars from the start on, of one second or one minute. */
  bars: BarList;
  /** By the key of each of the 15 units. */
  contexts: Map<string, ReplayContext>;
  /** Labels of the units whose history is missing. */
  unavailable: string[];
  contract: Contract;
  start: number;
  /** The trader's number of candles before the start. */
  count: number;
  /** Read from tick files. */
  local: boolean;
  /** Over ten days. */
  long?: boolean;
  readDailyBefore?(before: number, wanted: number, signal: AbortSignal): Promise<readonly Bar[]>;

  provider?: ReplayBroker;
  /** A broker's bars are revealed at their close, so long after their start; all others at their start. */
  executionPeriod?: number;
  plannedEnd?: number;
  /** What the trader should know of partial histories. */
  notices?: string[];
  /** Days, weeks and months are filled later, through `readDailyBefore`. */
  lazyCalendar?: boolean;
  buffer?: ReplayStream;
  /** Of a stock. */
  regularHours?: TradingHours;

  /** Set by the dialog, as are the following. */
  startingBalance?: number;
  /** The start that the trader asked for, when an empty range moved it. */
  requestedStart?: number;
  /** Key of the group of tick files. */
  localCode?: string;
  fileCount?: number;
}

/** What a loader gives when the range holds no bar. */
export interface EmptyReplay {
  bars: readonly never[];
  /** Names of the contracts that were asked. */
  tried?: string[];
  /** The first trade after the range, in tick files. */
  nextTick?: number;
}

/** Whether a loader found bars. */
export const hasBars = (loaded: ReplayData | EmptyReplay): loaded is ReplayData => loaded.bars.length > 0;

/** A place in a replay: so many bars revealed, and the clock. */
export interface ReplayTarget {
  index: number;
  time: number;
}
