/*
 * Reads the period covered by the chosen files in the backtest thread, and keeps it until it is
 * forgotten. `current` marks the one scan that may still speak: `forget` clears it, so an older
 * scan ends silently, whereas `abort` leaves it in place, so the scan still reports its
 * cancellation. Callers should call `forget` before a new `start`, which by itself neither aborts
 * the old scan nor drops the old period.
 */
import { nyInputTime } from '../../market-time/time/wall-time';
import { messageOf } from '../../shell/net/failures';
import { timeNY } from '../formats';
import { type FilePeriod, fileOptions, filesOf, sourceOf, zoneOf } from '../launch/submission';
import { backtestThread } from '../thread/client';

/** Finds out which period the chosen files cover. */
export interface PeriodScan {
  /**
   * Undefined until a scan succeeds, and again after `forget`.
   */
  readonly period: FilePeriod | undefined;
  readonly isRunning: boolean;
  /** Drops the period and the scan under way, which then says nothing more. */
  forget(): void;
  start(data: FormData): Promise<void>;
  abort(): void;
}

/** Makes the scan: `say` writes its line, and `changed` hears of its start and of its end. */
export function createPeriodScan(say: (text: string) => void, changed: () => void): PeriodScan {
  let current: AbortController | undefined;
  let period: FilePeriod | undefined;

  async function start(data: FormData): Promise<void> {
    const [source, files] = [sourceOf(data), filesOf(data, 'files')];
    // These early returns never call `changed`, so the caller must refresh the form itself.
    if (source === 'firstrate' && files.length !== 1)
      return say('Sélectionne un fichier FirstRate pour déterminer la période.');
    if (!files.length) return say('Sélectionne les fichiers de ticks pour déterminer la période.');
    const scan = new AbortController();
    current = scan;
    const tell = (text: string) => scan === current && say(text);
    tell('Lecture de la période des fichiers…');
    changed();
    try {
      const found = await backtestThread.testFilePeriod(
        files,
        source,
        zoneOf(data),
        scan.signal,
        percent => tell(`Lecture de la période des fichiers · ${Math.floor(percent)} %`),
        fileOptions(data),
      );
      // A scan replaced while it was reading must not overwrite the newer one's result.
      if (scan !== current) return;
      period = { ...found, startValue: nyInputTime(found.first), endValue: nyInputTime(found.last) };
      tell(`Données disponibles · ${timeNY(found.first)} au ${timeNY(found.last)} NY`);
    } catch (error) {
      if (scan !== current) return;
      tell(scan.signal.aborted ? 'Lecture de la période annulée.' : messageOf(error));
    }
    // Cleared before `changed`, so that listeners already see `isRunning` as false.
    current = undefined;
    changed();
  }

  return {
    get period() {
      return period;
    },
    get isRunning() {
      return current !== undefined;
    },
    forget() {
      current?.abort();
      current = period = undefined;
    },
    start,
    abort: () => current?.abort(),
  };
}
