/*
 * Keeps one WebSocket to Benzinga's news stream and turns its messages into articles. Connecting
 * checks the key and the permission, then opens the socket; messages, timers and closes move the
 * phase, from which the state shown to the trader is built. The current run holds the key and the
 * counters, and is replaced whole on connect and disconnect, so that a wait that outlives its run
 * can tell.
 */
import { isAndroid } from '../../../shell/android';
import { endpoints, originPatterns } from '../../../shell/endpoints';
import { askFor, isAllowed } from '../../../shell/net/permission';
import { fieldsOf } from '../../../shell/values/records';
import { after, every } from '../../../shell/worker-clock';
import type { NewsArticle } from '../../types';
import type { NewsSourceState } from '../relay/connection';
import { createBenzingaArticles } from './articles';
import { benzingaNewsFrame } from './frame';
import { type Phase, phases } from './phases';

/** How the direct stream stands; it never holds the key. */
export interface BenzingaDirectState {
  state: NewsSourceState;
  label: string;
  message: string;
  connected: boolean;
  /** The articles that count. */
  count: number;
  receivedFrames: number;
}

/** Benzinga's own news socket. */
export interface BenzingaStream {
  /** Fails for a malformed key or without the browser's leave; done once the socket is being opened. */
  connect(access: { key: string; requestPermission: boolean }): Promise<void>;
  disconnect(): void;
  read(): readonly NewsArticle[];
  state(): BenzingaDirectState;
}

const mostRetries = 5;

function parsed(text: string): Record<string, unknown> {
  try {
    return fieldsOf(JSON.parse(text));
  } catch {
    return {};
  }
}

async function mayConnect(asks: boolean): Promise<boolean> {
  // The phone's web view opens sockets by itself: its permissions cover only what the app fetches.
  return isAndroid || (asks ? askFor : isAllowed)({ origins: originPatterns('benzinga') }, 'allowed');
}

const newRun = () => ({ key: '', failures: 0, frames: 0, lastSeen: 0 });

/** Makes the stream's client; `onChange` hears of every change of its state or its articles. */
export function createBenzingaDirect(onChange: (state: BenzingaDirectState) => void): BenzingaStream {
  const articles = createBenzingaArticles(() => onChange(state()));
  let run = newRun();
  let phase: Phase = 'idle';
  let socket: WebSocket | undefined;
  /** One timer at a time: the opening's deadline, the heartbeat or the retry. */
  let stopTimer = () => {};

  function state(): BenzingaDirectState {
    const [state, label, text] = phases[phase];
    const count = articles.read().filter(({ withdrawn }) => !withdrawn).length;
    const waits = run.frames ? '' : ' En attente de publication ou de reprise du cache.';
    const connected = phase === 'active';
    const message = connected ? `${text} · ${count} manchette(s).${waits}` : text;
    return {
      state,
      label,
      message,
      connected,
      count,
      receivedFrames: run.frames,
    };
  }

  function enter(next: Phase): void {
    phase = next;
    onChange(state());
  }

  // Takes the handlers off before closing, or the old socket's own close event would start a
  // retry. The timer goes too, so a caller sets its new one after this call.
  function closeAnd(next: Phase): void {
    stopTimer();
    if (socket)
      Object.assign(socket, { onopen: null, onmessage: null, onerror: null, onclose: null }).close();
    socket = undefined;
    enter(next);
  }

  // Waits 1, 2, 4, 8 and 16 s before the five tries; the next failure gives up. An opened socket
  // doesn't set the count back, an accepted message does.
  function retry(): void {
    if (run.failures >= mostRetries) return void closeAnd('givenUp');
    closeAnd('retrying');
    stopTimer = after(1000 * 2 ** run.failures++, open);
  }

  function send(...texts: string[]): void {
    try {
      for (const text of texts) socket!.send(text);
    } catch {
      retry();
    }
  }

  function opened(): void {
    stopTimer();
    // Beats every 30 s. With nothing heard since the opening, the beats at 30 and 60 s send a
    // ping, and the one at 90 s finds more than 75 s of silence and reconnects.
    stopTimer = every(30_000, () => (Date.now() - run.lastSeen > 75_000 ? retry() : send('ping')));
    // Left at 0, this would make the first beat take the new socket for a silent one.
    run.lastSeen = Date.now();
    enter('open');
    send('ping', 'replay');
  }

  function receive(data: unknown): void {
    if (typeof data !== 'string') return;
    if (data.length > 2 * 1024 * 1024) return void closeAnd('oversized');
    // Checked before parsing, so that no article can carry the key, plain or URL-encoded. The key
    // isn't empty here, as `connect` sets it before it opens a socket; an empty one would match
    // every text.
    if (data.includes(run.key) || data.includes(encodeURIComponent(run.key))) return;
    if (data.trim() !== 'pong') {
      const message = parsed(data);
      const type = message.type ?? fieldsOf(message.error).type;
      // Trying again with the same key wouldn't help, so these errors end the stream without a
      // retry.
      if (type === 'authentication_error' || type === 'forbidden_error') return void closeAnd('keyRefused');
      const frame = benzingaNewsFrame(message, Date.now());
      if (!frame) return;
      run.frames++;
      articles.take(frame);
    }
    // Reached by a pong or a readable frame. Other messages neither count as a sign of life nor
    // set the retries back.
    run.lastSeen = Date.now();
    run.failures = 0;
    enter('active');
  }

  function open(): void {
    closeAnd('opening');
    try {
      socket = new WebSocket(
        `${endpoints.benzinga.url}/api/v1/news/stream?token=${encodeURIComponent(run.key)}`,
      );
    } catch {
      return void retry();
    }
    stopTimer = after(12_000, retry);
    socket.onopen = opened;
    socket.onmessage = ({ data }) => receive(data);
    // Changes the phase and no more: browsers fire a close event after an error, and that one
    // starts the retry.
    socket.onerror = () => enter('unstable');
    // 1008 is the WebSocket code for a policy violation: the server refuses, so no retry follows.
    // Other codes do lead to one.
    socket.onclose = ({ code }) => (code === 1008 ? closeAnd('refused') : retry());
  }

  function startOver(next: Phase): void {
    run = newRun();
    articles.clear();
    closeAnd(next);
  }

  return {
    async connect({ key, requestPermission }) {
      if (!/^\S{12,512}$/.test(key.trim()))
        throw new Error('Clé Benzinga invalide : renseigne le jeton de ton compte API.');
      startOver('checking');
      // The permission prompt can stay open for long. A `disconnect` or another `connect` in the
      // meantime puts a new run in place, and comparing the two objects shows it.
      const own = run;
      if (!(await mayConnect(requestPermission).catch(() => false))) {
        if (own === run) enter('notAllowed');
        throw new Error('Autorise Benzinga en cliquant sur Connecter dans API Data.');
      }
      // An overtaken call ends quietly, without a socket; the newer call decides what happens.
      if (own !== run) return;
      run.key = key.trim();
      open();
    },
    disconnect: () => startOver('stopped'),
    read: articles.read,
    state,
  };
}
