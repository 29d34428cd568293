import type { Bar, BarSeries, Frame, Span } from '../types';
import {
  firstBarFrom,
  foldPrices,
  isFirstOfContract,
  isRising,
  isWholeBar,
  type MinuteSeries,
  minuteHistory,
  soundPrices,
} from './bars';

const minuteLength = 60_000;

/** The span of the bar that holds a time, or nothing when the time belongs to no bar of the unit. */
export type BarBounds<F> = (frame: F, time: number) => Span | undefined;

/** One-minute bars: the closed ones in rising time and the forming one. */
export interface MinuteHistory {
  closed: readonly Bar[];
  current?: Bar;
}

/** Provider minutes merged with those observed live. */
export interface MergedMinuteHistory {
  closed: Bar[];
  current?: Bar;
  /** Provider minutes taken over, and the latest of them. */
  accepted: number;
  latestAccepted?: Bar;
}

/** Bars of one unit, ready to be read. */
export interface CandleSource {
  closed: Bar[];
  current?: Bar;
}

/** The start of the slot of a given width, counted from the epoch, that holds a time. */
export function slotStart(time: number, width: number): number {
  return Math.floor(time / width) * width;
}

/** The bounds of a minute or hour unit whose bars lie on the grid of its length since the epoch. */
export function fixedIntradayBounds(frame: Pick<Frame, 'minutes'>, time: number): Span {
  const width = (frame.minutes ?? NaN) * minuteLength;
  const start = slotStart(time, width);
  return { start, end: start + width };
}

/** Whether a bar is a sound minute that had begun by `now`, or had ended by then when `closed` is asked. */
function isSoundMinute(bar: Bar | null | undefined, now: number, closed: boolean): bar is Bar {
  if (!bar) return false;
  const { time, endTime, v } = bar;
  return (
    Number.isFinite(time) &&
    time % minuteLength === 0 &&
    time + (closed ? minuteLength : 0) <= now &&
    Number.isFinite(v) &&
    v! >= 0 &&
    (endTime === undefined || endTime === time + minuteLength) &&
    soundPrices(bar)
  );
}

/** A minute with its end. One that has it stays the same record: caches hang on the identity of closed bars. */
function withEnd(bar: Bar): Bar {
  if (bar.endTime !== undefined) return bar;
  // Naming the field first reserves its place: adding it to 20,000 copies costs several times as much.
  const minute: Bar = { endTime: 0, ...bar };
  minute.endTime = bar.time + minuteLength;
  return minute;
}

/** Sorts bars by start, in place, and answers one for each start: the last that was given. */
function inOrder(bars: Bar[]): Bar[] {
  if (isRising(bars)) return bars;
  bars.sort((first, second) => first.time - second.time);
  return bars.filter((bar, index) => bar.time !== bars[index + 1]?.time);
}

/**
 * Merges a provider's minutes with those observed live. The provider owns the complete minutes before its cut-off;
 * newer ones and the forming minute stay as they were observed.
 */
export function externalMinuteHistory(
  rows: readonly Bar[],
  source: MinuteSeries | undefined,
  { now = Date.now(), cutoff }: { now?: number; cutoff?: number } = {},
): MergedMinuteHistory {
  const minutes: Bar[] = [];
  for (const bar of source ? minuteHistory(source) : [])
    if (isSoundMinute(bar, now, true)) minutes.push(withEnd(bar));

  let current: Bar | undefined;
  if (isSoundMinute(source?.current, now, false)) {
    const bar = withEnd(source.current);
    if (bar.endTime! <= now) minutes.push(bar);
    else current = { ...bar };
  }

  const boundary = Number.isFinite(cutoff) ? slotStart(cutoff!, minuteLength) : Infinity;
  let accepted = 0;
  let latestAccepted: Bar | undefined;
  for (const row of rows) {
    if (!isSoundMinute(row, now, true) || row.time >= boundary) continue;
    const bar = withEnd(row);
    minutes.push(bar);
    accepted++;
    if (!latestAccepted || bar.time >= latestAccepted.time) latestAccepted = bar;
  }
  return { closed: inOrder(minutes), current, accepted, latestAccepted };
}

