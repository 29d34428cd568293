import { sessionClock } from '../../../market-time/time/clock';
import { type SessionContexts, sessionContexts } from '../../analysis/session-contexts';
import { frameDuration } from '../../unit-window';
import {
  type ComparableWindows,
  comparableWindows,
  minimumPotCases,
  presentState,
} from '../comparable-windows';
import type { BiasStudy, TouchDeadline } from '../types';

const dayLength = 86_400_000;

/** The cases of the present time of day: their bars, or only their number when they are too few. */
export type SessionCohort = { label: string } & (
  | { indices: ReadonlySet<number>; count?: undefined }
  | { count: number; indices?: undefined }
);

type Groups = ReadonlyMap<string, ReadonlySet<number>>;
const known = new WeakMap<ComparableWindows, Groups>();

/** The bars of the comparable cases by the session and by the quarter of an hour in which they closed. */
function groupCases(found: ComparableWindows): Groups {
  const before = known.get(found);
  if (before) return before;
  const groups = new Map<string, Set<number>>();
  for (const { index } of found.windows) {
    const { session, window } = contextsAt(found.ends[index]);
    for (const context of [session, window]) {
      if (!context) continue;
      const group = groups.get(context.key);
      if (group) group.add(index);
      else groups.set(context.key, new Set([index]));
    }
  }
  known.set(found, groups);
  return groups;
}

const contextsAt = (time: number): SessionContexts => sessionContexts(sessionClock(time).minute, false);

/** The comparable cases of this quarter of an hour, else of this session; nothing on units of a day and more. */
export function potSessionCases(
  study: BiasStudy,
  deadline: TouchDeadline,
  now: number,
): SessionCohort | undefined {
  const length = frameDuration(study.key);
  if (study.pending || !Number.isFinite(now) || !presentState(study).volatility) return undefined;
  if (length === undefined || length >= dayLength) return undefined;
  const { session, window } = contextsAt(now);
  const preferred = window ?? session;
  if (!preferred) return undefined;
  const groups = groupCases(comparableWindows(study, deadline));
  for (const context of [window, session]) {
    const indices = context && groups.get(context.key);
    if (indices && indices.size >= minimumPotCases) return { label: context.label, indices };
  }
  return { label: preferred.label, count: groups.get(preferred.key)?.size ?? 0 };
}
