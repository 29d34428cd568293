import { firstBarFrom } from '../../market-time/candles/bars';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import type { JournalSource, VoteStrength } from '../types';
import { hasSoundPrices, mixesContracts } from './observed-bar';

/** What makes a break of regime. */
export interface RegimeSettings {
  /** Closed bars before the breaking one that make its reference. */
  lookback: number;
  /** Least range and volume as multiples of the reference. */
  rangeRatio: number;
  volumeRatio: number;
  /** Least body as a share of the range, and least place of the close towards the break. */
  bodyRatio: number;
  finish: number;
  /** Bars for which a break holds, and the longest time. */
  holdBars: number;
  maximumAge: number;
  /** Factor of the unit's weight while its break is active. */
  multiplier: number;
}

export const regimeDefaults: Readonly<RegimeSettings> = {
  lookback: 20,
  rangeRatio: 1.8,
  volumeRatio: 2,
  bodyRatio: 0.6,
  finish: 0.75,
  holdBars: 3,
  maximumAge: 900_000,
  multiplier: 2.5,
};

/** A wide bar on high volume that closed beyond the whole range before it. */
export interface RegimeShift {
  key: string;
  direction: number;
  bar: Bar;
  /** The edge of the old range that it broke. */
  level: number;
  high: number;
  low: number;
  /** Points beyond the edge that a close needs to count. */
  buffer: number;
  meanRange: number;
  rangeRatio: number;
  volumeRatio: number;
  bodyRatio: number;
  interval: number;
  /** End of the bar; absent while it forms. */
  confirmedAt?: number;
  expiresAt: number;
  phase: 'forming' | 'confirmed' | 'testing' | 'invalidated';
  /** Confirmed and still holding: it leads the bias. */
  active: boolean;
  observedAt: number;
  /** The price has already run too far for an entry. */
  entryExtended?: boolean;
  /** Name of the unit, in a horizon. */
  label?: string;
}

const intervalPattern = /^(?:global-)?(?:cont-(\d+)|(?:last-)?(\d+)([smh]))$/;
const letterLengths: Partial<Record<string, number>> = { s: 1000, m: minute, h: 60 * minute };
const intervals = new Map<string, number | undefined>();

/** The length of a unit's bar by its key; the day and the week have none here. */
export function regimeInterval(key: string): number | undefined {
  if (!intervals.has(key)) {
    const [, minutes, count, letter] = intervalPattern.exec(key) ?? [];
    const length = minutes ? Number(minutes) * minute : Number(count) * letterLengths[letter]!;
    intervals.set(key, length || undefined);
  }
  return intervals.get(key);
}

export interface RegimeOptions {
  /** Time of the reading; the end of the last closed bar without it. */
  time?: number;
  tickSize?: number;
  settings?: Partial<RegimeSettings>;
}

interface RegimeReading {
  key: string;
  now: number;
  interval: number;
  tickSize: number;
  settings: RegimeSettings;
}

const isUsable = (bar: Bar) => hasSoundPrices(bar) && bar.v! >= 0 && bar.v! < Infinity;
const endOf = (bar: Bar, interval: number) =>
  Number.isFinite(bar.endTime) ? bar.endTime! : bar.time + interval;
const follows = (bar: Bar, previous: Bar, interval: number) =>
  bar.time > previous.time && bar.time - previous.time <= 1.5 * interval;
const isOtherContract = (a: Bar, b: Bar) =>
  Boolean(a.contractCode && b.contractCode) && a.contractCode !== b.contractCode;

/** The newest complete closed bars, oldest first, as many as the search can reach. */
function completeBars(closed: readonly Bar[], { now, interval, settings }: RegimeReading): Bar[] {
  const wanted = settings.lookback + settings.holdBars + 1;
  const kept: Bar[] = [];
  for (let index = firstBarFrom(closed, now) - 1; index >= 0 && kept.length < wanted; index--) {
    const bar = closed[index];
    const end = endOf(bar, interval);
    if (end <= now && end - bar.time >= interval - 1) kept.push(bar);
  }
  return kept.reverse();
}

