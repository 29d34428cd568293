import type { AlertCondition, Verdict } from './types';

/** Joins two answers. One certain answer can settle it: a no for "and", a yes for "or". */
export function joinVerdicts(before: Verdict, now: Verdict, by: AlertCondition['join']): Verdict {
  const settles = by === 'or';
  if (before === settles || now === settles) return settles;
  return before === undefined || now === undefined ? undefined : !settles;
}
