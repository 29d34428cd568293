import type { AndroidBridge } from './bridge';

type SpeechEnd = 'synthesis-failed' | 'canceled';
type Handler = ((event: Event) => void) | null;

/** A text to be spoken, in the shape of the browser's own utterance. */
export class AndroidUtterance extends EventTarget {
  lang = 'fr-CA';
  rate = 1;
  pitch = 1;
  volume = 1;
  voice = null;
  onstart: Handler = null;
  onend: Handler = null;
  onerror: Handler = null;

  constructor(public text = '') {
    super();
  }
}

function tell(utterance: AndroidUtterance, type: 'start' | 'end' | 'error', error?: SpeechEnd): void {
  const event = new Event(type);
  if (error) Object.assign(event, { error });
  utterance.dispatchEvent(event);
  utterance[`on${type}`]?.call(utterance, event);
}

/** The browser's speech service over the device's voice: one utterance at a time, in the order of the calls. */
export function createAndroidSpeech(bridge: Required<Pick<AndroidBridge, 'speak' | 'stopSpeech'>>) {
  let queue: AndroidUtterance[] = [];
  let active: { utterance: AndroidUtterance; number: number } | undefined;
  let paused = false;
  let lastNumber = 0;

  function speakNext(): void {
    if (paused || active || !queue.length) return;
    const utterance = queue.shift()!;
    const number = ++lastNumber;
    active = { utterance, number };
    try {
      bridge.speak(String(number), utterance.text);
    } catch {
      finish('error', 'synthesis-failed');
    }
  }

  function finish(type: 'end' | 'error', error?: SpeechEnd): void {
    const { utterance } = active!;
    active = undefined;
    tell(utterance, type, error);
    speakNext();
  }

  const service = Object.assign(new EventTarget(), {
    speak(utterance: AndroidUtterance): void {
      if (!(utterance instanceof AndroidUtterance)) throw new TypeError('Énoncé vocal invalide.');
      queue.push(utterance);
      speakNext();
    },
    /** The interrupted utterance is spoken again from its start after `resume`. */
    pause(): void {
      paused = true;
      if (!active) return;
      queue.unshift(active.utterance);
      active = undefined;
      bridge.stopSpeech();
    },
    resume(): void {
      paused = false;
      speakNext();
    },
    cancel(): void {
      const told = active?.utterance ?? (paused ? queue[0] : undefined);
      active = undefined;
      paused = false;
      queue = [];
      bridge.stopSpeech();
      if (told) queueMicrotask(() => tell(told, 'error', 'canceled'));
    },
    getVoices: () => [
      { name: 'Voix Android', lang: 'fr-CA', localService: true, default: true, voiceURI: 'android:fr-CA' },
    ],
  });
  Object.defineProperties(service, {
    speaking: { get: () => Boolean(active || (paused && queue.length)) },
    pending: { get: () => queue.length > 0 },
    paused: { get: () => paused },
  });

  return {
    service,
    /** Takes what the native part says about an utterance; one that was stopped has an old number. */
    androidSpeechEvent(number: unknown, event: string): void {
      if (!active || Number(number) !== active.number) return;
      if (event === 'start') tell(active.utterance, 'start');
      else if (event === 'end' || event === 'done') finish('end');
      else finish('error', event === 'error' ? 'synthesis-failed' : undefined);
    },
  };
}
