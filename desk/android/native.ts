/*
 * Plays the native side of the Android app in a browser: it installs the bridge object on the
 * global object and answers through the callbacks found there. Requests go as JSON to
 * `/android/request`, and each outcome returns under the number it came with. Clocks, saved login
 * and the rerouting of sockets, fetches and images are set up before the bridge appears.
 */
import type { AndroidBridge, AndroidCallbacks } from '../../src/shell/android/bridge';
import type { DeskFacts } from '../demo/installation';
import { playClock, playWorkerClocks } from '../page/clock';
import { toDesk } from '../services';
import type { NativeReply, NativeRequest } from './app';
import { showNotification } from './notification';

declare const deskFacts: DeskFacts & { savedLogins: string };

const page = globalThis as unknown as AndroidCallbacks;
const bankKey = 'android.savedLogin';

// The native part has its own network and links, whatever the page puts in the place of the browser's.
const webFetch = fetch.bind(globalThis);
const clickLink = HTMLAnchorElement.prototype.click;

playClock(deskFacts.clock);
playWorkerClocks(deskFacts.clock);

// A reload within the same run finds its mark here and keeps the session and whatever login the
// page has saved since.
if (localStorage.getItem('android.run') !== deskFacts.run) {
  sessionStorage.clear();
  if (deskFacts.signedIn) localStorage.setItem(bankKey, deskFacts.savedLogins);
  localStorage.setItem('android.run', deskFacts.run);
}

// What the web view asks by itself must not leave this machine either: sockets, translations and logos.
const simulated = (address: unknown) => toDesk(String(address), location.origin);
globalThis.WebSocket = new Proxy(WebSocket, {
  construct: (target, [address]) => new target(simulated(address)),
});
globalThis.fetch = (input, options) =>
  webFetch(typeof input === 'string' ? simulated(input) : input, options);
// The spread keeps the native getter. The setter writes the attribute, since assigning `src` here
// would call itself without end.
Object.defineProperty(HTMLImageElement.prototype, 'src', {
  ...Object.getOwnPropertyDescriptor(HTMLImageElement.prototype, 'src'),
  set(address) {
    this.setAttribute('src', simulated(address));
  },
});

const running = new Map<number, AbortController>();
let speaking: ReturnType<typeof setTimeout> | undefined;

async function answer(number: number, request: NativeRequest, limit?: number): Promise<void> {
  const abandoned = new AbortController();
  running.set(number, abandoned);
  // Stands for every failure: a cancel, a timeout, a lost connection or a reply that is not JSON.
  // The page thus hears status 0 instead of nothing.
  let reply: NativeReply = { status: 0, headers: {}, body: '' };
  try {
    // Without a limit, or with 0, only `cancelRequest` can end the wait.
    const signals = limit ? [abandoned.signal, AbortSignal.timeout(limit)] : [abandoned.signal];
    const response = await webFetch('/android/request', {
      method: 'POST',
      body: JSON.stringify(request),
      signal: AbortSignal.any(signals),
    });
    reply = await response.json();
  } catch {}
  running.delete(number);
  page.androidResponse(number, reply.status, reply.body, reply.headers);
}

const bridge: AndroidBridge = {
  getSavedLogin: () => localStorage.getItem(bankKey),
  setSavedLogin: bank => localStorage.setItem(bankKey, bank),
  requestWithTimeout: (number, address, method, headers, body, limit) =>
    void answer(number, { address, method, headers: JSON.parse(headers), body }, limit),
  // The page still gets its answer, with status 0, if the abort comes before the reply is read. A
  // finished number is no longer in the map, so nothing happens.
  cancelRequest: number => running.get(number)?.abort(),
  speak(number, text) {
    const say = (event: string, delay: number, next?: () => void) => {
      speaking = setTimeout(() => {
        page.androidSpeechEvent(number, event);
        next?.();
      }, delay);
    };
    // The end is timed only once the start has fired, so `speaking` holds the timer that is
    // pending. For 20 characters, start comes after 50 ms and end 1200 ms later.
    say('start', 50, () => say('end', text.length * 60));
  },
  stopSpeech: () => clearTimeout(speaking),
  saveFile(name, type, data) {
    const link = Object.assign(document.createElement('a'), {
      download: name,
      href: `data:${type};base64,${data}`,
    });
    clickLink.call(link);
  },
  async requestNotifications() {
    const { android } = await (await webFetch('/desk/faults')).json();
    page.androidNotificationPermission(!android.denyNotifications);
  },
  notifyMarket: showNotification,
};

Object.assign(globalThis, { ZirivezAndroid: bridge });
