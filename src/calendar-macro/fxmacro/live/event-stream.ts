/*
 * Keeps one server-sent event connection to the calendar service open and passes each announcement
 * row that arrives to `confirm`. `startStream` gets a token, then leaves `keepConnected` running
 * in the background; in each round `connect` opens the stream and `readText` feeds its text to the
 * parser until it ends or fails. The kind of failure decides between another try and giving up.
 * `running` marks the current stream, and the shared `status` object tells how it stands.
 */
import { pause, untilAborted } from '../../../shell/abortable';
import { ServiceError } from '../../../shell/net/service-error';
import { after } from '../../../shell/worker-clock';
import { isRow } from '../answer-values';
import { asFailure } from '../failures';
import { type Announcements, type Follower, tell } from './announcements';
import { knownCurrencies } from './calendar-records';
import type { CalendarReads, FxCalendarOptions } from './calendar-source';
import { createFxSseParser } from './sse-parser';

/** How new publications arrive: by asking, or by the event stream with its ups and downs. */
export type StreamMode = 'rest' | 'connecting' | 'sse' | 'reconnecting';

/** The event stream of the announced publications. */
export interface EventStream {
  /** Opens the stream in the place of a running one and keeps it open until it is stopped or refused. */
  startStream(options: FxCalendarOptions): Promise<{ started: boolean; mode: StreamMode; message?: string }>;
  stopStream(): void;
}

const second = 1000;
/**
 * Counts from the latest chunk, not from the opening: `readText` starts a new clock for every
 * read.
 */
const silenceLimit = 45 * second;
/**
 * Caps the doubling pause: 2, 4, 8 and 16 s after the first four failures in a row, then 30 s
 * instead of 32.
 */
const longestWait = 30 * second;

/** Hands over the text of a stream until it ends; fails when nothing comes for too long. */
async function readText(
  body: ReadableStream<Uint8Array>,
  signal: AbortSignal,
  take: (text: string) => void,
): Promise<void> {
  const reader = body.getReader();
  // One decoder serves the whole stream, so a character whose bytes are split between two chunks
  // comes out whole.
  const decoder = new TextDecoder();
  try {
    for (;;) {
      const silence = new AbortController();
      const stopClock = after(silenceLimit, () =>
        silence.abort(new ServiceError('network', 'Flux FXMacroData sans heartbeat.')),
      );
      try {
        const { done, value } = await untilAborted(reader.read(), AbortSignal.any([signal, silence.signal]));
        if (done) return;
        take(decoder.decode(value, { stream: true }));
      } finally {
        stopClock();
      }
    }
  } finally {
    reader.cancel().catch(() => {});
  }
}

function parseRow(data: string): object | undefined {
  try {
    return JSON.parse(data);
  } catch {
    return undefined;
  }
}

