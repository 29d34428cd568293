import { globexBounds } from '../time/clock';
import { followsGlobexBreak } from '../time/globex-rest';
import type { Bar, Span } from '../types';
import { isWholeBar, type MinuteSeries, soundPrices } from './bars';
import { slotStart } from './external-chart-history';
import { addBar } from './quote-candles';

const minuteMs = 60_000;
const fourHourMinutes = 240;
/** From this age on, the latest observed time no longer speaks for the market. */
const rollingMinuteMaximumAge = 120_000;

/** How much of the journal's rolling four hours was really observed. */
export interface RollingWindow {
  start: number;
  end: number;
  /** "pending": nothing usable yet; "stale": nothing observed for two minutes. */
  kind: 'pending' | 'stale' | 'observed';
  partial: boolean;
  formingPartial: boolean;
  /** Minutes of the window in which the market trades. */
  expectedMinutes: number;
  observedMinutes: number;
  missingMinutes: number;
  firstTime?: number;
  lastTime?: number;
}

/** The candle of the rolling four hours, absent unless observed, and the account of its minutes. */
export interface RollingJournalSource {
  current?: Bar;
  rollingWindow: RollingWindow;
}

interface ObservedMinute {
  bar: Bar;
  complete: boolean;
  lastTime: number;
}

/** A bar as an observed minute, or nothing when it cannot be one at `now`. */
function observedMinute(bar: Bar | undefined, now: number): ObservedMinute | undefined {
  if (!bar || bar.synthetic || bar.empty || !soundPrices(bar)) return undefined;
  const { time, endTime } = bar;
  const end = time + minuteMs;
  if (!Number.isFinite(time) || time % minuteMs !== 0 || time > now) return undefined;
  if ((endTime !== undefined && endTime !== end) || (bar.closed === true && end > now)) return undefined;
  let lastTime = time;
  for (const seen of [bar.firstTrade, bar.lastTrade, bar.lastTime, bar.hTime, bar.lTime]) {
    if (seen === undefined) continue;
    if (!(seen >= time && seen <= Math.min(now, end))) return undefined;
    lastTime = Math.max(lastTime, seen);
  }
  return { bar, complete: end <= now && isWholeBar(bar), lastTime };
}

/** The first index from `time` on. An entry without a time is judged by the next one that has one. */
function firstMinuteAtOrAfter(history: readonly (Bar | undefined)[], time: number): number {
  let low = 0;
  let high = history.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    let known = middle;
    while (known < high && !Number.isFinite(history[known]?.time)) known++;
    if (known < high && history[known]!.time < time) low = known + 1;
    else high = middle;
  }
  return low;
}

/** How many minutes of some spans lie between two times. */
const minutesWithin = (spans: readonly Span[], start: number, end: number) =>
  spans.reduce(
    (sum, span) => sum + Math.max(0, Math.min(end, span.end) - Math.max(start, span.start)) / minuteMs,
    0,
  );

/**
 * The candle of the last four hours from whatever minutes were observed, forming one included, with the account of
 * what is missing. With `globex` only the minutes in which the futures trade are expected.
 */
export function rollingFourHourJournalSource(
  minuteSource: MinuteSeries | undefined,
  now: number,
  { globex = false, repairedMinutes }: { globex?: boolean; repairedMinutes?: Iterable<Bar> } = {},
): RollingJournalSource {
  const cutoff = slotStart(now, minuteMs);
  const start = cutoff - fourHourMinutes * minuteMs;
  const known = Number.isFinite(now);
  const spans = known && globex ? [globexBounds(start), globexBounds(cutoff)] : [{ start, end: Infinity }];
  if (spans[1]?.start === spans[0].start) spans.pop();
  const isTradable = (time: number) => spans.some(span => time >= span.start && time < span.end);
  const expectedMinutes = known ? minutesWithin(spans, start, cutoff) : 0;
  const rollingWindow: RollingWindow = {
    start,
    end: now,
    kind: 'pending',
    partial: true,
    formingPartial: false,
    expectedMinutes,
    observedMinutes: 0,
    missingMinutes: expectedMinutes,
  };
  if (!known || (!minuteSource && !repairedMinutes)) return { rollingWindow };

  const slots: (ObservedMinute | undefined)[] = new Array(fourHourMinutes + 1).fill(undefined);
  const store = (bar: Bar | undefined) => {
    if (!bar || !isTradable(bar.time)) return;
    const slot = (bar.time - start) / minuteMs;
    const stored = slots[slot];
    if (stored?.bar === bar) return;
    const minute = observedMinute(bar, now);
    if (minute && (minute.complete || !stored?.complete)) slots[slot] = minute;
  };

  let previousTime: number | undefined;
  let previousEnd = Number.NaN;
  const repaired = Array.isArray(repairedMinutes) ? repairedMinutes : [...(repairedMinutes ?? [])];
  for (const list of new Set<readonly Bar[] | undefined>([
    minuteSource?.closed,
    minuteSource?.sessionMinutes,
    repaired,
  ])) {
    if (!list) continue;
    const first = firstMinuteAtOrAfter(list, start);
    const previous = observedMinute(list[first - 1], now);
    if (
      previous &&
      previous.lastTime > (previousTime ?? -Infinity) &&
      (!globex || previous.bar.time < globexBounds(previous.bar.time).end)
    ) {
      previousTime = previous.lastTime;
      previousEnd = previous.bar.time + minuteMs;
    }
    for (let index = first; index < list.length && !(list[index]?.time >= cutoff); index++)
      if (!list[index]?.forming && list[index]?.closed !== false) store(list[index]);
  }
  if (minuteSource?.current && minuteSource.current.time >= start) store(minuteSource.current);

  const [before, today] = spans;
  if (today) {
    const last = slots.findLast(minute => minute && minute.bar.time < before.end);
    const tradedUntil = last ? last.bar.time + minuteMs : previousEnd;
    // The day before was a shortened one or a holiday: what it didn't trade isn't missing.
    if (followsGlobexBreak(tradedUntil, today.start)) before.end = tradedUntil;
    rollingWindow.expectedMinutes = minutesWithin(spans, start, cutoff);
  }

  let aggregate: Bar | undefined;
  let hasVolume = true;
  for (const minute of slots) {
    if (!minute) continue;
    const { bar, complete, lastTime } = minute;
    rollingWindow.firstTime ??= bar.firstTrade ?? bar.time;
    rollingWindow.lastTime = lastTime;
    if (complete) rollingWindow.observedMinutes++;
    if (bar.time === cutoff) rollingWindow.formingPartial = Boolean(bar.partial || bar.incomplete);
    hasVolume &&= Number.isFinite(bar.v) && bar.v! >= 0;
    aggregate = addBar(aggregate, bar);
  }
  rollingWindow.missingMinutes = rollingWindow.expectedMinutes - rollingWindow.observedMinutes;
  const lastTime = (rollingWindow.lastTime ??= previousTime);
  if (lastTime !== undefined && now - lastTime >= rollingMinuteMaximumAge) rollingWindow.kind = 'stale';
  else if (aggregate) {
    rollingWindow.kind = 'observed';
    rollingWindow.partial = rollingWindow.observedMinutes === 0 || rollingWindow.missingMinutes > 0;
    const current: Bar = {
      ...aggregate,
      time: start,
      endTime: now,
      firstTime: rollingWindow.firstTime,
      lastTime,
    };
    if (!hasVolume) delete current.v;
    current.partial = rollingWindow.partial || rollingWindow.formingPartial;
    return { current, rollingWindow };
  }
  return { rollingWindow };
}
