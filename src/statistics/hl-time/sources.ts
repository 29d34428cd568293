/*
 * Turns the chosen source into sessions with a label and a symbol. The chart's sessions are
 * gathered anew on each call; the other sources ask the history for a record and have its file
 * analysed, and the archive's sessions stand in where no NQ file is kept. Only the chart branch
 * uses `from`, so sessions of the others can begin earlier.
 */
import { runAnalysis } from '../analysis/analysis';
import type { StatisticsRecord } from '../history/record';
import { chartName } from '../minutes/chart-minutes';
import type { MarketDashboardContext, Run } from '../selection/run';
import { archiveSessions } from './archive-sessions';
import { chartSessions } from './chart-sessions';
import { mergeSessions, type SessionExtremes } from './sessions';

/** The sessions of a source, the name of that source, and the instrument where it is known. */
export interface SourceSessions {
  sessions: readonly SessionExtremes[];
  label: string;
  symbol: string;
}

/** Gives the reader of the choice "Données". The file of a kept history is read once. */
export function createSessionSource({ history, getState }: MarketDashboardContext) {
  // Keyed by the record object itself: a new object for the same history is read afresh, and an
  // entry can go once its record is no longer referenced.
  const known = new WeakMap<StatisticsRecord, SessionExtremes[]>();

  async function recordSessions(record: StatisticsRecord, { signal, say, wait }: Run) {
    if (!known.has(record)) {
      const request = { type: 'hl-time', file: record.file, zone: record.zone } as const;
      const report = (percent: number) => say(`Lecture du fichier · ${percent} %`);
      // Stored only after the analysis has succeeded, so a failed or aborted read leaves no entry
      // and the next call starts again.
      known.set(record, await wait(runAnalysis<SessionExtremes[]>(request, report, signal)));
    }
    return known.get(record)!;
  }

  return async (source: string, from: string, run: Run): Promise<SourceSessions> => {
    if (source === 'chart') {
      const state = getState();
      const sessions = await chartSessions(state, run.signal, from);
      return { sessions, label: chartName(state), symbol: state?.contract?.name ?? '' };
    }
    const symbol = source === 'file' ? '' : 'NQ';
    const record = await run.wait(history.statisticsHistory({ source }));
    if (!record?.file) {
      if (source !== 'nq') throw new Error('Importe d’abord un fichier OHLC avec « Import données ».');
      const sessions = await archiveSessions();
      const last = sessions.at(-1)?.date;
      return { sessions, label: last ? `NQ historique ajusté au ${last}` : 'NQ historique ajusté', symbol };
    }
    const sessions = await recordSessions(record, run);
    // An NQ record is already the baseline, so merging would only lay it over its own dates.
    if (source !== 'merge' || record.source === 'nq') return { sessions, label: record.name, symbol };

    const archive = await run.wait(history.statisticsHistory({ source: 'nq' }));
    const baseline = await (archive?.file ? recordSessions(archive, run) : archiveSessions());
    const label = `${archive?.name ?? 'NQ intégré'} + ${record.name}`;
    // The order of the arguments matters: on a date that both hold, the record's session replaces
    // the baseline's as a whole; their highs and lows are not combined.
    return { sessions: mergeSessions(baseline, sessions), label, symbol };
  };
}
