import { paintAttribute, paintHidden, paintText } from '../../shell/paint';
import type { ArgumentStep } from './argument-steps';
import type { Narrator, Speaker } from './narrator';

/** Writes a status line, which is hidden while it is empty. */
export function say(status: HTMLElement, text: string): void {
  paintText(status, text);
  paintHidden(status, !text);
}

/** Gives what a click on "Audio" does: it reads a summary over the first step, then the others, or stops reading. */
export function createAudioButton(
  narrator: Narrator,
  speaker: Speaker,
  button: HTMLElement,
  status: HTMLElement,
) {
  function draw(reading: boolean, message: string): void {
    paintAttribute(button, 'aria-pressed', String(reading));
    paintText(button, reading ? 'Arrêter l’audio' : 'Audio');
    say(status, message);
  }
  function read(summary: string, steps: readonly ArgumentStep[], onStep: (index: number) => void): void {
    draw(true, 'Lecture de l’idée en cours.');
    narrator.read(speaker, {
      part(index) {
        const text = index ? steps[index]?.text : summary;
        if (text) onStep(index);
        return text;
      },
      ended: failed => draw(false, failed ? 'Lecture audio indisponible.' : ''),
    });
  }
  const toggle: typeof read = (...reading) => {
    if (narrator.speaker === speaker) narrator.stop(speaker);
    else if (narrator.supported) read(...reading);
    else say(status, 'Synthèse vocale indisponible.');
  };
  return toggle;
}
