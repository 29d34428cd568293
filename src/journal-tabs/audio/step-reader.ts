import { createSpeechEngine, type SpeechEngine } from '../../journal/speech/engine';
import { splitSpeechText } from '../../journal/speech/split-text';
import { clamp } from '../../shell/values/clamp';
import type { Interruption, Speaker, Voices } from './voices';

/** One step of a spoken analysis. */
export interface AudioStep {
  title: string;
  text: string;
  /** Said in place of title and text; an empty one makes the step silent. */
  spokenText?: string;
}

/** An analysis in the order in which it is read. */
export interface StepReport {
  steps: readonly AudioStep[];
}

/** Where a reader stands. */
export interface ReaderState<Report extends StepReport = StepReport> {
  supported: boolean;
  active: boolean;
  /** While it is read, the report as it was at the start. */
  report?: Report;
  index: number;
  step?: AudioStep;
  message: string;
}

/** Reads a report aloud, step by step. */
export interface StepReader<Report extends StepReport = StepReport> {
  readonly supported: boolean;
  readonly active: boolean;
  readonly state: ReaderState<Report>;
  /** The report that the next start reads. */
  update(report: Report | undefined): void;
  start(): void;
  /** One step in the direction of `delta`. */
  navigate(delta: number): void;
  stop(text?: string): void;
}

/** What a reader needs. */
export interface ReaderNeeds<Report extends StepReport> {
  voices: Voices;
  onChange(state: ReaderState<Report>): void;
  /** Its own words for some interruptions. */
  reasons?: Partial<Record<Interruption, string>>;
  engine?: SpeechEngine;
}

/** What a reader says of itself. */
export const readerTexts = {
  reading: 'Lecture de l’instantané · étape par étape.',
  unavailable: 'Synthèse vocale indisponible. Utilise les flèches pour lire les étapes.',
  finished: 'Analyse terminée · conclusion long terme affichée.',
  stepsRemain: 'Les étapes restent accessibles avec les flèches.',
};

const usualReasons: Record<Interruption, string> = {
  otherVoice: 'Lecture arrêtée pour changer d’analyse audio.',
  hidden: 'Lecture arrêtée lorsque la fenêtre est masquée.',
  closed: 'Journal fermé · lecture arrêtée.',
  left: 'Lecture arrêtée en quittant la page.',
};

/** Makes a reader; it yields to every other voice of the window. */
export function createFundamentalAudio<Report extends StepReport = StepReport>({
  voices,
  onChange,
  reasons,
  engine = createSpeechEngine(undefined, { mayAskNetwork: true }),
}: ReaderNeeds<Report>): StepReader<Report> {
  const { supported } = engine;
  let latest: Report | undefined;
  let state: ReaderState<Report> = { supported, active: false, index: 0, message: '' };

  function change(changed: Partial<ReaderState<Report>>): void {
    const next = { ...state, ...changed };
    const steps = next.report?.steps ?? [];
    const index = clamp(next.index, 0, steps.length - 1);
    state = { ...next, index, step: steps[index] };
    onChange(state);
  }

  function stop(message = 'Lecture arrêtée.'): void {
    engine.stop();
    change({ active: false, message });
  }

  function say([piece, ...rest]: string[]): void {
    if (piece !== undefined)
      engine.say(piece, {
        started() {},
        ended: () => say(rest),
        failed: code => stop(`Lecture indisponible (${code || 'erreur vocale'}). ${readerTexts.stepsRemain}`),
      });
    else if (state.index + 1 < state.report!.steps.length) goTo(state.index + 1);
    else stop(readerTexts.finished);
  }

  function goTo(index: number, changed?: Partial<ReaderState<Report>>): void {
    engine.stop();
    change({ ...changed, index });
    const { active, step } = state;
    if (active && step) say(splitSpeechText(step.spokenText ?? `${step.title}. ${step.text}`));
  }

  const speaker: Speaker = {
    interrupt: reason => state.active && stop(reasons?.[reason] ?? usualReasons[reason]),
    watch: engine.watch,
  };
  voices.add(speaker);
  return {
    supported,
    get active() {
      return state.active;
    },
    get state() {
      return state;
    },
    update(report) {
      latest = report;
      change(state.active ? {} : { report });
    },
    start() {
      if (!latest?.steps.length) return;
      voices.take(speaker);
      const message = supported ? readerTexts.reading : readerTexts.unavailable;
      goTo(0, { report: latest, active: supported, message });
    },
    navigate(delta) {
      if (state.step) goTo(state.index + Math.sign(delta));
    },
    stop,
  };
}
