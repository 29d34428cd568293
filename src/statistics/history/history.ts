import { readVolatilityFile } from '../../market-time/minute-file/read';
import {
  cacheHistoricalNqStatistics,
  sameHistoricalNqArchive,
  statisticsHistoryChannel,
  storedHistoricalNq,
} from '../../recognition/archive/storage/store';
import type { StoredNqArchive } from '../../recognition/archive/types';
import type { StatisticsRecord } from './record';
import { storedVolatility } from './record-store';

/** The histories that the trader gave for the statistics, the same in every window. */
export interface StatisticsHistory {
  /**
   * The current history: the newer one of the trader's file and the NQ archive, whatever `source` is. Only "nq" is
   * heeded: it gives the archive alone. Never fails.
   */
  statisticsHistory(options?: { source?: string }): Promise<StatisticsRecord | undefined>;
  /** Makes a file the current history. False when it serves this window only, because it can't be kept. */
  saveStatisticsHistory(record: Omit<StatisticsRecord, 'savedAt'>): Promise<boolean>;
  /** Fires "change" when a history may have changed, here or in another window. */
  statisticsHistoryEvents: EventTarget;
}

/** Both histories as one read found them. */
interface Sources {
  file?: StatisticsRecord;
  archive?: StoredNqArchive;
  /** Made when it is first asked for. */
  nq?: Promise<StatisticsRecord | undefined>;
}

const newer = (a: { savedAt?: number } | undefined, b: { savedAt?: number } | undefined) =>
  (a?.savedAt ?? 0) > (b?.savedAt ?? 0);

const seconds = (text: string) => Date.parse(text) / 1000;

/**
 * Keeps the histories of the statistics. `waitForArchive` settles once the NQ archive is ready or has failed: its
 * worker adds the hours of an archive that lacks them.
 */
export function createStatisticsHistory(waitForArchive?: () => Promise<void>): StatisticsHistory {
  const statisticsHistoryEvents = new EventTarget();
  const channel = globalThis.BroadcastChannel && new BroadcastChannel(statisticsHistoryChannel);
  let latest: StatisticsRecord | undefined;
  let pending: Promise<Sources> | undefined;

  function changed(): void {
    pending = undefined;
    statisticsHistoryEvents.dispatchEvent(new Event('change'));
  }
  channel?.addEventListener('message', changed);

  async function statisticsHistorySources(): Promise<Sources> {
    const [stored, archive] = await Promise.all([
      storedVolatility().catch(() => undefined),
      storedHistoricalNq().catch(() => undefined),
    ]);
    return { file: newer(latest, stored) ? latest : stored, archive };
  }

  async function archiveRows(archive: StoredNqArchive): Promise<StatisticsRecord['rows'] | undefined> {
    if (archive.rows) return archive.rows;
    if (waitForArchive)
      try {
        await waitForArchive();
        const stored = await storedHistoricalNq();
        if (!sameHistoricalNqArchive(stored, archive)) return undefined;
        if (stored?.rows) return stored.rows;
      } catch {
        // The file itself still has the hours.
      }
    const { rows } = await readVolatilityFile(archive.file, archive.zone);
    if (rows) void cacheHistoricalNqStatistics(archive, rows).catch(() => {});
    return rows;
  }

  async function statisticsFromNqArchive(archive: StoredNqArchive): Promise<StatisticsRecord | undefined> {
    const rows = await archiveRows(archive).catch(() => undefined);
    if (!rows?.length) return undefined;
    const { file, zone, count, savedAt } = archive;
    return {
      name: file.name,
      rows,
      valid: count,
      ignored: 0,
      file,
      zone,
      savedAt,
      source: 'nq',
      start: seconds(archive.start),
      end: seconds(archive.end),
    };
  }

  return {
    statisticsHistoryEvents,
    async statisticsHistory({ source } = {}) {
      while (true) {
        const asked = (pending ??= statisticsHistorySources());
        const sources = await asked;
        const { file, archive } = sources;
        const usesArchive = archive?.file && (source === 'nq' || !newer(file, archive));
        if (usesArchive) sources.nq ??= statisticsFromNqArchive(archive);
        const nq = usesArchive ? await sources.nq : undefined;
        // A change since then: nobody gets a history from before it.
        if (pending !== asked) continue;
        return source === 'nq' ? nq : (nq ?? file);
      }
    },
    async saveStatisticsHistory(record) {
      const saved = { ...record, savedAt: Date.now() };
      const kept = await storedVolatility(saved).then(
        () => true,
        () => false,
      );
      if (!newer(latest, saved)) latest = { ...saved, sessionOnly: !kept };
      changed();
      if (kept) channel?.postMessage('changed');
      return kept;
    },
  };
}
