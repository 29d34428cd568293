import type { VoicePart } from '../arguments/types';
import type { SpeechEngine } from './engine';
import { spokenText } from './spoken-text';
import type { NewsTranslator } from './types';

/** How a part goes. */
export interface PartEvents {
  /** Just before it is said, in French by now; false passes it over. */
  begin?(part: VoicePart): boolean;
  /** Its first word is heard. */
  started(part: VoicePart): void;
  ended(part: VoicePart): void;
  failed(code: string): void;
}

/** Says one part at a time, its foreign headlines translated before. */
export interface PartPlayer {
  /** A part is being translated or said, or is held by a pause. */
  readonly busy: boolean;
  /** A part waits for its translation, or for the end of a pause after it. */
  readonly waiting: boolean;
  say(part: VoicePart, events: PartEvents): void;
  /** Nothing more is heard of the part under way. */
  stop(): void;
  pause(): void;
  resume(): void;
}

/** The player of single parts over a speech engine. */
export function createPartPlayer(
  engine: SpeechEngine,
  translate: NewsTranslator['part'] = () => undefined,
): PartPlayer {
  let paused = false;
  /** The part that isn't being said yet, and its translation once that is there. */
  let next: { events: PartEvents; ready?: VoicePart } | undefined;
  let speaking = false;

  function go(): void {
    if (paused || !next?.ready) return;
    const { events, ready: part } = next;
    next = undefined;
    if (events.begin?.(part) === false) {
      events.ended(part);
      return;
    }
    speaking = true;
    engine.say(spokenText(part.text ?? ''), {
      started: () => events.started(part),
      ended() {
        speaking = false;
        events.ended(part);
      },
      failed(code) {
        speaking = false;
        events.failed(code);
      },
    });
  }

  return {
    get busy() {
      return speaking || next !== undefined;
    },
    get waiting() {
      return next !== undefined;
    },
    say(part, events) {
      const mine: NonNullable<typeof next> = { events };
      next = mine;
      const settle = (ready: VoicePart) => {
        mine.ready = ready;
        // The trader may have gone elsewhere meanwhile.
        if (next === mine) go();
      };
      const translation = translate(part);
      if (translation) translation.then(settle, () => settle(part));
      else settle(part);
    },
    stop() {
      next = undefined;
      speaking = false;
      engine.stop();
    },
    pause() {
      paused = true;
      engine.pause();
    },
    resume() {
      paused = false;
      engine.resume();
      go();
    },
  };
}