/** Folds the next minute into the bar of its span; the first one opens the bar. */
function foldMinute(target: Bar | undefined, minute: Bar, { start, end }: Span): Bar {
  const lastTime = minute.lastTime ?? minute.time;
  if (!target) {
    const { time, o, h, l, c, v, hTime, lTime } = minute;
    const bar: Bar = { time: start, endTime: end, o, h, l, c, v, hTime, lTime, hMinute: time, lMinute: time };
    bar.lastTime = lastTime;
    if (minute.partial) bar.partial = true;
    return bar;
  }
  if (minute.h > target.h) target.hMinute = minute.time;
  if (minute.l < target.l) target.lMinute = minute.time;
  foldPrices(target, minute);
  target.v! += minute.v!;
  target.lastTime = lastTime;
  if (minute.partial) target.partial = true;
  return target;
}

/**
 * Rebuilds the bars of a unit from minutes: the finished ones (the newest `limit`) and the one that holds `now`.
 * Gaps are allowed; a minute outside every span is dropped.
 */
export function aggregateExternalMinutes<F>(
  { closed, current }: MinuteHistory,
  frame: F,
  bounds: BarBounds<F>,
  now = Date.now(),
  limit?: number,
): CandleSource {
  const samples = closed.filter(bar => isSoundMinute(bar, now, true));
  if (isSoundMinute(current, now, false)) samples.push(current);

  const bars: Bar[] = [];
  let span: Span | undefined;
  let bar: Bar | undefined;
  for (const minute of inOrder(samples)) {
    if (!span || minute.time >= span.end) {
      const next = bounds(frame, minute.time);
      if (!next || !(next.start <= minute.time && minute.time < next.end) || !Number.isFinite(next.end))
        continue;
      span = next;
      bar = undefined;
    }
    if (bar) foldMinute(bar, minute, span);
    else bars.push((bar = foldMinute(undefined, minute, span)));
  }

  const forming = bars.findLast(({ time, endTime }) => time <= now && now < endTime!);
  const finished = bars.filter(({ endTime }) => endTime! <= now);
  const wanted = Number.isSafeInteger(limit) && limit! >= 0 ? limit! : finished.length;
  return { closed: finished.slice(Math.max(0, finished.length - wanted)), current: forming };
}

/** Whether a bar holds all the trading of a span that had ended by `now`. */
function isCompleteCandle(bar: Bar, start: number, end: number, now: number): boolean {
  const inside = (time: number | undefined) => !Number.isFinite(time) || (time! >= start && time! <= end);
  return (
    bar.time === start &&
    Number.isFinite(end) &&
    end > start &&
    end <= now &&
    (bar.endTime === undefined || bar.endTime === end) &&
    isWholeBar(bar) &&
    Number.isFinite(bar.v) &&
    bar.v! >= 0 &&
    soundPrices(bar) &&
    inside(bar.lastTime) &&
    inside(bar.lastTrade) &&
    inside(bar.hTime) &&
    inside(bar.lTime)
  );
}

const contractOf = (bar: Bar) => bar.contractCode || bar.contractId || bar.localSymbol;

/** The bar of a span from minutes that fill it without a gap and in one contract; `first` opens the span. */
function completeBucket(minutes: readonly Bar[], first: number, span: Span): Bar | undefined {
  const count = (span.end - span.start) / minuteLength;
  let bar: Bar | undefined;
  let contract: string | undefined;
  for (let slot = 0; slot < count; slot++) {
    const minute = minutes[first + slot];
    if (minute?.time !== span.start + slot * minuteLength || (slot > 0 && isFirstOfContract(minute)))
      return undefined;
    const named = contractOf(minute);
    if (named && contract && named !== contract) return undefined;
    contract ||= named;
    bar = foldMinute(bar, minute, span);
  }
  if (bar && contract) bar.contractCode = contract;
  return bar;
}

