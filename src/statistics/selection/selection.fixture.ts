import { statisticsDurations } from './choices';
import type { Selection } from './selection';

/** A selection of everything together, with what differs from that. */
export function choose(duration: string, rest: Partial<Selection> = {}): Selection {
  const width = statisticsDurations.find(({ key }) => key === duration)?.minutes;
  return { start: '', end: '', duration, width, group: 'all', filters: {}, ...rest };
}
