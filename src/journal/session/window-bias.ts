import { nyCashClose } from '../../market-time/time/cash-calendar';
import { calendarDate } from '../../market-time/time/wall-time';
import type { Bar } from '../../market-time/types';
import { defaultSessionBias } from '../analysis/bias-weights';
import type { SessionWeights } from '../types';
import { activeWindows } from './active-windows';
import { currentJournalSession } from './clock';
import { minuteLength, minutesThrough } from './minutes';
import { nySequence } from './sequence';
import type {
  JournalSessionContext,
  MinuteSource,
  SessionBiasReading,
  SessionHistory,
  SessionHistoryYear,
  SessionWindowHistory,
} from './types';
import { readSessionWindow } from './window-reading';

export interface SessionBiasOptions {
  tickSize?: number;
  settings?: SessionWeights;
  /** The contract is a Nasdaq-100 future: its archive may be read. */
  nq?: boolean;
  archive?: SessionHistory;
  /** The journal's session at that time, where it is already known. */
  context?: JournalSessionContext;
}

/** The session windows whose points the trader may limit. */
export const sessionBiasFields: readonly string[] = Object.keys(defaultSessionBias.limits);

/** The most points of a window that nobody has set. */
const usualLimit = 10;
const leastSessions = 30;
const shortenedClose = 13 * 60;

/** The newest year of an archive that was complete at a time. */
function archivedYear(
  { end, byYear }: SessionHistory,
  { date, asOf }: JournalSessionContext,
): SessionHistoryYear | undefined {
  const latest = Number(date.slice(0, 4)) - (asOf < end ? 1 : 0);
  const years = Object.keys(byYear).map(Number);
  return byYear[Math.max(...years.filter(year => year <= latest))];
}

function windowHistory(
  archive: SessionHistoryYear | undefined,
  label: string,
): SessionWindowHistory | undefined {
  const counted = archive?.sessions[label];
  if (!archive || !counted) return undefined;
  const [minuteRange, range, n, , , highTime, lowTime, swings] = counted;
  if (n < leastSessions) return undefined;
  return { through: archive.through, n, minuteRange, range, highTime, lowTime, swings };
}

/** One and the same list, so that a reader may remember it. */
const noBars: readonly Bar[] = [];

function minutesOf({ sessionMinutes, closed, partial, incomplete }: MinuteSource): readonly Bar[] {
  if (partial || incomplete) return noBars;
  return sessionMinutes?.length ? sessionMinutes : closed;
}

/** Reads how the price behaves in the session windows that are active now; nothing while the market is closed. */
export function assessSessionBias(
  source: MinuteSource | undefined,
  now: number,
  options: SessionBiasOptions = {},
): SessionBiasReading | undefined {
  const { tickSize = 0, settings = defaultSessionBias, nq, archive } = options;
  if (!source || !settings.enabled || !(tickSize > 0)) return undefined;
  const context = options.context ?? currentJournalSession(now);
  if (!context?.isTrading) return undefined;
  const { date } = context;
  const cashClose = nyCashClose(date, calendarDate(date)!);
  const year = nq && archive ? archivedYear(archive, context) : undefined;
  // A shortened day isn't like those that were counted.
  const counted = cashClose === shortenedClose ? undefined : year;
  const bars = minutesOf(source);
  const cutoff = minutesThrough([bars], now);
  const rows = activeWindows(context, cashClose).map(window => {
    const { label } = window;
    const limit = settings.limits[label] ?? defaultSessionBias.limits[label] ?? usualLimit;
    return readSessionWindow(window, bars, cutoff, tickSize, limit, windowHistory(counted, label));
  });
  return { rows, sequence: cashClose === undefined ? undefined : nySequence(bars, context, year) };
}

/** What a reading was made from. */
type ReadingKey = readonly unknown[];

function readingKey(source: MinuteSource, now: number, options: SessionBiasOptions): ReadingKey {
  const bars = minutesOf(source);
  const { time, h, l, c, v } = bars.at(-1) ?? {};
  const { settings, nq, tickSize, archive } = options;
  const minute = Math.floor(now / minuteLength);
  return [
    bars,
    bars.length,
    bars[0],
    source.revision,
    minute,
    minutesThrough([bars], now),
    time,
    h,
    l,
    c,
    v,
    settings,
    nq,
    tickSize,
    archive,
  ];
}

/** Makes a reader that keeps its last reading until the next minute or a change of the bars. */
export function createSessionBiasReader(): typeof assessSessionBias {
  let known: { key: ReadingKey; reading?: SessionBiasReading } | undefined;
  return (source, now, options = {}) => {
    if (!source) return undefined;
    const key = readingKey(source, now, options);
    if (!known || key.some((part, index) => part !== known!.key[index]))
      known = { key, reading: assessSessionBias(source, now, options) };
    return known.reading;
  };
}

/** How much the sessions count for a horizon of so many minutes. */
function horizonShare(minutes: number): number {
  const shares = [
    [30, 1],
    [60, 0.8],
    [120, 0.6],
    [240, 0.4],
    [1440, 0.25],
  ];
  return shares.find(([longest]) => minutes <= longest)?.[1] ?? 0.15;
}

/** The points of bias that the active windows move. Together they move no more than the largest of them may. */
export function sessionBiasContribution(
  reading: SessionBiasReading | undefined,
  horizonMinutes = 60,
): (SessionBiasReading & { active: boolean; points: number }) | undefined {
  if (!reading) return undefined;
  const limits = reading.rows.map(({ limit, vote }) => (vote === undefined ? 0 : limit));
  const sum = limits.reduce((all, limit) => all + limit, 0);
  const scale = sum > 0 ? (Math.max(...limits) * horizonShare(horizonMinutes)) / sum : 0;
  const rows = reading.rows.map((row, index) => ({
    ...row,
    points: (row.vote ?? 0) * limits[index] * scale,
  }));
  return { ...reading, rows, active: sum > 0, points: rows.reduce((all, { points }) => all + points, 0) };
}
