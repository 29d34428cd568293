import type { StoredIdea } from './types';

type IdeaTerms = Pick<StoredIdea, 'side' | 'entry' | 'stop' | 'target' | 'durationMs' | 'bars'>;

const legacyBars: readonly unknown[] = [3, 5, 10, 20];
const identity = ['contract', 'entry', 'side', 'stop', 'target', 'durationMs', 'bars'] as const;

/** "Long" or "Short". */
export const sideWord = (side: number): string => (side === 1 ? 'Long' : 'Short');

/** Whether a value can be a price. */
export const isPrice = (value: number | undefined): value is number => Number.isFinite(value) && value! > 0;

/** Whether a duration is a whole number of seconds. */
export function validDuration(ms: number | undefined): boolean {
  return Number.isSafeInteger(ms) && ms! >= 1000 && ms! % 1000 === 0;
}

/** Whether an idea has a side, a duration, and its target and stop each on their side of the entry. */
export function validIdea({ side, entry, stop, target, durationMs, bars }: IdeaTerms): boolean {
  const hasDuration = durationMs === undefined ? legacyBars.includes(bars) : validDuration(durationMs);
  if ((side !== 1 && side !== -1) || !hasDuration || ![entry, stop, target].every(isPrice)) return false;
  return (target - entry) * side > 0 && (entry - stop) * side > 0;
}

/** The ideas in whatever was stored. */
export function storedIdeas(value: unknown): StoredIdea[] {
  return Array.isArray(value) ? value.filter(idea => idea?.id && idea.contract && validIdea(idea)) : [];
}

/** Whether two ideas are the same trade, however they were typed. */
export function sameIdea(one: Omit<StoredIdea, 'id'>, two: Omit<StoredIdea, 'id'>): boolean {
  return identity.every(field => one[field] === two[field]);
}
