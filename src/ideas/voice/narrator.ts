import type { SpeechEngine } from '../../journal/speech/engine';

/** Who reads an idea aloud: the dialog's arguments, the watch's card or the automation's popup. */
export type Speaker = 'arguments' | 'card' | 'popup';

/** Something to read, part by part. */
export interface Reading {
  /** Asked just before each part, from 0 on: the place to show it. Nothing ends the reading. */
  part(index: number): string | undefined;
  /** Comes once, however the reading ends. */
  ended?(failed: boolean): void;
}

/** The one voice of ideas in a window. The journal's voice waits while it reads. */
export interface Narrator {
  readonly supported: boolean;
  readonly speaker: Speaker | undefined;
  /** Ends any other reading first. Without speech it fails at once. */
  read(speaker: Speaker, reading: Reading): void;
  /** Ends the reading of this speaker only; without one, whatever is read. */
  stop(speaker?: Speaker): void;
}

/** The narrator over a speech engine of its own. */
export function createNarrator(
  engine: Pick<SpeechEngine, 'supported' | 'say' | 'stop'>,
  suspendJournal: (on: boolean) => void,
): Narrator {
  let running: { speaker: Speaker; reading: Reading } | undefined;

  function end({ failed = false, resume = true } = {}): void {
    if (!running) return;
    const { reading } = running;
    running = undefined;
    engine.stop();
    reading.ended?.(failed);
    if (resume && !running) suspendJournal(false);
  }

  function say(own: NonNullable<typeof running>, index: number): void {
    let text: string | undefined;
    try {
      text = own.reading.part(index);
    } finally {
      // Also after a part that raised: the journal would stay silent for good.
      if (!text && running === own) end();
    }
    if (!text || running !== own) return;
    engine.say(text, { started() {}, ended: () => say(own, index + 1), failed: () => end({ failed: true }) });
  }

  return {
    supported: engine.supported,
    get speaker() {
      return running?.speaker;
    },
    read(speaker, reading) {
      if (!engine.supported) return reading.ended?.(true);
      // Between two readings the journal doesn't get a word in.
      end({ resume: false });
      running = { speaker, reading };
      suspendJournal(true);
      say(running, 0);
    },
    stop(speaker) {
      if (speaker === undefined || speaker === running?.speaker) end();
    },
  };
}
