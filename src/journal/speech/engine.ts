import { splitSpeechText } from './split-text';

/** The platform's speech, as far as it is used; a host may lack all of it, or only its pauses. */
export interface SpeechPlatform {
  synthesis?: Pick<SpeechSynthesis, 'speak' | 'cancel' | 'speaking' | 'pending' | 'paused'> &
    Partial<Pick<SpeechSynthesis, 'pause' | 'resume' | 'getVoices'>>;
  Utterance?: new (text: string) => SpeechSynthesisUtterance;
}

/** How a text goes. Exactly one of `ended` and `failed` comes, and neither after a stop. */
export interface SpeechEvents {
  /** Its first word is heard. */
  started(): void;
  ended(): void;
  /** The platform's code of the failure. */
  failed(code: string): void;
}

/** Says one text at a time with a French voice, and gets over what a platform's speech gets wrong. */
export interface SpeechEngine {
  readonly supported: boolean;
  readonly canPause: boolean;
  say(text: string, events: SpeechEvents): void;
  stop(): void;
  /** Holds the text that is being said, and those to come. */
  pause(): void;
  resume(): void;
  /** Ends a pause that somebody else left behind; throws when the platform does. */
  wake(): void;
  /** Chooses the voice anew for the next text. */
  forgetVoice(): void;
  /** Looks after the text under way; to be called each second. */
  watch(): void;
}

interface VoiceChoice {
  voice?: SpeechSynthesisVoice;
  lang?: string;
}

interface Talk {
  /** What is still to be said; the first piece is under way. */
  pieces: string[];
  events: SpeechEvents;
  started: boolean;
  /** It has already been tried with another voice. */
  revoiced: boolean;
}

const tooLong = ['text-too-long', 'synthesis-failed'];
const otherVoiceMayHelp = [
  ...['language-unavailable', 'voice-unavailable', 'synthesis-unavailable', 'synthesis-failed'],
];
/** Seconds without a sound after which a text has been lost. */
const lostAfter = 3;

const nameOf = (voice: SpeechSynthesisVoice | undefined) =>
  voice && (voice.voiceURI || voice.name + voice.lang);

/** A local French voice, Canadian first, other than the rejected one; else one of the network where that may speak. */
function chooseVoice(
  voices: readonly SpeechSynthesisVoice[],
  mayAskNetwork: boolean,
  rejected?: VoiceChoice,
): VoiceChoice {
  const french = voices.filter(
    voice => /^fr(-|$)/i.test(voice.lang) && !(rejected?.voice && nameOf(voice) === nameOf(rejected.voice)),
  );
  const local = french.filter(({ localService }) => localService);
  const voice =
    local.find(({ lang }) => lang.toLowerCase() === 'fr-ca') ??
    local[0] ??
    (mayAskNetwork ? french[0] : undefined);
  if (voice) return { voice, lang: voice.lang };
  return rejected ? {} : { lang: 'fr-CA' };
}

const browserSpeech = (): SpeechPlatform => ({
  synthesis: globalThis.speechSynthesis,
  Utterance: globalThis.SpeechSynthesisUtterance,
});

/**
 * A French voice over the platform's speech. One that the network lends comes late: only what isn't about this very
 * moment may use it.
 */
export function createSpeechEngine(
  { synthesis, Utterance }: SpeechPlatform = browserSpeech(),
  { mayAskNetwork = false } = {},
): SpeechEngine {
  const supported =
    synthesis !== undefined && 'speak' in synthesis && 'cancel' in synthesis && Utterance !== undefined;
  const canPause = Boolean(supported && synthesis!.pause && synthesis!.resume);
  let talk: Talk | undefined;
  /** Kept here, or some platforms lose it before its end. Events of any other one are old. */
  let utterance: SpeechSynthesisUtterance | undefined;
  let choice: VoiceChoice | undefined;
  let paused = false;
  /** The platform holds a pause of ours; a cancel doesn't end it. */
  let platformPaused = false;
  let silentSeconds = 0;

  function readVoices(): readonly SpeechSynthesisVoice[] {
    try {
      return synthesis?.getVoices?.() ?? [];
    } catch {
      return [];
    }
  }
  // The first question makes the platform load its voices.
  if (supported) readVoices();

  function currentVoice(): VoiceChoice {
    if (choice) return choice;
    const voices = readVoices();
    const chosen = chooseVoice(voices, mayAskNetwork);
    // Without any voice yet, the next text asks again.
    if (voices.length) choice = chosen;
    return chosen;
  }

  function sayNext(): void {
    if (!talk || utterance || paused) return;
    silentSeconds = 0;
    try {
      const { voice, lang } = currentVoice();
      const spoken = new Utterance!(talk.pieces[0]);
      if (lang) spoken.lang = lang;
      if (voice) spoken.voice = voice;
      spoken.onstart = () => spoken === utterance && begin();
      spoken.onend = () => spoken === utterance && finishPiece();
      spoken.onerror = ({ error }) => spoken === utterance && fail(error);
      utterance = spoken;
      synthesis!.speak(spoken);
    } catch (error) {
      const isRefused = error instanceof Error && error.name === 'NotAllowedError';
      fail(isRefused ? 'not-allowed' : 'synthesis-failed');
    }
  }

  function begin(): void {
    // A text that is said again after a pause, or its next piece, doesn't begin anew.
    if (!talk || talk.started) return;
    talk.started = true;
    talk.events.started();
  }

  function finishPiece(): void {
    utterance = undefined;
    if (!talk) return;
    talk.pieces.shift();
    if (talk.pieces.length) {
      sayNext();
      return;
    }
    const { events } = talk;
    talk = undefined;
    events.ended();
  }

  function fail(code: string): void {
    utterance = undefined;
    if (!talk) return;
    const pieces = tooLong.includes(code) ? splitSpeechText(talk.pieces[0]) : [];
    if (pieces.length > 1) {
      talk.pieces.splice(0, 1, ...pieces);
      sayNext();
    } else if (!talk.revoiced && otherVoiceMayHelp.includes(code)) {
      talk.revoiced = true;
      choice = chooseVoice(readVoices(), mayAskNetwork, choice ?? {});
      sayNext();
    } else {
      const { events } = talk;
      talk = undefined;
      events.failed(code);
    }
  }

  function endPause(): void {
    if (!platformPaused) return;
    platformPaused = false;
    synthesis!.resume!();
  }

  return {
    supported,
    canPause,
    say(text, events) {
      talk = { pieces: [text], events, started: false, revoiced: false };
      sayNext();
    },
    stop() {
      const wasSaying = utterance !== undefined;
      // First of all: the platform reports the cancelled text as an error.
      utterance = undefined;
      talk = undefined;
      if (wasSaying) synthesis!.cancel();
      endPause();
    },
    pause() {
      paused = true;
      if (!utterance || !canPause) return;
      platformPaused = true;
      synthesis!.pause!();
    },
    resume() {
      paused = false;
      endPause();
      sayNext();
    },
    wake() {
      if (synthesis?.paused && !paused) synthesis.resume?.();
    },
    forgetVoice() {
      choice = undefined;
    },
    watch() {
      const isSilent = utterance && !paused && !synthesis!.speaking && !synthesis!.pending;
      silentSeconds = isSilent ? silentSeconds + 1 : 0;
      if (silentSeconds < lostAfter) return;
      // A text that was heard has ended without a word; one that never began has no voice.
      if (talk?.started) finishPiece();
      else fail('synthesis-unavailable');
    },
  };
}
