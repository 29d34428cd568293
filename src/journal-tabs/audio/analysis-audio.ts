/*
 * Ties one button and one status line to a step reader. A click either stops the reading under way
 * or hands the reader a fresh report and starts it, and each change of the reader's state repaints
 * both elements.
 */
import type { Lookup } from '../../shell/lookup';
import { paintAttribute, paintDisabled, paintText } from '../../shell/paint';
import { createFundamentalAudio, type ReaderState, readerTexts, type StepReport } from './step-reader';
import type { Voices } from './voices';

/** The Audio button of a tab with its status line. */
export interface AnalysisAudioNeeds {
  buttonId: string;
  statusId: string;
  label: string;
  voices: Voices;
  /** The analysis as it stands; asked at a click only. */
  read(): StepReport;
}

const written = 'L’analyse écrite reste accessible.';

function statusOf({ active, supported, index, report, step, message }: ReaderState): string {
  if (active) return `Instantané figé · étape ${index + 1}/${report!.steps.length} · ${step!.title}`;
  if (!supported) return `Synthèse vocale indisponible. ${written}`;
  if (message === readerTexts.finished) return 'Lecture de l’analyse terminée.';
  // The reader's hint about its arrows gives way to the sentence about the written analysis; the
  // rest of the message stays. An empty message, as before the first reading, falls through to the
  // ready text.
  return (
    message.replace(readerTexts.stepsRemain, written) ||
    'Prêt · Audio lit un instantané, sans démarrage automatique.'
  );
}

/** Connects the button; gives the function that ends a reading, if there is one, and says why. */
export function setupJournalAnalysisAudio(
  $: Lookup,
  { buttonId, statusId, label, voices, read }: AnalysisAudioNeeds,
): (reason: string) => void {
  const button = $<HTMLButtonElement>(buttonId)!;
  const status = $(statusId)!;
  const reader = createFundamentalAudio({
    voices,
    onChange(state) {
      const { active, supported } = state;
      for (const name of ['aria-pressed', 'data-active']) paintAttribute(button, name, String(active));
      paintAttribute(button, 'aria-label', `${active ? 'Arrêter' : 'Écouter'} l’analyse ${label}`);
      paintDisabled(button, !supported);
      paintText(button, active ? 'Arrêter l’audio' : 'Audio');
      paintText(status, statusOf(state));
    },
  });
  // There is no report yet: the call makes the reader announce its state, so button and status are
  // painted before any click.
  reader.update(undefined);
  button.addEventListener('click', () => {
    if (reader.active) return reader.stop();
    reader.update(read());
    reader.start();
  });
  return reason => {
    // Stopping an idle reader would replace its last message with the reason.
    if (reader.active) reader.stop(reason);
  };
}