/** Makes the event stream of a calendar; it rests until it is started. */
export function createEventStream(
  { store, status, requests, begin }: CalendarReads,
  { confirm }: Announcements,
): EventStream {
  let running = new AbortController();

  /** Reads one connection until it ends. */
  async function connect(
    follower: Follower,
    signal: AbortSignal,
    onOpen: () => void,
    report: (message: string) => void,
  ): Promise<void> {
    // Separate from the stream's signal: a failed confirmation ends this connection alone, and
    // `keepConnected` opens the next one.
    const connection = new AbortController();
    const ended = AbortSignal.any([signal, connection.signal]);
    const parser = createFxSseParser(({ event, id, data }) => {
      // Other events give false and unreadable data gives undefined; both are dropped without a
      // message.
      const row = event === 'announcement' && parseRow(data);
      if (!isRow(row)) return;
      // Not awaited, so reading goes on meanwhile. The follower carries the stream's signal, not
      // the connection's, so the end of this connection doesn't cancel a confirmation under way.
      confirm(row, row.event_id || id, follower).catch(error => {
        if (signal.aborted) return;
        const { kind } = asFailure(error);
        report(
          `FXMacroData : publication reçue, confirmation indisponible (${kind === 'network' ? 'réseau' : kind}). Valeurs précédentes conservées.`,
        );
        // Opened again, the stream brings the publication once more.
        connection.abort(new ServiceError('network', 'Publication FXMacroData non confirmée.'));
      });
    });
    const query = { currencies: follower.currencies.join().toLowerCase(), payload: 'full' };
    // Read anew for each connection, so a reopened stream asks for what follows the id stored by
    // then.
    const { lastEventId } = store;
    try {
      const options = { token: follower.token, signal: ended, lastEventId };
      const { headers, body } = await requests.open('/v1/stream/events', query, options);
      // The kind `invalid` ends the retries in `keepConnected`, while the missing body below
      // counts as a failure to be retried.
      if (!/^text\/event-stream/i.test(headers.get('Content-Type') ?? ''))
        throw new ServiceError('invalid', 'Réponse FXMacroData incompatible avec le flux SSE.');
      if (!body) throw new ServiceError('network', 'Lecture du flux FXMacroData indisponible.');
      onOpen();
      await readText(body, ended, parser.push);
    } finally {
      connection.abort();
    }
  }

  function stopStream(): void {
    running.abort();
    Object.assign(status, { connected: false, mode: 'rest' });
  }

  return {
    stopStream,
    async startStream(options) {
      stopStream();
      const own = new AbortController();
      // The identity of this controller, not its aborted state, marks the current stream.
      // Callbacks of a replaced stream are dropped, while one that was stopped without a successor
      // can still write its closing `rest`.
      running = own;
      const signal = options.signal ? AbortSignal.any([options.signal, own.signal]) : own.signal;
      /** Does something only as long as no other stream has taken the place of this one. */
      const ifCurrent = (run: () => void) => void (running === own && tell(run));
      const setState = (connected: boolean, mode: StreamMode) =>
        ifCurrent(() => Object.assign(status, { connected, mode }));
      const update = () => ifCurrent(() => options.onUpdate?.());
      const report = (message: string) =>
        ifCurrent(() => {
          status.message = message;
          options.onStatus?.(message);
        });

      const token = await begin(options);
      if (running !== own) return { started: false, mode: 'rest', message: 'Connexion remplacée.' };
      if (!token) {
        const message =
          'Flux SSE FXMacroData : clé d’essai ou abonnement actif requis. Actualisation REST disponible.';
        report(message);
        return { started: false, mode: 'rest', message };
      }

      const follower = { currencies: knownCurrencies(options.currencies), token, signal, onUpdate: update };
      async function keepConnected(): Promise<void> {
        let failures = 0;
        const onOpen = () => {
          failures = 0;
          setState(true, 'sse');
          report('FXMacroData : flux de publications SSE connecté ; confirmations REST.');
          update();
        };
        while (!signal.aborted) {
          setState(false, 'connecting');
          try {
            await connect(follower, signal, onOpen, report);
            setState(false, 'reconnecting');
          } catch (error) {
            if (signal.aborted) return;
            const { kind, message } = asFailure(error);
            // These two kinds end the loop; every other one, quota included, is tried again after
            // the pause.
            const isRefused = kind === 'rights' || kind === 'invalid';
            setState(false, 'reconnecting');
            report(isRefused ? message : 'Flux FXMacroData interrompu ; reconnexion et cache conservé.');
            update();
            if (isRefused) return;
            failures++;
          }
          // An abort during the pause is swallowed, and the loop condition then ends the loop.
          // After a connection that closed without an error `failures` is 0, so the wait is 1 s.
          await pause(Math.min(longestWait, second * 2 ** failures), signal).catch(() => {});
        }
      }
      // Not awaited: the caller learns at once that the start was made, and the rest through
      // `status` and the callbacks.
      void keepConnected().finally(() => setState(false, 'rest'));
      return { started: true, mode: 'connecting' };
    },
  };
}
