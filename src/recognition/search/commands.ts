/*
 * Runs searches in the worker and posts their progress, with one shared id that says which search
 * is current. A new search or a cancel request changes that id, and the running search notices at
 * its next check. It first gets the snapshot, then the frame, then compares the history.
 */
import type { ArchiveCommand } from '../archive/commands';
import type { CancelRequest, RecognitionRequest } from '../archive/protocol';
import { cachedFrame } from './frame-cache';
import { recognizeHistory } from './search';

/** The worker's searches. One runs at a time: the newest wins, and another archive ends it at its next pause. */
export function recognitionCommands(): {
  recognition: ArchiveCommand<RecognitionRequest>;
  'recognition-cancel': ArchiveCommand<CancelRequest>;
} {
  let activeId: number | undefined;
  const failure = ({ id }: { id: number }, text: string) =>
    ({ type: 'recognition-error', id, text }) as const;
  return {
    recognition: {
      async run({ id, query }, task) {
        activeId = id;
        const cancelled = () => activeId !== id;
        const snapshot = await task.snapshot();
        const frame = await cachedFrame(snapshot, query.minutes, query.phase ?? 0, async () => {
          await task.pause();
          if (cancelled()) throw new Error('Recherche annulée.');
        });
        // A cached frame returns without a pause, so the check inside the callback may not have
        // run since the snapshot was awaited.
        if (cancelled()) return undefined;
        const result = await recognizeHistory(snapshot.data, frame, query, {
          progress: progress => task.post({ type: 'recognition-progress', id, progress }),
          pause: task.pause,
          cancelled,
        });
        return cancelled() ? undefined : { type: 'recognition-result', id, result };
      },
      failure,
    },
    'recognition-cancel': {
      async run({ id }) {
        // A late cancel for an older search must not stop the current one.
        if (id === activeId) activeId = undefined;
        return undefined;
      },
      failure,
    },
  };
}
