import type { Bar } from '../../../market-time/types';
import { visualCue } from '../../analysis/visual-cues';
import type { VoicePart } from '../../arguments/types';
import type { JournalPass } from '../../pass/record';
import type { EntryGuardResult, RealtimeTrade } from '../../trade/types';
import type { JournalRow, VisualCue } from '../../types';

/** A candle against the trend of its unit. */
export interface CounterCandle {
  bar: Bar;
  trend: number;
  forming: boolean;
}

/** All that the signals of one reading are made from. */
export interface LiveMoment {
  pass: JournalPass;
  row: JournalRow;
  /** The unit as it is spoken. */
  unit: string;
  direction: number;
  price: number;
  now: number;
  tickSize: number;
  realtime: RealtimeTrade;
  /** The bar of now, the last closed one, and how long a bar lasts. */
  bar: Bar;
  last?: Bar;
  intervalMs: number;
  /** Whether the side of the unit may be entered now. */
  entry: EntryGuardResult;
  /** The journal's trade, while an entry is allowed and it goes with the unit. */
  trade?: VoicePart;
  counter?: CounterCandle;
  /**
   * The time of a bar within an identity. The bars of a sliding unit begin anew every minute: what they tell is news once
   * in the length of one.
   */
  eventTime(time: number | undefined): number | undefined;
  /** The trader listens to a section. */
  includes(section: string): boolean;
}

/** One announcement: what is new, in which section, and how it is drawn. */
export interface Signal {
  section: string;
  priority: number;
  /** Changes when there is something new to say. */
  id: string;
  text: string;
  title?: string;
  overlays?: VisualCue;
}

/** A signal of the followed unit, which its sentence names first. */
export function unitSignal(
  { row, unit }: Pick<LiveMoment, 'row' | 'unit'>,
  { section: audioSection, priority, id, text: sentence, title = '', overlays }: Signal,
): VoicePart {
  const text = `Sur ${unit}. ${sentence}`;
  return {
    id: `${row.key}:${id}`,
    text,
    priority,
    audioSection,
    visual: visualCue(row, title, { ...overlays, summary: [text] }),
  };
}

/** A text in one line as sentences. */
export const sentences = (text: string): string => `${text.replaceAll(' · ', '. ').replace(/\.$/, '')}.`;

/** The finished picture of an argument. */
export const pictureOf = ({ visual }: Pick<VoicePart, 'visual'>): VisualCue | undefined =>
  typeof visual === 'function' ? visual() : visual;
