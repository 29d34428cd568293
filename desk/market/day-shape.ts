import { calendarDay } from '../../src/market-time/time/clock';

/** Minutes from the 18:00 open to the 17:00 close. */
export const sessionMinutes = 23 * 60;

/** Minute of the session (0 is 18:00 New York) of a New York wall time. */
const at = (hours: number, minutes = 0) => ((hours + 6) % 24) * 60 + minutes;

/** How lively the market is over the day, in price variance a minute: straight lines between these points. */
const liveliness: [minute: number, variance: number][] = [
  [at(18), 0.9],
  [at(18, 20), 0.3],
  [at(20), 0.35],
  [at(23), 0.14],
  [at(2), 0.16],
  [at(3), 0.6],
  [at(5), 0.3],
  [at(8), 0.45],
  [at(9, 29), 0.8],
  [at(9, 30), 9],
  [at(9, 45), 5.5],
  [at(10, 30), 3.4],
  [at(12, 30), 1.3],
  [at(14), 1.6],
  [at(15, 30), 2.4],
  [at(15, 59), 4.2],
  [at(16), 0.7],
  [at(16, 59), 0.25],
];

const weekday = (date: number) => new Date(date).getUTCDay();
const dayOfMonth = (date: number) => new Date(date).getUTCDate();

/** A publication that moves the market: its minute of the session, the variance it brings, its days. */
interface Release {
  minute: number;
  variance: number;
  on(date: number): boolean;
}

const releases: Release[] = [
  // The employment report and the price index, then the weekly claims.
  { minute: at(8, 30), variance: 45, on: date => weekday(date) === 5 && dayOfMonth(date) <= 7 },
  {
    minute: at(8, 30),
    variance: 45,
    on: date => weekday(date) === 3 && Math.abs(dayOfMonth(date) - 13) <= 3,
  },
  { minute: at(8, 30), variance: 6, on: date => weekday(date) === 4 },
  { minute: at(10), variance: 10, on: date => weekday(date) === 2 || dayOfMonth(date) <= 3 },
  // The rate decision.
  {
    minute: at(14),
    variance: 60,
    on: date => weekday(date) === 3 && Math.floor(date / calendarDay / 7) % 6 === 0,
  },
];

const ordinary = new Float64Array(sessionMinutes);
for (let index = 1; index < liveliness.length; index++) {
  const [from, low] = liveliness[index - 1];
  const [to, high] = liveliness[index];
  for (let minute = from; minute <= to; minute++)
    ordinary[minute] = low + ((high - low) * (minute - from)) / (to - from);
}

const shapes = new Map<number, Float64Array>();

/** The price variance of each minute of a trading day, relative to an ordinary midday minute. */
export function dayShape(date: number): Float64Array {
  const key = releases.reduce((bits, release, index) => bits | (release.on(date) ? 1 << index : 0), 0);
  let shape = shapes.get(key);
  if (!shape) {
    shape = ordinary.slice();
    for (const [index, { minute, variance }] of releases.entries())
      if (key & (1 << index))
        for (let after = 0; after < 20; after++) shape[minute + after] += variance / (1 + after) ** 1.3;
    shapes.set(key, shape);
  }
  return shape;
}
