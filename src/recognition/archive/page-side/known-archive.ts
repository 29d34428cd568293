import { whole } from '../../../shell/formats';
import type { ArchiveCoverage, ArchiveState } from '../client';
import type { ReadyReply } from '../protocol';
import type { ArchiveDailyBar, SessionOddsCounts } from '../types';

/** What the page knows of the worker's archive. */
export interface KnownArchive {
  stage: 'pending' | 'ready' | 'failed';
  /** What the archive is doing, and what is said while it does nothing. */
  status: string;
  readyStatus?: string;
  state: Omit<ArchiveState, 'ready' | 'pending' | 'error'>;
  coverage?: ArchiveCoverage;
  /** Start of the first minute and of the last one. */
  first: number;
  last: number;
  dailyBars: readonly ArchiveDailyBar[];
  odds?: SessionOddsCounts;
}

/** Before the worker has said anything. */
export const unknownArchive: KnownArchive = {
  stage: 'pending',
  status: 'Historique NQ 1 min · chargement automatique en attente.',
  state: { source: 'integrated', name: 'Archive intégrée', revision: 0 },
  first: 0,
  last: 0,
  dailyBars: [],
};

/** Another archive is active: only the count of revisions is carried over. */
export function activated(before: KnownArchive, reply: ReadyReply): KnownArchive {
  const { start, end, count, ignored, source, name, warning, dailyBars } = reply;
  const revision = before.state.revision + 1;
  const isImported = source === 'imported';
  const owner = isImported ? name : 'archive intégrée';
  const status = `NQ 1 min · ${whole(count)} bougies · ${start.slice(0, 10)} au ${end.slice(0, 10)} · ${owner}.`;
  const sessionOdds = isImported ? 'pending' : undefined;
  return {
    stage: 'ready',
    status,
    readyStatus: status,
    state: { source, name, start, end, count, ignored, revision, warning, sessionOdds },
    coverage: { start, end, bars: count, source, name, revision },
    first: Date.parse(start),
    last: Date.parse(end),
    dailyBars,
  };
}

/** The recount of the session odds has ended, with its counts or in vain. */
export function withSessionOdds(known: KnownArchive, counts?: SessionOddsCounts): KnownArchive {
  const sessionOdds = counts ? 'ready' : 'error';
  return { ...known, odds: counts, state: { ...known.state, sessionOdds } };
}

/** A computation has ended: its progress leaves the status. */
export const idle = (known: KnownArchive): KnownArchive => ({
  ...known,
  status: known.readyStatus ?? known.status,
});

/** The archive as features read it. */
export const archiveState = ({ state, stage, status }: KnownArchive): ArchiveState => ({
  ...state,
  ready: stage === 'ready',
  pending: stage === 'pending',
  error: stage === 'failed' ? status : undefined,
});
