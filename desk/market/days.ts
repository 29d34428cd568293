import { calendarDay, globexSession, inNewYork } from '../../src/market-time/time/clock';
import type { Random } from '../random';
import { extreme, Strip } from '../strip';
import { tradedMinutes } from './trading-days';

const firstMonday = Date.UTC(2003, 11, 1);
const settled = Date.UTC(2025, 5, 2);
const week = 7 * calendarDay;

/** The index grew at this pace until it settled around the level it has now. */
const level = 22_400;
const yearlyGrowth = 0.125;
const tick = 0.25;

/** Standard deviation of an ordinary day, and the pull back to the long road: they keep 20,000 to 25,000 points. */
const ordinaryDay = 0.0098;
const pull = 0.055;

const room = 12_000;

/** The trading days, numbered from the tape's first one; each is made once, after the ones before it. */
export class Days {
  readonly strip = new Strip(room);
  private readonly starts = new Float64Array(room);
  private made = 0;
  private distance = 0;
  /** Where the last day of trading ended, when a closed day follows it. */
  private restedAt: number | undefined;
  private mood = 0;

  constructor(private readonly random: (...keys: number[]) => Random) {}

  /** The number of the trading day that holds a time, or that closed before it. */
  at(time: number): number {
    const { date } = globexSession(time);
    const weeks = Math.floor((date - firstMonday) / week);
    const day = weeks * 5 + (date - firstMonday - weeks * week) / calendarDay;
    while (this.made <= day && this.made < room) this.make();
    return Math.min(day, room - 1);
  }

  /** The date value of a trading day. */
  date(day: number): number {
    return firstMonday + Math.floor(day / 5) * week + (day % 5) * calendarDay;
  }

  /** When a trading day opens: 18:00 New York on the evening before it. */
  start(day: number): number {
    return (this.starts[day] ||= inNewYork(this.date(day) - calendarDay, 18 * 60));
  }

  private make(): void {
    const day = this.made++;
    const random = this.random(1, day);
    const { strip } = this;
    const years = Math.min(0, this.date(day) - settled) / (365.25 * calendarDay);
    const road = Math.log(level) + yearlyGrowth * years;

    // Calm and nervous weeks follow each other; a day in five runs one way, many go nowhere.
    this.mood = 0.96 * this.mood + 0.1 * random.normal();
    const deviation = ordinaryDay * Math.exp(this.mood);
    const kind = random.next();
    const direction = kind < 0.2 ? 1.7 : kind < 0.55 ? 0.45 : 0.95;
    const gap = random.normal() * deviation * (day % 5 ? 0.05 : 0.2);
    // What a closed day would have moved, the next one moves.
    const last = this.restedAt ?? this.distance;
    this.restedAt = tradedMinutes(this.date(day)) ? undefined : last;
    const from = last + gap;
    const moved = this.distance + gap + random.normal() * deviation * direction;
    this.distance = moved - pull * this.distance;

    const ticks = (distance: number) => Math.round(Math.exp(road + distance) / tick);
    const o = ticks(from);
    const c = ticks(this.distance);
    const variance = (deviation * o) ** 2;
    strip.o[day] = o;
    strip.c[day] = c;
    strip.h[day] = Math.max(o, c, Math.round(extreme(o, c, variance, 1, random)));
    strip.l[day] = Math.min(o, c, Math.round(extreme(o, c, variance, -1, random)));
    const trades = Math.round(260_000 * (deviation / ordinaryDay) ** 0.8 * (0.85 + 0.3 * random.next()));
    strip.trades[day] = trades;
    strip.nq[day] = Math.round(trades * (1.7 + 0.3 * random.next()));
    strip.mnq[day] = Math.round(trades * (4.6 + 0.8 * random.next()));
  }
}
