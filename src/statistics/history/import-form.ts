import type { MinuteFileResult } from '../../market-time/minute-file/read';
import { paintText } from '../../shell/paint';
import { runAnalysis } from '../analysis/analysis';
import { failureText } from '../failure-text';
import type { StatisticsHistory } from './history';
import type { StatisticsRecord } from './record';

/** A history that has just been read. */
export type ImportedHistory = Omit<StatisticsRecord, 'savedAt'>;

/** The controls of an import and what it says. */
export interface ImportForm {
  file: HTMLInputElement;
  zone: HTMLSelectElement;
  button: HTMLButtonElement;
  status: HTMLElement;
  /** Said when no file is chosen. */
  noFile: string;
  progress(name: string, percent: number): string;
  /** Called between reading and saving, which makes the open dashboards read their source again. */
  beforeSave?(): void;
  /** `kept` is false for a history that serves this window only. */
  done(record: ImportedHistory, kept: boolean): string;
  /** Adds to the text of a failure. */
  failed?(reason: string): string;
  /** Said of a cancelled import. */
  cancelled?: string;
}

/** Reads the chosen file in a thread and makes it the history of the statistics. A failure keeps the one before. */
export function createImportForm(history: StatisticsHistory, form: ImportForm) {
  const say = (text: string) => paintText(form.status, text);
  let running: AbortController | undefined;

  return {
    cancel: () => running?.abort(),
    /** True once the file is the current history. */
    async start(): Promise<boolean> {
      if (running) return false;
      const file = form.file.files?.[0];
      const zone = form.zone.value;
      if (!file) {
        say(form.noFile);
        return false;
      }
      const { signal } = (running = new AbortController());
      form.button.disabled = form.file.disabled = true;
      try {
        const report = (percent: number) => say(form.progress(file.name, percent));
        report(0);
        const read = await runAnalysis<MinuteFileResult>({ type: 'import', file, zone }, report, signal);
        const record = {
          name: read.name,
          rows: read.rows!,
          valid: read.valid,
          ignored: read.ignored,
          file,
          zone,
        };
        form.beforeSave?.();
        say(form.done(record, await history.saveStatisticsHistory(record)));
        form.file.value = '';
        return true;
      } catch (error) {
        const reason = failureText(error, 'Impossible de lire ce fichier.');
        say(signal.aborted ? (form.cancelled ?? '') : (form.failed?.(reason) ?? reason));
        return false;
      } finally {
        running = undefined;
        form.button.disabled = form.file.disabled = false;
      }
    },
  };
}
