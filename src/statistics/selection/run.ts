import type { MarketState } from '../../feeds/types';
import { paintText } from '../../shell/paint';
import { failureText } from '../failure-text';
import type { StatisticsHistory } from '../history/history';
import type { Selection } from './selection';

/** What a dashboard of the market needs of the window around it. */
export interface MarketDashboardContext {
  history: StatisticsHistory;
  /** The shown market: the replay's while one runs. */
  getState(): MarketState | undefined;
}

/** A dashboard whose code has been loaded. */
export interface MarketDashboard {
  /** Called each time its dialog has been opened. */
  open(): void;
}

/** Refusal of dates in the wrong order; empty when they are sound. */
export const datesRefusal = (start: string, end: string): string =>
  start && end && start > end ? 'La date de fin doit suivre la date de début.' : '';

/** Refusal of candles under a minute, which only the chart has; empty when the source can serve the width. */
export const secondsRefusal = (width: number | undefined, source: string): string =>
  width !== undefined && width < 1 && source !== 'chart'
    ? 'Choisis Graphique actif avec des bougies à la seconde ou un replay de ticks.'
    : '';

/** Why a source can't be analysed with a selection; empty when it can. */
export const selectionRefusal = ({ width, start, end }: Selection, source: string): string =>
  secondsRefusal(width, source) || datesRefusal(start, end);

/** One analysis. Once it is superseded, `say` writes nothing and `wait` ends it without a word. */
export interface Run {
  signal: AbortSignal;
  say(text: string): void;
  wait<Value>(work: Promise<Value>): Promise<Value>;
}

/**
 * Lets a dashboard run one analysis at a time, during which it can't be exported. Closing the dialog ends it.
 * `otherwise` tells of a failure that has no French text.
 */
export function createDashboardRun(dialog: HTMLElement, status: HTMLElement, otherwise: string) {
  const exportButton = dialog.querySelector<HTMLButtonElement>('.dashboard-pdf-export');
  let current: AbortController | undefined;
  const cancel = () => current?.abort();
  function begin(): AbortSignal {
    cancel();
    current = new AbortController();
    if (exportButton) exportButton.disabled = true;
    return current.signal;
  }
  dialog.addEventListener('close', cancel);

  return {
    cancel,
    /** Ends the running analysis and says why no other starts. There is nothing to export. */
    refuse(reason: string): void {
      begin();
      paintText(status, reason);
    },
    /** Replaces the running analysis. The text of a plain `Error` goes to the status line. */
    async start(work: (run: Run) => Promise<void>): Promise<void> {
      const signal = begin();
      const say = (text: string) => {
        if (!signal.aborted) paintText(status, text);
      };
      async function wait<Value>(pending: Promise<Value>): Promise<Value> {
        const value = await pending;
        signal.throwIfAborted();
        return value;
      }
      try {
        await work({ signal, say, wait });
      } catch (error) {
        say(failureText(error, otherwise));
      }
      if (exportButton && !signal.aborted) exportButton.disabled = false;
    },
  };
}