/** What the verified candles read of a series. */
export type VerifiableSeries = Pick<
  BarSeries,
  | 'closed'
  | 'current'
  | 'sessionMinutes'
  | 'indicatorHistory'
  | 'chartArchive'
  | 'partial'
  | 'incomplete'
  | 'fromMinutes'
>;

/** The lists of closed bars that a series can vouch for, each once. */
function closedLists(source: VerifiableSeries | undefined, isMinute: boolean): (readonly Bar[])[] {
  if (!source || source.partial || source.incomplete) return [];
  const { chartArchive, indicatorHistory, closed, sessionMinutes } = source;
  const lists = [chartArchive, indicatorHistory, closed, isMinute ? sessionMinutes : undefined];
  return [...new Set(lists.filter(list => list !== undefined))];
}

/** A result with the inputs that it was computed from. */
interface Remembered {
  inputs: readonly unknown[];
  bars: Bar[];
}

/** What tells that lists changed: closed minutes are appended, or their list is replaced. */
const listMarks = (lists: readonly (readonly Bar[])[]) =>
  lists.flatMap(list => [list, list.length, list[0], list[list.length - 1]]);

function stillHolds(known: Remembered | undefined, inputs: readonly unknown[]): boolean {
  return (
    known?.inputs.length === inputs.length && inputs.every((input, index) => input === known.inputs[index])
  );
}

/** The time up to which `after` holds what `before` held, record for record, from its own first minute on. */
function unchangedUntil(before: readonly Bar[], after: readonly Bar[]): number {
  if (!after.length) return -Infinity;
  const offset = firstBarFrom(before, after[0].time);
  let index = 0;
  while (index < after.length && after[index] === before[offset + index]) index++;
  if (index === after.length) return after[index - 1].time + minuteLength;
  return Math.min(after[index].time, before[offset + index]?.time ?? Infinity);
}

interface CompleteMinutes extends Remembered {
  cutoff: number;
  /** The lists as they were: live ones grow in place. */
  lists: (readonly Bar[])[];
}

// Every unit of a market is rebuilt from the same minutes: they are checked once for all of them.
const completeMinutes = new WeakMap<object, CompleteMinutes>();

/**
 * The complete minutes of a series in rising time; of two with the same start the later list's one. Only the minutes
 * that are new since the last time are checked.
 */
function completeMinutesOf(
  source: VerifiableSeries,
  lists: readonly (readonly Bar[])[],
  cutoff: number,
): Bar[] {
  const inputs = [cutoff, ...listMarks(lists)];
  const known = completeMinutes.get(source);
  if (known && stillHolds(known, inputs)) return known.bars;

  const filled = lists.filter(list => list.length);
  const first = Math.min(...filled.map(([bar]) => bar.time));
  const isGrown = known && known.cutoff <= cutoff && known.lists.length === filled.length;
  const from =
    isGrown && Number.isFinite(first)
      ? Math.min(known.cutoff, ...filled.map((list, index) => unchangedUntil(known.lists[index], list)))
      : -Infinity;
  const kept = (known?.bars ?? []).filter(({ time }) => time >= first && time < from);
  const isComplete = (bar: Bar) =>
    bar.time % minuteLength === 0 && isCompleteCandle(bar, bar.time, bar.time + minuteLength, cutoff);
  const news = filled.flatMap(list => list.slice(firstBarFrom(list, from)).filter(isComplete));
  const bars = kept.concat(inOrder(news));
  completeMinutes.set(source, { inputs, bars, cutoff, lists: filled.map(list => list.slice()) });
  return bars;
}

/** Candles rebuilt from complete minutes, with these minutes. */
interface RebuiltCandles {
  minutes: readonly Bar[];
  candles: Bar[];
}

/**
 * Rebuilds the candles that minutes fill completely. Those whose minutes did not change since the last time are
 * taken over, so that a new minute costs one candle.
 */
