/*
 * Carries events from an earlier snapshot into a new one, category by category. Events told again
 * come from the new reading; for those missing, coverage decides whether their absence means
 * anything. The coverage returned is that of the new reading alone, while the time of each
 * category's last coverage travels along for the next merge.
 */
import { sessionClock } from '../../../market-time/time/clock';
import { type FinvizEvent, joinEvents } from './event';
import type { EventCategory, FinvizEventSnapshot } from './load';
import { dayAfter } from './moments';

const historyDays = 731;
const fallbackAge = 7 * 86_400_000;

const categories: EventCategory[] = ['earnings', 'dividend', 'rating', 'ratingChanges'];

const categoryOf = ({ kind, ratingKind }: FinvizEvent): EventCategory =>
  kind === 'rating' && ratingKind === 'action' ? 'ratingChanges' : kind;

function covers({ coverage }: FinvizEventSnapshot, category: EventCategory): boolean {
  // A stored false stays false; only a missing value falls back to `rating`.
  if (category === 'rating') return Boolean(coverage.ratingConsensus ?? coverage.rating);
  return Boolean(coverage[category]);
}

/** Its figures are published: it took place. */
const isConfirmed = ({ epsActual, revenueActual, amount, specialAmount }: FinvizEvent) =>
  [epsActual, revenueActual, amount, specialAmount].some(Number.isFinite);

/**
 * Joins a new reading with the events known before: what has passed stays for two years, and a kind that the reading
 * couldn't see keeps its events for a week.
 */
export function mergeCorporateEvents(
  previous: FinvizEventSnapshot | undefined,
  received: FinvizEventSnapshot,
): FinvizEventSnapshot {
  const { fetchedAt, calendarRange } = received;
  const today = sessionClock(fetchedAt).date;
  const earliest = dayAfter(today, -historyDays);

  /** Whether an event that the reading doesn't tell any more stays. */
  function isRetained(event: FinvizEvent, category: EventCategory): boolean {
    const { date } = event;
    // Dates compare as text because they are written year first. A missing future event is taken
    // as withdrawn, and a consensus never outlives a reading that covers it.
    if (date < earliest || date > today || category === 'rating') return false;
    if (category === 'ratingChanges' || isConfirmed(event)) return true;
    // With a range from the 8th, an unconfirmed event of the 5th stays, but one of the 9th goes:
    // the calendars would have told it.
    return date < today && (!calendarRange || date < calendarRange.start);
  }

  const events: FinvizEvent[] = [];
  const categoryFetchedAt: FinvizEventSnapshot['categoryFetchedAt'] = {};
  for (const category of categories) {
    const isOfCategory = (event: FinvizEvent) => categoryOf(event) === category;
    const older = new Map(previous?.events.filter(isOfCategory).map(event => [event.id, event]));
    const isDated = category === 'earnings' || category === 'dividend';
    const fresh = received.events.filter(isOfCategory).map(event => {
      const known = isDated ? older.get(event.id) : undefined;
      return known ? joinEvents(known, event) : event;
    });
    for (const { id } of fresh) older.delete(id);
    const missing = [...older.values()];

    const isCovered = covers(received, category);
    const lastCovered =
      previous?.categoryFetchedAt?.[category] ??
      (previous && covers(previous, category) ? previous.fetchedAt : undefined);
    const coveredAt = isCovered ? fetchedAt : lastCovered;
    const isRecent = coveredAt !== undefined && fetchedAt - coveredAt <= fallbackAge;
    // The old time is passed on, not renewed; otherwise repeated merges would stretch the week
    // without end.
    if (isRecent) categoryFetchedAt[category] = coveredAt;
    // Without coverage, everything missing stays while recent, even future events and consensus.
    const kept = isRecent && !isCovered ? missing : missing.filter(event => isRetained(event, category));
    events.push(...kept, ...fresh);
  }
  return { ...received, events, categoryFetchedAt };
}
