/*
 * Lets one backtest run at a time and keeps the last message about it for the panel. The
 * controller in `running` is both the way to stop the run and the sign that it is busy. News of a
 * run goes through its own `tell`, which falls silent once that run is aborted, so a new run can
 * start while the old promise is still settling.
 */
import { messageOf } from '../../shell/net/failures';
import { clamp } from '../../shell/values/clamp';
import type { AuditProgress } from '../audit/types';
import { count } from './formats';
import type { Backtest } from './types';

const phaseLabels: Record<string, string | undefined> = {
  scan: 'Lecture des minutes historiques',
  count: 'Comptage des origines',
  audit: 'Audit chronologique',
  evaluate: 'Évaluation des prévisions',
};

/** How far a run has come, in words. */
export function progressText(message: string | AuditProgress): string {
  if (typeof message === 'string') return message;
  // `done` falls back on `completed`. With 12 done of 48 and neither text nor phase, the result is
  // the general label followed by 12/48 (25 %).
  const { text, phase = '', completed, done = completed, total = 0 } = message;
  const label = text || phaseLabels[phase] || 'Analyse de l’archive en cours';
  if (done === undefined) return label;
  const counted = `${label} · ${count(Math.max(0, done))}`;
  // Without a total there is no percentage, which also avoids dividing by zero. The clamp keeps 50
  // of 48 at 100 %.
  return total > 0
    ? `${counted}/${count(total)} (${Math.round(clamp((done / total) * 100, 0, 100))} %)`
    : counted;
}

/** The one reference run of the analysis. */
export interface ReferenceRun {
  readonly busy: boolean;
  /** The last word on it, in French. */
  warning: string;
  start(): Promise<void>;
  /** Nothing of a stopped run is told any more. */
  stop(): void;
}

/** Follows the runs of a backtest; `changed` is called at each piece of news. */
export function createReferenceRun(backtest: Backtest, changed: () => void): ReferenceRun {
  let running: AbortController | undefined;
  const run: ReferenceRun = {
    warning: '',
    get busy() {
      return running !== undefined;
    },
    async start() {
      if (running) return;
      running = new AbortController();
      // The signal is held here because `running` may already belong to a later run when this one
      // speaks.
      const { signal } = running;
      function tell(warning: string, hasEnded = false): void {
        if (signal.aborted) return;
        // Freed before `changed` is called, so that the repaint finds the run no longer busy and
        // enables the start button.
        if (hasEnded) running = undefined;
        run.warning = warning;
        changed();
      }
      tell('Lecture de l’archive NQ 1 min et audit chronologique de la référence en cours…');
      // Success and failure both become a sentence, so a rejected backtest is told to the trader
      // and does not reject `start`.
      const outcome = await backtest({ signal, onProgress: message => tell(progressText(message)) }).then(
        () => 'Analyse de l’archive terminée : résultats de la régression de référence disponibles.',
        error => `Test indisponible : ${messageOf(error, 'erreur de calcul')}`,
      );
      tell(outcome, true);
    },
    stop() {
      if (!running) return;
      // Aborting comes first: from here on `tell` ignores the old run, and its end cannot
      // overwrite the message set below.
      running.abort();
      running = undefined;
      run.warning = 'Analyse de l’archive interrompue. Les résultats déjà disponibles sont conservés.';
      changed();
    },
  };
  return run;
}
