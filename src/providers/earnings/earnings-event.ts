import { inNewYork, sessionClock } from '../../market-time/time/clock';
import { moment } from '../../shell/formats';

/** When in the trading day a result comes: before the open, after the close, or in between. */
export type EarningsSlot = 'BMO' | 'AMC' | 'DURING';

/** One announced or published quarterly result of one company on one New York date. */
export interface EarningsEvent {
  kind: 'earnings';
  /** Upper-case ticker. */
  symbol: string;
  name: string;
  /** New York date: 2026-01-29. */
  date: string;
  source: string;
  /** The exact time when it is known, else a time of the day. */
  time: number;
  /** Exclusive end: just after an exact time, else the end of the day. */
  end: number;
  dateOnly: boolean;
  slotCode?: EarningsSlot;
  /** The slot in words. */
  slot: string;
  /** Earnings per share: announced by the company, expected by analysts, reported. */
  forecast?: number;
  consensus?: number;
  actual?: number;
  currency?: string;
  status: string;
  /** Set when the result came from a later look at one company. */
  resultSource?: string;
  /** When the result was published; null when the sources don't establish it. */
  releaseTime?: number | null;
  /** The consensus that stood at that moment. */
  releaseConsensus?: number | null;
  releaseSource?: string;
  /** When this system learned the result. */
  actualKnownAt?: number;
}

/** The slots in words. */
export const slots: Record<EarningsSlot, string> = {
  BMO: 'BMO · avant ouverture',
  AMC: 'AMC · après clôture',
  DURING: 'During Market · pendant la séance',
};

/** What stands in place of a slot that no source tells. */
export const unknownSlot = 'Horaire non fourni';

const open = 9 * 60 + 30;
const close = 16 * 60;

const slotWords: [EarningsSlot, string[]][] = [
  ['BMO', ['bmo', 'premarket', 'beforemarketopen', 'avantouverture']],
  ['AMC', ['amc', 'afterhours', 'postmarket', 'aftermarketclose', 'aprsclture']],
  [
    'DURING',
    [
      'during',
      'duringmarket',
      'duringmarkethours',
      'market',
      'markethours',
      'dmt',
      'dmc',
      'intraday',
      'pendantlasance',
    ],
  ],
];

/** The bare letters of a text: sources write the same word in many ways. */
export const letters = (text: string): string => text.toLowerCase().replace(/[^a-z]/g, '');

/** The slot that a source names, else that of the exact time. */
export function earningSlot(raw: string, exact?: number | null): EarningsSlot | undefined {
  const word = letters(raw);
  const named = slotWords.find(([, words]) => words.includes(word));
  if (named) return named[0];
  if (!Number.isFinite(exact)) return undefined;
  const { minute } = sessionClock(exact!);
  return minute < open ? 'BMO' : minute >= close ? 'AMC' : 'DURING';
}

/** The slot of an event, also of one whose source told it only in words or by its time. */
export function slotOf({ slotCode, slot, dateOnly, time }: EarningsEvent): EarningsSlot | undefined {
  return slotCode ?? earningSlot(slot, dateOnly ? undefined : time);
}

/** A finite number as the sources write it, with a point or a comma. */
export function earningNumber(value: unknown): number | undefined {
  if (typeof value !== 'number' && typeof value !== 'string') return undefined;
  const text = String(value).trim().replace(',', '.');
  const found = Number(text);
  return text && Number.isFinite(found) ? found : undefined;
}

/**
 * When a result is due. Of an event without an exact time that is what its slot allows; `endOfSlot` tells when a result
 * given during the session must be there.
 */
export function releaseReference(event: EarningsEvent, endOfSlot = false): number {
  if (!event.dateOnly) return event.time;
  const slot = slotOf(event);
  const minute = slot === 'BMO' ? open : slot === 'DURING' && !endOfSlot ? 12 * 60 : close;
  return inNewYork(Date.parse(event.date), minute);
}

/** When the result was published. A result found later tells nothing about that moment. */
export function actualReleaseTime(event: EarningsEvent): number | null {
  const { releaseTime, dateOnly, resultSource, time, actual } = event;
  if (releaseTime !== undefined) return Number.isFinite(releaseTime) ? releaseTime : null;
  return !dateOnly && !resultSource && Number.isFinite(time) && actual !== undefined ? time : null;
}

/** The consensus that stood when the result was published. */
export function actualReleaseConsensus({ releaseConsensus, consensus }: EarningsEvent): number | null {
  return releaseConsensus !== undefined ? releaseConsensus : (consensus ?? null);
}

const clock = moment({ hour: '2-digit', minute: '2-digit' });

/** Date, time or slot, and status in one line. */
export function describeEarning(event: EarningsEvent): string {
  const { date, dateOnly, time, actual, status } = event;
  const slot = slotOf(event);
  const words = slot ? slots[slot] : unknownSlot;
  const when = dateOnly ? words : `${clock(time)} NY · ${words}`;
  return `${date} · ${when} · ${actual === undefined ? status : 'Publié'}`;
}