/** The break that a bar makes of the bars before the place `index`. */
function breakAt(
  kept: readonly Bar[],
  index: number,
  bar: Bar,
  reading: RegimeReading,
): RegimeShift | undefined {
  const { key, now, interval, tickSize, settings } = reading;
  const { o, h, l, c, v } = bar;
  const direction = Math.sign(c - o);
  const range = h - l;
  const start = index - settings.lookback;
  if (start < 0 || !direction || !isUsable(bar) || !(v! > 0) || !(range > 0)) return undefined;
  const bodyRatio = Math.abs(c - o) / range;
  const finish = (direction > 0 ? c - l : h - c) / range;
  if (bodyRatio < settings.bodyRatio || finish < settings.finish) return undefined;

  let high = -Infinity;
  let low = Infinity;
  let ranges = 0;
  let volumes = 0;
  for (let at = start; at < index; at++) {
    const before = kept[at];
    if (!isUsable(before) || !follows(at + 1 < index ? kept[at + 1] : bar, before, interval))
      return undefined;
    high = Math.max(high, before.h);
    low = Math.min(low, before.l);
    ranges += before.h - before.l;
    volumes += before.v!;
  }
  const meanRange = ranges / settings.lookback;
  const rangeRatio = range / meanRange;
  const volumeRatio = (v! * settings.lookback) / volumes;
  const level = direction > 0 ? high : low;
  const buffer = Math.max(2 * tickSize, 0.1 * meanRange);
  if (!(meanRange > 0 && volumes > 0)) return undefined;
  if (rangeRatio < settings.rangeRatio || volumeRatio < settings.volumeRatio) return undefined;
  if ((c - level) * direction < buffer) return undefined;
  if (mixesContracts([...kept.slice(start, index), bar])) return undefined;
  return {
    key,
    direction,
    bar,
    level,
    high,
    low,
    buffer,
    meanRange,
    rangeRatio,
    volumeRatio,
    bodyRatio,
    interval,
    expiresAt: now + Math.min(settings.maximumAge, settings.holdBars * interval),
    phase: 'forming',
    active: false,
    observedAt: now,
  };
}

/** The break that the forming bar is about to make. */
function pendingBreak(kept: readonly Bar[], current: Bar | undefined, reading: RegimeReading) {
  const last = kept[kept.length - 1];
  if (!current || !last || reading.now - current.time > reading.interval || current.time < last.time)
    return undefined;
  return breakAt(kept, kept.length, current, reading);
}

/** The newest break of regime of a unit that still matters at a price and a time. */
export function priceVolumeRegime(
  key: string,
  source: JournalSource,
  price: number | undefined,
  { time, tickSize = 0, settings }: RegimeOptions = {},
): RegimeShift | undefined {
  const interval = regimeInterval(key);
  if (source.partial || source.incomplete || !interval) return undefined;
  if (interval < minute || interval > 240 * minute) return undefined;
  const { closed, current } = source;
  const newest = closed[closed.length - 1];
  const now = Number.isFinite(time) ? time! : newest ? endOf(newest, interval) : Number.NaN;
  if (!Number.isFinite(now)) return undefined;
  if (current && (current.time > now || current.lastTime! > now)) return undefined;

  const rules = settings ? { ...regimeDefaults, ...settings } : regimeDefaults;
  const reading = { key, now, interval, tickSize: tickSize > 0 ? tickSize : 0, settings: rules };
  const kept = completeBars(closed, reading);
  const last = kept[kept.length - 1];
  const reference = Number.isFinite(price) ? price! : (current ?? last)?.c;
  if (reference === undefined || !Number.isFinite(reference)) return undefined;

  const pending = pendingBreak(kept, current, reading);
  const oldest = Math.max(rules.lookback, kept.length - rules.holdBars - 1);
  for (let index = kept.length - 1; index >= oldest; index--) {
    const found = breakAt(kept, index, kept[index], reading);
    if (!found) continue;
    const { direction, level, buffer, meanRange, bar } = found;
    const confirmedAt = endOf(bar, interval);
    const expiresAt = found.expiresAt - now + confirmedAt;
    if (now >= expiresAt) continue;

    const closedBreak = { ...found, confirmedAt, expiresAt };
    const isBack = (at: number) => (at - level) * direction < -buffer;
    const isLost = kept.some(
      (later, at) =>
        at > index &&
        (!isUsable(later) ||
          !follows(later, kept[at - 1], interval) ||
          isOtherContract(later, bar) ||
          isBack(later.c)),
    );
    if (isLost) return pending ?? { ...closedBreak, phase: 'invalidated' };
    if (current && (current.time - last.time >= 1.5 * interval || isOtherContract(current, bar)))
      return undefined;
    if (pending && pending.direction !== direction) return pending;
    if (isBack(reference)) return { ...closedBreak, phase: current ? 'testing' : 'invalidated' };
    const entryExtended = (reference - level) * direction > 2.5 * meanRange;
    return { ...closedBreak, phase: 'confirmed', active: true, entryExtended };
  }
  return pending;
}

interface ScoredBias {
  score: number;
  direction?: number;
  strength: VoteStrength;
}

/** A unit's bias with its break of regime, and what it was before the break took over. */
export interface RegimeBias extends ScoredBias {
  regimeShift?: RegimeShift;
  rawDirection?: number;
  rawScore?: number;
}

/** Lets an active break impose its direction on the bias of its unit. */
export function applyRegimeBias(bias: ScoredBias, event: RegimeShift | undefined): RegimeBias {
  if (!event?.active) return { ...bias, regimeShift: event };
  const agreeing = Math.sign(bias.score) === event.direction ? Math.abs(bias.score) : 0;
  const size = Math.max(0.55, agreeing);
  return {
    score: event.direction * size,
    direction: event.direction,
    strength: size >= 0.72 ? 'forte' : 'normale',
    regimeShift: event,
    rawDirection: bias.direction,
    rawScore: bias.score,
  };
}
