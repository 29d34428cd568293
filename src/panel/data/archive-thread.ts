/*
 * Runs the NQ archive inside a worker: each message from the page goes to one handler, and its
 * replies go back through `postMessage`. The database scope is set from the worker's name before
 * that handler is built.
 */
import { officialSchedule } from '../../calendar-macro/calendar/official-schedule';
import { defaultBiasWeights } from '../../journal/analysis/bias-weights';
import { releaseDays } from '../../journal/analysis/session-contexts';
import type { ArchiveRequest } from '../../recognition/archive/protocol';
import { createArchiveWorker } from '../../recognition/archive/worker';
import { modelAuditCommands } from '../../recognition/audit/commands';
import { recognitionCommands } from '../../recognition/search/commands';
import { scopeDatabases } from '../../shell/storage/database-scope';

// The page names its worker after the profile whose databases it may open.
if (self.name) scopeDatabases(self.name);

const answer = createArchiveWorker({
  post: reply => postMessage(reply),
  isReleaseDate: releaseDays(officialSchedule),
  commands: { ...recognitionCommands(), ...modelAuditCommands() },
  // The scoring code is imported only when scores are asked for, so a worker that never needs them
  // does not load it. Weights in `settings` override the defaults one by one.
  async loadDailyScores() {
    const { commentaryScoresForHistory } = await import('../../journal/statistics/history-scores');
    // A request without weights means the usual ones.
    return (closed, settings) => commentaryScoresForHistory(closed, { ...defaultBiasWeights, ...settings });
  },
});
addEventListener('message', ({ data }: MessageEvent<ArchiveRequest>) => void answer(data));
