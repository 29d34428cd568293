import { firstBarFrom, hasAllTrades, isWholeBar } from '../../market-time/candles/bars';
import { wilderAtr } from '../../market-time/indicators/oscillators';
import { fibonacciDirection, fibonacciPrice } from '../../market-time/levels/fibonacci';
import type { Bar } from '../../market-time/types';
import { decimal } from '../../shell/formats';
import type { JournalSource } from '../types';
import { hasSoundPrices, isKnownBy } from './observed-bar';

/** How the market reacts to the 61.8 % retracement of the day. */
export interface DailyFibonacciReaction {
  /** The side of entries that the level speaks against: -1 shorts at a support, 1 longs at a resistance. */
  side: 1 | -1;
  level: number;
  ratio: number;
  status: 'approaching' | 'testing' | 'held' | 'broken';
  label: string;
  reason: string;
  asOf: number;
  provisional: boolean;
  confirmed: boolean;
  /** The prices between which it applies. */
  low: number;
  high: number;
  expiresAt: number;
  time: number;
  /** The bar that tests or defends the level. */
  candle?: Bar;
}

export interface DailyFibonacciOptions {
  now: number;
  price: number;
  tickSize: number;
  /** End of an intraday bar that does not name it. */
  endFor?(bar: Bar): number;
  dailyEnd?: number;
}

const ratio = 0.618;
const levelName = 'Daily Fib 61,8 %';
const tailBars = 20;
const defenseBars = 3;
const longestLife = 900_000;
const firstLife = 60_000;
const epsilon = 1e-8;
const priceText = decimal({ maximumFractionDigits: 2 });

interface Observed {
  bar: Bar;
  end: number;
}

const endOf = (bar: Bar, endFor: DailyFibonacciOptions['endFor']) =>
  bar.endTime ?? endFor?.(bar) ?? Number.NaN;

/** An intraday bar with its end, when it can be what it claims to be at `now`. */
function observe(
  bar: Bar | undefined,
  isForming: boolean,
  { now, endFor }: DailyFibonacciOptions,
): Observed | undefined {
  if (!bar || !hasSoundPrices(bar) || bar.time > now) return undefined;
  if (isForming ? bar.closed === true || !hasAllTrades(bar) : !isWholeBar(bar)) return undefined;
  const end = endOf(bar, endFor);
  if (!(end > bar.time && end < Infinity) || (isForming ? end <= now : end > now)) return undefined;
  return isKnownBy(bar, isForming ? now : end) ? { bar, end } : undefined;
}

/** The newest closed bars that follow each other without a gap or a change of contract. */
function joinedTail(closed: readonly Bar[], options: DailyFibonacciOptions): Observed[] {
  let count = firstBarFrom(closed, options.now);
  while (count > 0 && endOf(closed[count - 1], options.endFor) > options.now) count--;
  let tail: Observed[] = [];
  for (const bar of closed.slice(Math.max(0, count - tailBars), count)) {
    const observed = observe(bar, false, options);
    const last = tail[tail.length - 1];
    const codes = [last?.bar.contractCode, bar.contractCode];
    const isRoll = codes.every(Boolean) && codes[0] !== codes[1];
    if (!observed || (last && (last.end !== bar.time || isRoll))) tail = [];
    if (observed) tail.push(observed);
  }
  return tail;
}

/** When the extremes of a day that still trades were last moved; not a number where that is unknown. */
function lastMoved({ time, hTime = Number.NaN, lTime = Number.NaN }: Bar): number {
  return Math.min(hTime, lTime) >= time ? Math.max(hTime, lTime) : Number.NaN;
}

/** The side on which a bar defends a level; nothing when it does not. */
function defendedSide({ o, h, l, c }: Bar, level: number, buffer: number, tick: number): number | undefined {
  const side = Math.sign(c - level);
  const touches = l <= level + tick && h >= level - tick;
  if (!side || !touches || (c - level) * side < buffer) return undefined;
  const range = h - l;
  const finish = side > 0 ? c - l : h - c;
  const wick = side > 0 ? Math.min(o, c) - l : h - Math.max(o, c);
  const comesThrough = (level - o) * side >= buffer || wick >= Math.max(2 * tick, 0.25 * range);
  return finish >= 0.6 * range && comesThrough ? side : undefined;
}

