import {
  calendarDay,
  fixedPeriodStart,
  globexSession,
  inNewYork,
  isWeekend,
} from '../../market-time/time/clock';
import type { Frame } from '../../market-time/types';
import type { JournalSource } from '../types';

/** Sessions in the two continuous weeks. */
const sessionsOfTwoWeeks = 10;
const globexOpen = 18 * 60;

/** The long units whose calendar period may have begun before the data. */
const periods: Partial<Record<string, Pick<Frame, 'period'>>> = {
  'two-weeks': { period: 'fortnight' },
  month: { period: 'month' },
};

/** When the first session of the period that holds a time opened. */
function periodStart(period: Pick<Frame, 'period'>, now: number): number {
  let first = fixedPeriodStart(period, globexSession(now).date);
  while (isWeekend(first)) first += calendarDay;
  return inNewYork(first - calendarDay, globexOpen);
}

/**
 * The series of a long unit as it is known at a time. A period that the data don't cover from its first session on is
 * marked as incomplete: half a month isn't read as a month. Any other unit keeps its series.
 */
export function journalLongSource(
  key: string,
  source: JournalSource,
  daily: Pick<JournalSource, 'closed' | 'current' | 'indicatorHistory'> | undefined,
  now: number,
): JournalSource {
  const period = periods[key];
  if (!period && key !== 'last-2-weeks') return source;
  // The same list as long as nothing is cut off: analyses are remembered by it.
  const isPast = ({ endTime }: { endTime?: number }) => endTime! <= now;
  const closed = source.closed.every(isPast) ? source.closed : source.closed.filter(isPast);
  const { current } = source;
  const start = period ? periodStart(period, now) : -Infinity;
  if (
    !current ||
    !(current.time <= now) ||
    current.lastTime! > now ||
    (current.lastTime ?? current.time) < start
  )
    return { ...source, closed, current: undefined, partial: true, incomplete: true };

  let isCovered = true;
  if (period) {
    const history = daily?.indicatorHistory?.length ? daily.indicatorHistory : daily?.closed;
    const oldest = history?.find(({ time }) => time <= now) ?? daily?.current;
    isCovered = oldest !== undefined && oldest.time <= start;
  } else isCovered = current.count! >= sessionsOfTwoWeeks;
  const partial = Boolean(source.partial) || !isCovered;
  return { ...source, closed, partial, incomplete: Boolean(source.incomplete) || partial };
}
