import { afterEach, expect, test, vi } from 'vitest';
import type { Core } from '../account/state';
import { noteAwake, requireAwake } from './awake';
import type { Turn } from './turn';

afterEach(() => void vi.useRealTimers());

const hour = 3_600_000;

/** Lets the page stand still, by so many ms of each clock. */
function stand(steady: number, wall = steady): void {
  const before = Date.now();
  vi.advanceTimersByTime(steady);
  vi.setSystemTime(before + wall);
}

test.each<[string, [steady: number, wall?: number][], string[]]>([
  ['a page that is slow', Array(7).fill([4000]), ['guard']],
  ['a sleep', [[hour]], []],
  ['a sleep that stops the one clock', [[100, hour]], []],
  ['a sleep after the other was set back', [[1000, -2 * hour], [100, hour], [1000]], []],
  ['a clock that is set back', [[1000, -hour], [1000]], ['guard', 'trader']],
])('which closes may leave after %s', (_, gaps, leaving) => {
  vi.useFakeTimers();
  const core = { lane: {} } as Core;
  noteAwake(core);
  // What it has slept before concerns nobody.
  stand(hour);
  noteAwake(core);
  const asked = { leaveBy: performance.now() + 4200, askedAt: Date.now() };
  const exit = { askedAt: performance.now(), startsAnew: false };
  for (const gap of gaps) {
    noteAwake(core);
    stand(...gap);
  }
  // The close may be the first to run again.
  const leaves = (automatic: boolean) => () =>
    requireAwake({ core, ...asked, exit: { ...exit, automatic } } as Turn);
  const may = (close: () => void) => {
    try {
      close();
      return true;
    } catch {
      return false;
    }
  };
  expect(['guard', 'trader'].filter(who => may(leaves(who === 'guard')))).toEqual(leaving);
});
