import type { Random } from '../random';
import { Strip } from '../strip';

// A made-up edge that no real market has: without one, no proposal would ever pass its thresholds.

/** The archive must reach back to this date: proposals are calibrated on the cases before 2024. */
export const sceneHistoryFrom = Date.UTC(2022, 6, 1);

/** The scene's first quarter of an hour in the session (10:30), its length, and the quarters in which the tape comes back. */
const firstQuarter = 66;
const sceneQuarters = 12;
const returnQuarters = 10;

/** One step of the trend, minute by minute from a quarter hour: the pullback, the push, a pause. */
const step = [-0.6, -0.7, 0.2, -0.8, -0.5, 1.2, 1.1, -0.2, 0.9, 0.5, -0.3, 0.4, -0.3, 0.9, -0.4];
/** The same with shallow pullbacks and two pushes, for trades on one minute. */
const quickStep = [-0.6, -0.6, 1.2, 0.5, 0.3, 0.2, -0.4, -0.4, 0.1, -0.5, 1.2, 0.3, -0.3, -0.3, 0.9];

/** The acts, by the minute at which each ends. In a run the trend goes on, or on a failing day turns back. */
const acts = [
  { until: 110, step, size: 1, run: 0 },
  { until: 140, step, size: 0.6, run: 0.4 },
  { until: 167, step: quickStep, size: 1, run: 0 },
  { until: 180, step: quickStep, size: 1, run: 0.3 },
];
const failingDays = 0.15;
/** The unit of all moves, as a share of the price. */
const unitShare = 0.0004;

function sceneMinutes(quarters: Strip, random: Random): Strip {
  const minutes = new Strip(sceneQuarters * 15);
  const open = quarters.o[firstQuarter];
  const side = open >= quarters.o[0] ? 1 : -1;
  const unit = open * unitShare;
  const outcome = random.next() < failingDays ? -1.2 : 1;
  const usualTrades = quarters.trades[firstQuarter + 2] / 15;
  let [course, noise, price] = [0, 0, open];
  for (let at = 0; at < minutes.length; at++) {
    const act = acts.find(({ until }) => at < until)!;
    const move = act.step[at % 15] * act.size + act.run * outcome;
    course += move;
    noise = 0.5 * noise + 0.3 * random.normal();
    const close = Math.round(open + side * unit * (course + noise));
    const wick = () => Math.round(unit * (0.05 + 0.35 * random.next()));
    minutes.o[at] = price;
    minutes.c[at] = close;
    minutes.h[at] = Math.max(price, close) + wick();
    minutes.l[at] = Math.min(price, close) - wick();
    // The push comes with volume.
    const trades = 60 + Math.round(usualTrades * (move >= 0.9 ? 2.4 : 0.6) * (0.8 + 0.4 * random.next()));
    minutes.trades[at] = trades;
    minutes.nq[at] = Math.round(trades * 1.85);
    minutes.mnq[at] = trades * 5;
    price = close;
  }
  return minutes;
}

/** Writes consecutive pieces as one piece of a coarser strip. */
export function join(pieces: Strip, first: number, count: number, whole: Strip, at: number): void {
  const part = (column: Int32Array) => column.subarray(first, first + count);
  whole.o[at] = pieces.o[first];
  whole.c[at] = pieces.c[first + count - 1];
  whole.h[at] = Math.max(...part(pieces.h));
  whole.l[at] = Math.min(...part(pieces.l));
  for (const name of ['trades', 'nq', 'mnq'] as const)
    whole[name][at] = part(pieces[name]).reduce((sum, value) => sum + value, 0);
}

/** Writes the scene into a day's quarters of an hour, which come back to their own course by 16:00. Gives its minutes. */
export function playScene(quarters: Strip, random: Random): Strip {
  const minutes = sceneMinutes(quarters, random);
  const after = firstQuarter + sceneQuarters;
  const gap = minutes.c[minutes.length - 1] - quarters.c[after - 1];
  for (let at = 0; at < sceneQuarters; at++) join(minutes, at * 15, 15, quarters, firstQuarter + at);
  for (let passed = 0; passed < returnQuarters; passed++) {
    const [from, to] = [passed, passed + 1].map(done => Math.round(gap * (1 - done / returnQuarters)));
    const at = after + passed;
    quarters.o[at] += from;
    quarters.c[at] += to;
    quarters.h[at] += Math.max(from, to);
    quarters.l[at] += Math.min(from, to);
  }
  return minutes;
}

/** Puts the scene's minutes into those of its day. */
export function copyScene(scene: Strip, minutes: Strip): void {
  for (const name of ['o', 'h', 'l', 'c', 'trades', 'nq', 'mnq'] as const)
    minutes[name].set(scene[name], firstQuarter * 15);
}
