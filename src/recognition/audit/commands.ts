/*
 * Runs reference backtests over the archive for the page, and cancels them. Both commands share
 * one active id: a run goes on only while that id is its own, and a newer request or a
 * cancellation changes it. Finished results are cached on the snapshot by their query, so a new
 * snapshot doesn't answer with results of the old one.
 */
import { keepNewest } from '../archive/bounded-map';
import type { ArchiveCommand, ArchiveTask } from '../archive/commands';
import type { CancelRequest, ModelAuditRequest } from '../archive/protocol';
import type { ArchiveSnapshot } from '../archive/snapshot';
import { cachedFrame } from '../search/frame-cache';
import type { AuditProgress } from './types';

const keptResults = 2;

const failure = ({ id }: { id: number }, text: string) => ({ type: 'model-audit-error', id, text }) as const;

async function compute(
  { id, query }: ModelAuditRequest,
  snapshot: ArchiveSnapshot,
  task: ArchiveTask,
  cancelled: () => boolean,
) {
  const { backtestArchiveRegressionReference, checkAuditQuery } = await import('./reference/archive-run');
  // Before the frame is built: that takes seconds.
  const { frameMinutes, phase } = checkAuditQuery(query);
  const progress = (told: AuditProgress) => task.post({ type: 'model-audit-progress', id, progress: told });
  const frame = await cachedFrame(snapshot, frameMinutes, phase, async fraction => {
    const text = `Préparation des clôtures ${frameMinutes} min depuis les minutes de l’archive…`;
    progress({ phase: 'archive-frame', fraction, text });
    // The pause lets other requests in, and a cancellation among them shows only afterwards, hence
    // the check below it.
    await task.pause();
    if (cancelled()) throw new Error('Analyse de l’archive annulée.');
  });
  return backtestArchiveRegressionReference(snapshot.data, frame, query, {
    progress,
    pause: task.pause,
    cancelled,
  });
}

/** The worker's reference runs. One runs at a time: the newest wins, and the one that it replaces is told at once. */
export function modelAuditCommands(): {
  'model-audit': ArchiveCommand<ModelAuditRequest>;
  'model-audit-cancel': ArchiveCommand<CancelRequest>;
} {
  let activeId: number | undefined;
  // Clears only its own id. A replaced run also comes through here when it finishes, and must not
  // end the newer one.
  function end(id: number): void {
    if (id === activeId) activeId = undefined;
  }
  return {
    'model-audit': {
      async run(request, task) {
        const { id, query } = request;
        if (activeId !== undefined && activeId !== id)
          task.post(failure({ id: activeId }, 'Analyse remplacée par une nouvelle demande.'));
        activeId = id;
        const cancelled = () => activeId !== id;
        try {
          const snapshot = await task.snapshot();
          if (cancelled()) return undefined;
          // The text of the query is the key, so the same fields in another order count as another
          // query.
          const key = JSON.stringify(query);
          const result =
            snapshot.modelAuditCache.get(key) ?? (await compute(request, snapshot, task, cancelled));
          // The id may have changed during the computation; the result is then neither cached nor
          // sent.
          if (cancelled()) return undefined;
          keepNewest(snapshot.modelAuditCache, key, result, keptResults);
          return { type: 'model-audit-result', id, result };
        } finally {
          end(id);
        }
      },
      failure,
    },
    'model-audit-cancel': { run: async ({ id }) => void end(id), failure },
  };
}
