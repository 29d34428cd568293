import { archiveFrames, sessionContexts } from '../../journal/analysis/session-contexts';
import {
  type ReversalContext,
  reversalContext,
  reversalOutcome,
} from '../../journal/readings/reversal-context';
import { calendarDay, dateText } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { nyOffset } from './new-york';
import type { ImportedNqArchive, SessionOddsCounts } from './types';

const outcomes = 3;
const closedLimit = 22;

/** The times of day as numbers, so that millions of bars are counted without making a text for each. */
function numberedCohorts() {
  const keys = ['all'];
  const table = (isReleaseDay: boolean) =>
    Array.from({ length: 1440 }, (_, minute) => {
      const { session, hour, window, release } = sessionContexts(minute, isReleaseDay);
      return ['all', session?.key, hour.key, window?.key, release?.key]
        .filter(key => key !== undefined)
        .map(key => (keys.includes(key) ? keys.indexOf(key) : keys.push(key) - 1));
    });
  return { keys, ordinary: table(false), release: table(true) };
}

/** Builds the bars of one unit and counts how each ended after the one before it. */
function createUnit(minutes: number, cohortCount: number) {
  const interval = minutes * 60_000;
  /** By kind and direction of the reading: three outcomes for each cohort. */
  const counts = new Map<string, Uint32Array>();
  let closed: Bar[] = [];
  let context: ReversalContext | undefined;
  let bar: Bar | undefined;
  let held = 0;
  let cohorts: readonly number[] = [];

  function count(outcome: number, { kind, direction }: ReversalContext): void {
    const key = `${kind}/${direction}`;
    let group = counts.get(key);
    if (!group) counts.set(key, (group = new Uint32Array(cohortCount * outcomes)));
    for (const cohort of cohorts) group[cohort * outcomes + outcome]++;
  }

  return {
    minutes,
    counts,
    /** After a missing minute nothing goes on. */
    reset() {
      closed = [];
      context = undefined;
      bar = undefined;
    },
    feed(time: number, minute: number, now: readonly number[], [o, h, l, c, v]: readonly number[]) {
      if (!bar) {
        if (minute % minutes) return;
        bar = { time, o, h, l, c, v };
        held = 1;
        cohorts = now;
      } else {
        if (h > bar.h) bar.h = h;
        if (l < bar.l) bar.l = l;
        bar.c = c;
        bar.v! += v;
        held++;
      }
      if (held < minutes) return;
      if (context) count(reversalOutcome(context, bar), context);
      if (closed.length === closedLimit) closed = closed.slice(closedLimit / 2);
      closed.push(bar);
      context = reversalContext(closed, closed.length - 1, { interval });
      bar = undefined;
    },
  };
}

/** Whether the futures market is shut at a minute of a New York weekday (0 is Sunday). */
function isShut(weekday: number, minute: number): boolean {
  if (minute >= 17 * 60 && minute < 18 * 60) return true;
  const isEvening = minute >= 18 * 60;
  return weekday === 6 || (weekday === 0 && !isEvening) || (weekday === 5 && isEvening);
}

/**
 * Counts over the whole archive whether the next bar went on, paused or turned, by unit, by what the bar before it
 * looked like and by time of day. It takes a while: `pause` lets others work in between and may end it.
 */
export async function computeImportedSessionOdds(
  data: ImportedNqArchive,
  isReleaseDate: (date: string) => boolean,
  pause: () => Promise<void>,
): Promise<SessionOddsCounts> {
  const { time, o, h, l, c, v, metadata } = data;
  const { keys, ordinary, release } = numberedCohorts();
  const units = archiveFrames.map(minutes => createUnit(minutes, keys.length));
  const chunk = Math.max(5000, Math.ceil(time.length / 100));
  const prices = [0, 0, 0, 0, 0];
  let previous = 0;
  let previousOffset = 0;
  let day = Number.NaN;
  let cohorts = ordinary;

  for (let row = 0; row < time.length; row++) {
    if (row % chunk === 0) await pause();
    const offset = nyOffset(time[row], metadata.utcOffsets);
    const localMinute = Math.floor((time[row] + offset) / 60);
    const localDay = Math.floor(localMinute / 1440);
    const minute = localMinute - localDay * 1440;
    if (localDay !== day) {
      day = localDay;
      cohorts = isReleaseDate(dateText(day * calendarDay)) ? release : ordinary;
    }
    if (isShut((day + 4) % 7, minute)) continue;
    if (time[row] !== previous + 60 || offset !== previousOffset) for (const unit of units) unit.reset();
    previous = time[row];
    previousOffset = offset;
    // Only proportions count, so the prices stay the whole numbers that they are.
    prices[0] = o[row];
    prices[1] = h[row];
    prices[2] = l[row];
    prices[3] = c[row];
    prices[4] = v[row];
    for (const unit of units) unit.feed(time[row] * 1000, minute, cohorts[minute], prices);
  }

  const result: SessionOddsCounts = {};
  for (const { minutes, counts } of units)
    for (const [reading, group] of counts)
      for (const [cohort, key] of keys.entries()) {
        const [first, second, third] = group.subarray(cohort * outcomes);
        if (first + second + third) result[`${minutes}/${reading}/${key}`] = [first, second, third];
      }
  return result;
}
