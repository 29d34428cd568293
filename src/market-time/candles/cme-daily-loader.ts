import { calendarDay, globexBounds } from '../time/clock';
import { frames } from '../time/frames';
import type { Bar, Span } from '../types';
import { aggregateExternalMinutes } from './external-chart-history';

/** Reads the one-minute bars of a contract that start in [start, end). */
export type MinuteReader = (
  symbol: string,
  start: number,
  end: number,
  signal?: AbortSignal,
) => Promise<readonly Bar[]>;

/** Which daily bars to load: the newest `wanted` that had ended by `before`. */
export interface DailyRequest {
  symbol: string;
  before: number;
  wanted: number;
  signal?: AbortSignal;
}

/** The longest stretch of minutes asked for at once. */
const pageLength = 6 * calendarDay;
/** Pages in a row without a bar after which the contract has no older history. */
const emptyPages = 3;
const dailyFrame = frames[frames.length - 1];

const dayBefore = (day: Span) => globexBounds(day.start - 60_000);

/** Daily bars of a dated NQ or MNQ contract of Rithmic, oldest first. */
export async function loadRithmicDailyChart(
  { symbol, before = Date.now(), wanted = 60, signal }: Partial<DailyRequest>,
  read: MinuteReader,
  onPartial?: (bars: Bar[]) => void,
): Promise<Bar[]> {
  const [, month, year] = /^(M?NQ[HMUZ])\d?(\d)$/.exec(symbol ?? '') ?? [];
  if (!month) throw new Error('Choisis une échéance Rithmic NQ ou MNQ.');
  return loadDatedCmeDaily({ symbol: month + year, before, wanted, signal }, read, onPartial);
}

/**
 * Daily bars of a dated contract, oldest first, rebuilt from pages of minutes that never split a trading day.
 * `onPartial` gets the growing list after every page that added bars.
 */
export async function loadDatedCmeDaily(
  { symbol, before, wanted, signal }: DailyRequest,
  read: MinuteReader,
  onPartial?: (bars: Bar[]) => void,
): Promise<Bar[]> {
  if (!Number.isSafeInteger(wanted) || wanted < 1 || !Number.isFinite(before))
    throw new Error('Nombre de bougies ou date Daily invalide.');
  const cutoff = Math.min(before, Date.now());
  let day = globexBounds(cutoff);
  if (day.end > cutoff) day = dayBefore(day);

  let bars: Bar[] = [];
  for (let empty = 0; bars.length < wanted && empty < emptyPages; ) {
    signal?.throwIfAborted();
    const { end } = day;
    const days: Span[] = [];
    for (; end - day.start <= pageLength; day = dayBefore(day)) days.push(day);
    const minutes = await read(symbol, days[days.length - 1].start, end, signal);
    signal?.throwIfAborted();
    if (!Array.isArray(minutes)) throw new Error('Bougies historiques minute invalides.');

    const dayOf = (_: unknown, time: number) => days.find(({ start, end }) => start <= time && time < end);
    const page = aggregateExternalMinutes({ closed: minutes }, dailyFrame, dayOf, end).closed;
    if (page.length) {
      bars = [...page, ...bars].slice(-wanted);
      onPartial?.(bars);
      empty = 0;
    } else empty++;
  }
  return bars;
}
