import type { SpeechPlatform } from './engine';

/** A platform's speech for tests: it notes what it is told, and a text goes on when the test says so. */
export function speechByHand(voices: readonly Partial<SpeechSynthesisVoice>[] = []) {
  const said: SpeechSynthesisUtterance[] = [];
  let current: SpeechSynthesisUtterance | undefined;
  const tell = (type: 'start' | 'end' | 'error', error?: string) => {
    const told = current;
    if (type !== 'start') current = undefined;
    told?.[`on${type}`]?.({ error } as never);
  };
  const synthesis = {
    speaking: false,
    pending: false,
    paused: false,
    speak(utterance: SpeechSynthesisUtterance) {
      said.push(utterance);
      current = utterance;
    },
    /** Like the browser, it reports the cancelled text as an error. */
    cancel() {
      const told = current;
      current = undefined;
      told?.onerror?.({ error: 'canceled' } as never);
    },
    pause() {
      synthesis.paused = true;
    },
    resume() {
      synthesis.paused = false;
    },
    getVoices: () => voices as SpeechSynthesisVoice[],
  };
  class Utterance {
    lang = '';
    voice: unknown = null;
    constructor(public text: string) {}
  }
  return {
    platform: { synthesis, Utterance: Utterance as never } satisfies SpeechPlatform,
    said,
    texts: () => said.map(({ text }) => text),
    start: () => tell('start'),
    /** The text under way is heard to its end. */
    finish() {
      tell('start');
      tell('end');
    },
    fail: (code: string) => tell('error', code),
  };
}