/** The reaction at the day's 61.8 % level; nothing while the price is elsewhere. */
export function dailyFibonacciReaction(
  day: Bar | undefined,
  source: Pick<JournalSource, 'closed' | 'current'> | undefined,
  options: DailyFibonacciOptions,
): DailyFibonacciReaction | undefined {
  const { now, price, tickSize: tick, dailyEnd = day?.endTime } = options;
  if (!day || !source || !Number.isFinite(now + price + tick) || !(price > 0 && tick > 0)) return undefined;
  if (!hasAllTrades(day) || !hasSoundPrices(day) || day.time > now || !isKnownBy(day, now)) return undefined;
  const trend = fibonacciDirection(day);
  const level = fibonacciPrice(day, ratio);
  if (!trend || !(level! > 0)) return undefined;

  const tail = joinedTail(source.closed, options);
  const newest = tail[tail.length - 1];
  const length = newest && newest.end - newest.bar.time;
  const isRecent = newest !== undefined && now - newest.end < length;
  const atr = isRecent ? wilderAtr(tail.map(({ bar }) => bar)) : undefined;
  const radius = Math.max(4 * tick, Math.min(24 * tick, 0.25 * (atr ?? 0)));
  if (Math.abs(price - level!) > radius + epsilon) return undefined;

  const reading = { day, level: level!, trend, tick, buffer: Math.max(tick, radius / 4) };
  const isOver = dailyEnd! > day.time && dailyEnd! <= now && !day.forming && day.closed !== false;
  const since = isOver ? dailyEnd! : lastMoved(day);
  /** A bar counts once the level stood and, while the day lasts, only on the day's side of its open. */
  const counts = ({ bar }: Observed) => {
    if (!(bar.time >= since)) return false;
    if (bar.contractCode && day.contractCode && bar.contractCode !== day.contractCode) return false;
    return isOver || ((trend > 0 ? bar.l : bar.h) - day.o) * trend > 0;
  };
  const recent = isRecent ? tail.slice(-defenseBars - 1) : [];
  const forming = observe(source.current, true, options);
  const follows = forming && (!isRecent || forming.bar.time === newest.end) && counts(forming);
  return describe(reading, {
    options,
    radius,
    recent: recent.map(({ bar, end }) => ({ bar, end, counts: counts({ bar, end }) })),
    forming: follows ? forming.bar : undefined,
    life: length === undefined ? firstLife : Math.min(length, longestLife),
  });
}

interface LevelReading {
  level: number;
  trend: number;
  tick: number;
  buffer: number;
}

interface Surroundings {
  options: DailyFibonacciOptions;
  radius: number;
  /** The newest closed bars, oldest first. */
  recent: (Observed & { counts: boolean })[];
  forming?: Bar;
  life: number;
}

function describe(
  { level, trend, tick, buffer }: LevelReading,
  { options: { now, price }, radius, recent, forming, life }: Surroundings,
): DailyFibonacciReaction {
  const defense = findDefense(recent, { level, trend, tick, buffer });
  const direction = defense?.side ?? trend;
  const relation = (at: number) => (at - level) * direction;
  const last = recent.at(-1);
  const before = recent.at(-2);
  const isBroken =
    before?.counts &&
    last?.counts &&
    relation(before.bar.c) <= -buffer &&
    relation(last.bar.c) <= -buffer &&
    relation(price) < buffer;
  const isHeld =
    defense &&
    relation(price) >= 0 &&
    !recent.some(({ bar }) => bar.time > defense.bar.time && relation(bar.c) < -buffer);
  const tested = forming ?? (last?.counts ? last.bar : undefined);
  const touches = tested !== undefined && tested.l <= level + tick && tested.h >= level - tick;
  let status: DailyFibonacciReaction['status'] = 'approaching';
  if (isBroken) status = 'broken';
  else if (isHeld) status = 'held';
  else if (touches || relation(price) <= 0) status = 'testing';

  const isSupport = direction > 0;
  const barrier = isSupport ? 'support' : 'résistance';
  const description = {
    broken: isSupport ? 'support cassé' : 'résistance franchie',
    held: isSupport ? 'support défendu' : 'rejet de la résistance',
    testing: `${barrier} en test`,
    approaching: `${barrier} proche`,
  }[status];
  const beyond = isSupport ? 'sous' : 'au-dessus de';
  const at = `${levelName} à ${priceText(level)}`;
  const reason = isBroken
    ? `Deux clôtures consécutives ${beyond} ${at}.`
    : `${at} · ${description}. ${isSupport ? 'Short' : 'Long'} à confirmer après deux clôtures ${beyond} ce niveau.`;
  const candle = status === 'held' ? defense!.bar : status === 'testing' && touches ? tested : undefined;
  const confirmed = status === 'held' || status === 'broken';
  return {
    side: isSupport ? -1 : 1,
    level,
    ratio,
    status,
    label: `${levelName} · ${description}`,
    reason,
    asOf: now,
    provisional: !confirmed,
    confirmed,
    low: level - radius,
    high: level + radius,
    expiresAt: now + life,
    time: (status === 'broken' ? last!.bar : candle)?.time ?? now,
    candle,
  };
}

/** The newest of the last three bars that defends the level, and its side. */
function findDefense(
  recent: Surroundings['recent'],
  { level, trend, tick, buffer }: LevelReading,
): { bar: Bar; side: number } | undefined {
  for (let index = recent.length - 1; index >= Math.max(0, recent.length - defenseBars); index--) {
    const { bar, counts } = recent[index];
    const side = counts ? defendedSide(bar, level, buffer, tick) : undefined;
    if (!side) continue;
    const before = recent[index - 1];
    // Against the day one close is not enough.
    if (side === trend || (before?.counts && (before.bar.c - level) * side >= buffer)) return { bar, side };
  }
  return undefined;
}
