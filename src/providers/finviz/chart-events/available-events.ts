import { sessionClock } from '../../../market-time/time/clock';
import { type FinvizEvent, isFinvizEvent } from '../events/event';

/** An event at a time of its own, on its own date. */
export type TimedFinvizEvent = FinvizEvent & { time: number };

/** Whether a rating is the mean of all opinions as it was read, not an analyst's step. */
export function isFinvizConsensus({ kind, ratingKind, observedAt, rating }: FinvizEvent): boolean {
  if (kind !== 'rating') return false;
  return ratingKind ? ratingKind === 'consensus' : Number.isFinite(observedAt) && Number.isFinite(rating);
}

/** Whether the time of an event is known and lies on its date. */
export function isTimedFinvizEvent(event: FinvizEvent): event is TimedFinvizEvent {
  const { time = Number.NaN, date } = event;
  return Math.abs(time) <= 8.64e15 && !isFinvizConsensus(event) && sessionClock(time).date === date;
}

/** The order of events: by date and time, those without a time last in their day, then by company. */
export function compareFinvizEvents(a: FinvizEvent, b: FinvizEvent): number {
  if (a.date !== b.date) return a.date < b.date ? -1 : 1;
  return (a.time ?? Number.MAX_VALUE) - (b.time ?? Number.MAX_VALUE) || a.symbol.localeCompare(b.symbol);
}

const sorted = new WeakMap<readonly FinvizEvent[], FinvizEvent[]>();

/** The sound events of a list in their order, each once; worked out once a list. */
function soundEvents(events: readonly FinvizEvent[]): FinvizEvent[] {
  let list = sorted.get(events);
  if (!list) {
    const unique = new Map<string, FinvizEvent>();
    for (const event of events) {
      if (!isFinvizEvent(event)) continue;
      const { id, details, kind, symbol, date, time } = event;
      unique.set(JSON.stringify([id ?? details, kind, symbol, date, time]), event);
    }
    list = [...unique.values()].sort(compareFinvizEvents);
    sorted.set(events, list);
  }
  return list;
}

/** The events that are known at a moment; in a replay none that was still to come. */
export function availableFinvizEvents(
  events: readonly FinvizEvent[],
  now: number,
  { replay = false } = {},
): FinvizEvent[] {
  const known = soundEvents(events).filter(
    ({ observedAt, knownAt }) => !(observedAt! > now || knownAt! > now),
  );
  if (!replay) return known;
  const today = sessionClock(now).date;
  return known.filter(event => {
    if (event.date > today || isFinvizConsensus(event)) return false;
    if (isTimedFinvizEvent(event)) return event.time <= now;
    // A dividend is detached before the day opens; anything else may have come at its end.
    return event.kind === 'dividend' || event.date < today || event.knownAt !== undefined;
  });
}
