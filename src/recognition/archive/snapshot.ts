import { nextTask } from '../../shell/next-task';
import type { ArchiveAuditResult } from '../audit/types';
import type { RecognitionFrame } from '../search/frame';
import type { ArchiveOrigin } from './client';
import { type ArchiveIndex, indexHistory } from './context-index';
import type { DailyBiasIndex } from './daily-bias';
import { dailyHistory } from './daily-history';
import type { ArchiveDailyBar, ImportedNqArchive, OutcomeSample, VarDistribution } from './types';

/** A decoded archive with what most questions need of it. */
export interface PreparedArchive {
  data: ImportedNqArchive;
  dailyBars: ArchiveDailyBar[];
  /** By unit in minutes. */
  indexes: Map<number, ArchiveIndex>;
}

/** One archive with all that was computed from it. Another archive gets another snapshot, with nothing in it yet. */
export interface ArchiveSnapshot extends PreparedArchive {
  source: ArchiveOrigin;
  name: string;
  /** Names the import; the built-in archive has none. */
  identity?: string;
  dailyIndexes: Map<string, Promise<DailyBiasIndex>>;
  cache: Map<string, OutcomeSample>;
  recognitionFrames: Map<string, RecognitionFrame>;
  modelAuditCache: Map<string, ArchiveAuditResult>;
  varCache: Map<string, Promise<VarDistribution>>;
}

const firstUnits = [1, 5, 15];

/** Derives from a decoded archive what most questions need. */
export async function prepareArchive(
  data: ImportedNqArchive,
  report: (text: string) => void,
): Promise<PreparedArchive> {
  report('Préparation des séances Globex…');
  await nextTask();
  const dailyBars = dailyHistory(data);
  const indexes = new Map<number, ArchiveIndex>();
  for (const minutes of firstUnits) {
    report(`Indexation de l’historique NQ · ${minutes} min…`);
    await nextTask();
    indexes.set(minutes, indexHistory(data, minutes));
  }
  return { data, dailyBars, indexes };
}

/** A snapshot that has answered nothing yet. */
export function newSnapshot(
  prepared: PreparedArchive,
  source: ArchiveOrigin,
  name: string,
  identity?: string,
): ArchiveSnapshot {
  return {
    ...prepared,
    source,
    name,
    identity,
    dailyIndexes: new Map(),
    cache: new Map(),
    recognitionFrames: new Map(),
    modelAuditCache: new Map(),
    varCache: new Map(),
  };
}
