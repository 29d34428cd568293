/** What ends a reading from outside. */
export type Interruption = 'otherVoice' | 'hidden' | 'closed' | 'left';

/** A reader of the tabs, as the others may treat it. */
export interface Speaker {
  /** Ends its reading, if there is one, and says why. */
  interrupt(reason: Interruption): void;
  /** Looks after the text under way. */
  watch(): void;
}

/** The readers of the tabs: one speaks at a time. */
export interface Voices {
  add(speaker: Speaker): void;
  /** A reader is about to speak: all other voices of the window fall silent. */
  take(speaker: Speaker): void;
  interrupt(reason: Interruption): void;
  /** To be called each second. */
  watch(): void;
}

/** `silenceOthers` stops the voices that don't belong to a tab. */
export function createVoices(silenceOthers: () => void): Voices {
  const speakers = new Set<Speaker>();
  return {
    add: speaker => void speakers.add(speaker),
    take(speaker) {
      for (const other of speakers) if (other !== speaker) other.interrupt('otherVoice');
      silenceOthers();
    },
    interrupt(reason) {
      for (const speaker of speakers) speaker.interrupt(reason);
    },
    watch() {
      for (const speaker of speakers) speaker.watch();
    },
  };
}
