import type { OpeningTest } from '../../market-time/levels/session-levels';
import type { Bar, NamedSession, Span } from '../../market-time/types';
import type { ChartChoice, JournalSource, VisualCue } from '../types';

/** The one-minute series of a market with all the lists in which a minute may be found. */
export interface MinuteSource extends JournalSource {
  chartArchive?: readonly Bar[];
}

/** A time slice of the journal's calendar. Its minutes may be given as numbers or as clock texts. */
export interface CalendarSlice extends Partial<NamedSession> {
  key?: string;
  /** It lies over the main slices. */
  overlay?: boolean;
  lane?: number;
}

/** A time slice that is active now. */
export interface JournalSessionSpan extends Span {
  key: string;
  session: CalendarSlice;
  label: string;
  /** New York clock texts of its bounds. */
  from: string;
  to: string;
  /** The time asked about, up to which it has run. */
  end: number;
  scheduledEnd: number;
  asOf: number;
  overlay: boolean;
  /** Its place in the calendar. */
  index: number;
}

/** Where a time stands in the journal's New York day. */
export interface JournalSessionContext {
  /** Of the main slice, or the name of the closure. */
  key: string;
  label: string;
  /** Bounds of the main slice or of the closure; absent where no slice is active. */
  from?: string;
  to?: string;
  start?: number;
  end?: number;
  scheduledEnd?: number;
  asOf: number;
  /** The futures day; in a closure the one that has just closed. */
  globexStart: number;
  globexEnd: number;
  /** New York date, written YYYY-MM-DD, and minute of the day. */
  date: string;
  minute: number;
  timeZone: string;
  /** What the slices are and what they are not. */
  basis: string;
  isTrading: boolean;
  closedReason?: 'weekend' | 'daily-pause' | 'unmapped';
  session?: CalendarSlice;
  primary?: JournalSessionSpan;
  /** The main slice first, then the others that are active. */
  spans: readonly JournalSessionSpan[];
  overlays: readonly JournalSessionSpan[];
  /** Spoken and shown. */
  text: string;
  /** Stays the same as long as the same slices are active. */
  signature: string;
}

/** The active time slice, as the voice says it and the chart shows it. */
export interface SessionCue {
  signature: string;
  text: string;
  context: JournalSessionContext;
  visual: VisualCue;
}

/** Cases in which nothing, a correction, a break of structure followed within 15 minutes. */
export type SwingOutcomes = readonly [unchanged: number, correction: number, structure: number];

/** What an archive counted in one session window. */
export type ArchivedWindow = readonly [
  minuteRange: number,
  range: number,
  n: number,
  highs: unknown,
  lows: unknown,
  highTime: string,
  lowTime: string,
  swings: readonly [afterLow: SwingOutcomes, afterHigh: SwingOutcomes],
];

/** The sessions that an archive of Nasdaq-100 futures counted up to the end of a year. */
export interface SessionHistoryYear {
  /** Date of its last day. */
  through: string;
  sessions: Readonly<Record<string, ArchivedWindow | undefined>>;
  /** Openings after a common move of Asia and Europe; the second count of each list is the one at 15 minutes. */
  patterns: Readonly<
    Record<string, readonly [n: number, hits: readonly number[], closes: readonly number[]] | undefined>
  >;
}

/** The counted sessions of an archive by year. */
export interface SessionHistory {
  /** Time of its last data. */
  end: number;
  byYear: Readonly<Record<string, SessionHistoryYear>>;
}

/** The archive's reading of one session window. */
export interface SessionWindowHistory {
  through: string;
  n: number;
  /** Usual range of a minute and median range of the window, in per cent. */
  minuteRange: number;
  range: number;
  /** Most frequent New York times of the extremes. */
  highTime: string;
  lowTime: string;
  swings: ArchivedWindow[7];
}

/** A session window that is active now; those of the journal's calendar keep what it tells of them. */
export interface SessionWindow extends Partial<JournalSessionSpan> {
  label: string;
  start: number;
  scheduledEnd: number;
  /** The closing window of a day on which the stock market closes early. */
  shortened?: boolean;
}

/** How the price has moved since a session window began. */
export interface SessionWindowReading extends SessionWindow {
  /** Its New York hours. */
  window: string;
  /** The most points of bias that it may move. */
  limit: number;
  history?: SessionWindowHistory;
  /** Complete minutes that were read. */
  sample: number;
  open?: number;
  change?: number;
  /** The bars with the extremes, and the last one. */
  high?: Bar;
  low?: Bar;
  latest?: Bar;
  /** Range of the first five minutes. */
  band?: { high: number; low: number };
  /** From -1 to 1; absent with fewer than three minutes. */
  vote?: number;
  /** The move holds beyond the first five minutes. */
  holding?: boolean;
  /** The last minutes gave back a usual bar. */
  fading?: boolean;
  volumeRatio?: number;
  /** Points of bias that it moves. */
  points?: number;
}

/** What usually followed at the New York opening, and on the days that it is compared with. */
export interface SequenceHistory {
  n: number;
  through: string;
  /** Shares of the days with a move against the sequence, and with a close against it. */
  hit: number;
  close: number;
  baseHit: number;
  baseClose: number;
}

/** Asia and Europe went the same way before the New York opening. */
export interface SessionSequence {
  side: 1 | -1;
  asiaChange: number;
  europeChange: number;
  nyOpen: number;
  /** Price of the opening, once its minute is complete, and the price 0.10 % against the sequence. */
  open?: number;
  level?: number;
  history?: SequenceHistory;
}

/** How the price behaves in the active session windows. */
export interface SessionBiasReading {
  rows: readonly SessionWindowReading[];
  sequence?: SessionSequence;
  /** For a horizon: whether a window counts, and the points that all of them move. */
  active?: boolean;
  points?: number;
}

/** An opening with the time over which its gap is followed. */
export interface OpeningWindow extends Span {
  opening: 'ny' | 'globex';
  previousCloseAt: number;
}

/** The gap between the previous close and the latest opening, and how much of it is filled. Prices in points. */
export interface OpeningGapReading {
  opening: OpeningWindow['opening'];
  start: number;
  /** Start of the last minute before the previous close. */
  closeTime: number;
  previousCloseAt: number;
  openPrice: number;
  previousClose: number;
  change: number;
  size: number;
  direction: number;
  covered: number;
  remaining: number;
  status: 'open' | 'partial' | 'filled';
  /** The fill is advancing now. */
  inProgress: boolean;
}

/** The opening gap as the journal shows and says it. */
export interface OpeningGapCue extends ChartChoice {
  text: string;
  /** The part of the text that tells the two prices. */
  prices: string;
  speech: string;
  /** What a gap and its fill are, with the two times. */
  description: string;
  visual: VisualCue;
}

/** The test of an opening price as an argument. */
export interface OpeningTestChoice extends ChartChoice, Pick<OpeningTest, 'opening' | 'test'> {
  direction: number;
}

/** The argument of a session window. */
export interface SessionBiasChoice extends ChartChoice {
  /** The size of the points that it moves. */
  weight?: number;
}
