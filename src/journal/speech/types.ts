import type { VoicePart } from '../arguments/types';
import type { JournalPass } from '../pass/record';
import type { DecisionCue } from '../types';

/** How the journal is read: the spoken report, the same in silence on the chart, or what happens now. */
export type ReadingMode = 'audio' | 'arguments' | 'realtime';

/** What the live market is worth saying, most important signal first. Every part has an `id` of its own. */
export interface LiveReading {
  bias?: VoicePart;
  signals: readonly VoicePart[];
}

/** What a pass hands to the player. Without a fresh quote, or while the market is closed, only the session is said. */
export interface VoiceSnapshot {
  readonly horizon: string;
  readonly pass: JournalPass;
  /** The only thing to say. */
  readonly sessionOnly?: VoicePart;
  /** Only in real time and on a fresh quote. */
  readonly live?: LiveReading;
}

/**
 * What the trader listens to: his mode, and the sections that he ticked among those of the mode. Another record takes
 * its place when he changes either, so that what was built for it can be kept by its identity.
 */
export interface ReadingScope {
  readonly mode: ReadingMode;
  includes(section: string): boolean;
}

/** The spoken report. Its parts are built when their turn comes, from the newest pass; their `text` is what is said. */
export interface JournalReport {
  /** The keys of the report in their fixed order, those of sections that aren't included left out. */
  keys(snapshot: VoiceSnapshot, scope: ReadingScope): readonly string[];
  /**
   * The part of a key, with its key, its section and `reportLead`; nothing while its data are missing. Built once a
   * snapshot and scope. A builder may throw: the player goes on without the part.
   */
  part(key: string, snapshot: VoiceSnapshot, scope: ReadingScope): VoicePart | undefined;
  /** The arguments after the keys; one that follows the market has a `liveKey` that `part` knows. */
  evidence(snapshot: VoiceSnapshot, scope: ReadingScope): readonly VoicePart[];
  /** The parts in the order in which they are said. */
  order(parts: readonly VoicePart[], snapshot: VoiceSnapshot, scope: ReadingScope): readonly VoicePart[];
  /** A part with what it weighs; always made from the original part. */
  present(part: VoicePart, snapshot: VoiceSnapshot): VoicePart;
  /** The trade call that may be said now. */
  decision(snapshot: VoiceSnapshot): DecisionCue | undefined;
  /** The chart's forecast is still being computed: its part is said after the report. */
  forecastPending?(snapshot: VoiceSnapshot): boolean;
}

/** A publication of the economic calendar as the voice needs it. */
export interface AnnouncedEvent {
  time?: number;
  title: string;
  currency?: string;
  dateOnly?: boolean;
  allDay?: boolean;
  cancelled?: boolean;
  /** Its importance, from 1 to 5. */
  stars?: number;
}

interface PublishedRow {
  time: number;
  /** From 1 to 5. */
  stars: number;
  /** The name of the source as it is shown. */
  source: string;
}

/** An economic result. Values are texts as they are shown; a missing one is absent. */
export interface PublishedRelease extends PublishedRow {
  kind: 'macro';
  /** Names the publication, whatever source tells it. */
  identity: string;
  title: string;
  currency?: string;
  actual?: string;
  forecast?: string;
  unit?: string;
}

/** The result of a company. */
export interface PublishedEarnings extends PublishedRow {
  kind: 'earnings';
  symbol: string;
  actual: number;
  consensus: number;
}

/** A headline. */
export interface PublishedHeadline extends PublishedRow {
  kind: 'headline';
  title: string;
  /** It isn't French: how it may be translated. */
  translate?: { public?: boolean };
}

/** A publication of the last two minutes, rated and told once whatever the number of its sources. */
export type PublishedNews = PublishedRelease | PublishedEarnings | PublishedHeadline;

/** What the voice must announce at a time. */
export interface JournalAnnouncements {
  time: number;
  replay: boolean;
  /** The economic events of the next minute. */
  events: readonly AnnouncedEvent[];
  /** Only when it was asked for in real time. */
  news?: readonly PublishedNews[];
}

/** Turns foreign headlines into French before they are said. */
export interface NewsTranslator {
  /** Makes the translator ready; called when a mode with sound starts. */
  prepare(): void;
  /** Nothing when the part needs no translation; else it settles with the translated part. */
  part(part: VoicePart): Promise<VoicePart> | undefined;
}

/** What the reading looks like from outside. All that shows the player is drawn from it. */
export interface ReadingState {
  mode?: ReadingMode;
  /** There is something to show in the bar of the chart. */
  active: boolean;
  paused: boolean;
  canPause: boolean;
  /** The arrows can't be used now. */
  disabled: boolean;
  /** The platform can speak. */
  supported: boolean;
  /** The place among the parts that can be reached; -1 without one. */
  index: number;
  total: number;
  hasPrevious: boolean;
  hasNext: boolean;
  title: string;
  /** When the shown announcement was made; only in real time. */
  time?: number;
  status: string;
}