function rebuildCandles(
  minutes: readonly Bar[],
  boundsOf: (time: number) => Span | undefined,
  known: RebuiltCandles | undefined,
): Bar[] {
  const same = known ? unchangedUntil(known.minutes, minutes) : -Infinity;
  const from = Number.isFinite(same) ? Math.min(same, boundsOf(same)?.start ?? same) : same;
  const candles = (known?.candles ?? []).filter(bar => bar.time >= minutes[0]?.time && bar.endTime! <= from);
  let next = from;
  for (let index = firstBarFrom(minutes, from); index < minutes.length; index++) {
    const { time } = minutes[index];
    if (time < next) continue;
    const span = boundsOf(time);
    if (!span) continue;
    next = span.end;
    const candle = span.start === time ? completeBucket(minutes, index, span) : undefined;
    if (candle) candles.push(candle);
  }
  return candles;
}

interface VerifiedCandles extends Remembered {
  rebuilt: RebuiltCandles;
}

const verifiedCandles = new WeakMap<object, Map<string, VerifiedCandles>>();

/** What to verify: a unit, its own series and the minutes that it can be rebuilt from. */
export interface VerifiedCandleRequest<F extends Pick<Frame, 'key' | 'minutes'>> {
  frame: F;
  direct?: VerifiableSeries;
  minuteSource?: VerifiableSeries;
  now: number;
  /** Default: the grid of the unit's length since the epoch. */
  bounds?: BarBounds<F>;
  /** Distrust the unit's own bars: only candles rebuilt from minutes count. */
  verifyDirect?: boolean;
}

/**
 * The candles that the journal may build on: closed, complete and of one contract. The provider's own complete
 * candles go before rebuilt ones; a gap stays a gap. A unit that minutes cannot make is answered as it is.
 */
export function verifiedJournalCandleSource<F extends Pick<Frame, 'key' | 'minutes'>>({
  frame,
  direct,
  minuteSource,
  now,
  bounds = fixedIntradayBounds,
  verifyDirect = false,
}: VerifiedCandleRequest<F>): CandleSource | undefined {
  const { minutes = NaN } = frame;
  if (!Number.isInteger(minutes) || minutes < 1 || minutes > 1439 || !Number.isFinite(now)) return direct;
  const owner = direct ?? minuteSource;
  if (!owner) return undefined;

  const width = minutes * minuteLength;
  const cutoff = slotStart(now, minuteLength);
  const minuteLists = closedLists(minuteSource, true);
  const nativeLists = verifyDirect || direct?.fromMinutes ? [] : closedLists(direct, minutes === 1);

  const inputs = [bounds, cutoff, nativeLists.length, ...listMarks([...minuteLists, ...nativeLists])];
  let units = verifiedCandles.get(owner);
  if (!units) verifiedCandles.set(owner, (units = new Map()));
  const unit = `${frame.key} ${minutes}`;
  let known = units.get(unit);
  if (!known || !stillHolds(known, inputs)) {
    const boundsOf = (time: number) => {
      const span = bounds(frame, time);
      return span && span.end - span.start === width ? span : undefined;
    };
    const complete = minuteSource ? completeMinutesOf(minuteSource, minuteLists, cutoff) : [];
    const previous = known?.inputs[0] === bounds ? known.rebuilt : undefined;
    const rebuilt = { minutes: complete, candles: rebuildCandles(complete, boundsOf, previous) };
    const native: Bar[] = [];
    for (const list of nativeLists)
      for (const bar of list) {
        const span = Number.isFinite(bar.time) ? boundsOf(bar.time) : undefined;
        if (span && isCompleteCandle(bar, span.start, span.end, cutoff))
          native.push(bar.endTime === undefined ? { ...bar, endTime: span.end } : bar);
      }
    known = { inputs, rebuilt, bars: inOrder([...rebuilt.candles, ...native]) };
    units.set(unit, known);
  }
  return { closed: known.bars, current: direct?.current };
}
