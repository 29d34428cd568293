import { minute } from '../../market-time/time/clock';
import type { Span } from '../../market-time/types';
import type { BacktestConfig, EventPolicy, TestEvent } from './types';

type Policies = BacktestConfig['eventPolicies'];

function windowOf({ time, dateOnly, end = time }: TestEvent, { before, after }: EventPolicy): Span {
  return dateOnly ? { start: time, end } : { start: time - before * minute, end: time + after * minute + 1 };
}

/** The most contracts that the events around a time allow; 0 forbids the entry. */
export function activeEventCap(events: readonly TestEvent[], clock: number, settings: Policies): number {
  let cap = Infinity;
  for (const event of events) {
    const policy = settings[event.kind];
    if (!policy) continue;
    const { start, end } = windowOf(event, policy);
    if (clock >= start && clock < end) cap = Math.min(cap, policy.allow ? policy.cap || Infinity : 0);
  }
  return cap;
}

/** The same for rising times. It looks at the events at hand only: years have thousands, and as many signals. */
export function createEventCaps(events: readonly TestEvent[], settings: Policies): (clock: number) => number {
  const coming = events
    .flatMap(event => {
      const policy = settings[event.kind];
      return policy ? { event, ...windowOf(event, policy) } : [];
    })
    .sort((a, b) => b.start - a.start);
  let begun: typeof coming = [];
  return clock => {
    while (coming.length && coming[coming.length - 1].start <= clock) begun.push(coming.pop()!);
    begun = begun.filter(({ end }) => clock < end);
    const atHand = begun.map(({ event }) => event);
    return activeEventCap(atHand, clock, settings);
  };
}
