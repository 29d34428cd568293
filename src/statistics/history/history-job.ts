import { failureText } from '../failure-text';
import type { StatisticsHistory } from './history';
import type { createHistoryChoices, HistorySource } from './history-choices';
import { importPlace } from './import-place';
import type { StatisticsRecord } from './record';

/** A finished analysis with the name of the file that it read. */
export interface HistoryResult<Data> {
  name: string;
  data: Data;
}

/** Computes the figures of a dashboard from a history. */
export type HistoryCalculation<Data> = (
  record: StatisticsRecord,
  signal: AbortSignal,
  report: (percent: number) => void,
) => Promise<Data>;

/** What the analysis needs of its dashboard. */
export interface HistoryJobContext {
  history: StatisticsHistory;
  choices: ReturnType<typeof createHistoryChoices>;
  exportButton: HTMLButtonElement;
  /** Takes the figures away and says why. */
  clear(message: string): void;
  say(message: string): void;
  redraw(): void;
}

interface Job<Data> {
  key: string;
  abort: AbortController;
  result?: HistoryResult<Data>;
}

/** Analyses a kept history in the background, once for each combination of settings. */
export function createHistoryJob<Data>(context: HistoryJobContext) {
  const { history, choices, exportButton } = context;
  let current: Job<Data> | undefined;
  let revision = 0;
  history.statisticsHistoryEvents.addEventListener('change', () => revision++);

  function cancel(): void {
    if (!current) return;
    current.abort.abort();
    current = undefined;
    exportButton.disabled = false;
  }

  async function analyse(
    job: Job<Data>,
    source: HistorySource,
    period: string,
    calculate: HistoryCalculation<Data>,
  ): Promise<void> {
    const { signal } = job.abort;
    try {
      const record = await history.statisticsHistory({ source });
      if (signal.aborted) return;
      if (!record) throw new Error(`Importe un fichier OHLC 1 minute dans ${importPlace()}.`);
      if (choices.updateHistoryPeriods(record.rows) !== period) {
        context.redraw();
        return;
      }
      const text = 'Analyse de l’historique importé…';
      context.say(text);
      const data = await calculate(record, signal, percent => {
        if (!signal.aborted) context.say(`${text} ${percent} %`);
      });
      if (signal.aborted) return;
      job.result = { name: record.name, data };
      context.redraw();
    } catch (error) {
      if (!signal.aborted) context.say(failureText(error, 'Impossible d’analyser cet historique.'));
    }
    if (!signal.aborted) exportButton.disabled = false;
  }

  return {
    cancel,
    /** Ends an analysis that still runs; a finished one is kept. */
    interrupt(): void {
      if (!current?.result) cancel();
    },
    /** The finished analysis of these settings; nothing while it runs, which the first call starts, or when it failed. */
    importedJob(
      source: HistorySource,
      period: string,
      settings: readonly (string | number)[],
      calculate: HistoryCalculation<Data>,
    ): HistoryResult<Data> | undefined {
      const key = JSON.stringify([revision, source, period, ...settings]);
      if (current?.key === key) return current.result;
      cancel();
      const job: Job<Data> = { key, abort: new AbortController() };
      current = job;
      context.clear('Chargement de l’historique…');
      exportButton.disabled = true;
      void analyse(job, source, period, calculate);
      return undefined;
    },
  };
}
