/*
 * Keeps one window connected to the calendar: it reads the key, restores stored publications,
 * opens the event stream and loads windows of dates, then polls and reloads as `tick` is called.
 * Each connect makes a new `Connection` object, and work that comes back from an await checks that
 * its own object is still the current one before it touches the shared status. `stop` aborts that
 * object and forgets the running promises, so late answers of an old connection change nothing.
 * Status changes go through `publish`, which masks the key, except for the `enabled` flag. Loads
 * run one after the other, while equal requests share one promise.
 */
import { calendarDay, minute } from '../../../market-time/time/clock';
import { isAndroid } from '../../../shell/android';
import { ServiceError } from '../../../shell/net/service-error';
import { isDate, isNumber, utcDate } from '../answer-values';
import type { FxLoadFailure } from '../failures';
import { tell } from './announcements';
import type { FxNewsItem, FxScheduledEvent } from './calendar-records';
import type { FxCalendarOptions, FxMacroCalendar, FxWindowOptions } from './calendar-source';
import type { StreamMode } from './event-stream';

/** What the connection does. */
export type FxConnectionMode = StreamMode | 'disconnected' | 'paused' | 'missing-key' | 'error';

/** How the connection stands; the trader's key never appears in it. */
export interface FxConnectionStatus {
  /** False while a replay is shown. */
  enabled: boolean;
  /**
   * Set once a key has been read. It stays set when the first load fails, so `tick` goes on
   * trying.
   */
  active: boolean;
  mode: FxConnectionMode;
  /** The event stream is open. */
  connected: boolean;
  /** Reads have worked, with the stream or without. */
  restAvailable: boolean;
  message: string;
  lastUpdateAt?: number;
  /**
   * Also moves when the poll reported a failure or was deferred.
   */
  lastCheckAt?: number;
}

/** What is asked of the connection. */
export interface FxRefreshOptions extends Pick<FxWindowOptions, 'from' | 'to' | 'force' | 'signal'> {}

/** How a request of the connection ended. */
export interface FxConnectionResult {
  /**
   * Set together with `paused` and `missingCredential` as well. A load that worked in part gives
   * `failures` without this flag.
   */
  failed?: boolean;
  paused?: boolean;
  missingCredential?: boolean;
  failures?: readonly FxLoadFailure[];
  message: string;
}

/** The one connection of a window to the FXMacroData calendar. */
export interface FxMacroConnection {
  readEvents(): FxScheduledEvent[];
  readNews(): FxNewsItem[];
  /** Starts again from the beginning: with another key, or after an error. */
  connect(options?: FxRefreshOptions): Promise<FxConnectionResult>;
  /** Reads a window of dates. */
  refresh(options?: FxRefreshOptions): Promise<FxConnectionResult>;
  /** Looks for new publications at once. */
  refreshLive(): Promise<FxConnectionResult>;
  /** Once a second: looks for new publications, and reads the window again once a minute. */
  tick(): void;
  disconnect(): void;
  /** Pauses the connection during a replay. */
  setEnabled(value: boolean): void;
  status(): FxConnectionStatus;
}

/** What the connection needs. */
export interface FxConnectionParts {
  calendar: FxMacroCalendar;
  /** Gives the trader's key; empty when there is none. */
  credential(): string | Promise<string>;
  /** Publications or news have changed. */
  onChange(): void;
  onStatus(message: string, status: FxConnectionStatus): void;
}

/** A stretch between a connect and the next stop. */
interface Connection {
  abort: AbortController;
  /**
   * Empty until `establish` has read it. Later reads are compared with it: a difference means that
   * the connection must start again.
   */
  key: string;
}

const currencies = ['USD', 'CAD', 'EUR', 'JPY', 'CNY'];

/**
 * The name `AbortError` is what `isAbort` looks for, so an interruption is passed on and not
 * published as an error.
 */
const interrupted = () => new DOMException('Connexion FXMacroData interrompue.', 'AbortError');
const isAbort = (error: unknown) => error instanceof Error && error.name === 'AbortError';

/** The news that is out by now; where only its day is known, it has no time. */
function publishedNews(items: readonly FxNewsItem[]): FxNewsItem[] {
  const now = Date.now();
  return items.flatMap(item => {
    const { headline, knownAt, time, articleDate } = item;
    if (!headline.trim() || knownAt > now || (isNumber(time) && time > now)) return [];
    if (isNumber(time)) return item;
    // With only a day known, the item counts as out from the start of that UTC day: at 14:00 on
    // 2026-03-06 an article of the 6th passes, one of the 7th doesn't.
    const isDated = item.timePrecision === 'day' && isDate(articleDate) && articleDate <= utcDate(now);
    return isDated ? { ...item, time: undefined, timeBasis: 'date' as const } : [];
  });
}

/** Makes the connection; it rests until `connect`. */
export function createFxMacroConnection(parts: FxConnectionParts): FxMacroConnection {
  const { calendar, credential } = parts;
  let status: FxConnectionStatus = {
    enabled: true,
    active: false,
    mode: 'disconnected',
    connected: false,
    restAvailable: false,
    message: 'FXMacroData : connexion en attente de la clé API.',
  };
  let connection: Connection | undefined;
  let connecting: Promise<FxConnectionResult> | undefined;
  let checking: Promise<FxConnectionResult> | undefined;
  // Earliest moment for the reload by `tick`; 0 makes it due at once.
  let nextReload = 0;
  /** The running loads by their window; each waits for the one before it. */
  const loads = new Map<string, Promise<FxConnectionResult>>();
  // End of the queue of loads. It never rejects, so a failed load doesn't block the one behind it.
  let lastLoad: Promise<unknown> = Promise.resolve();

  const isCurrent = (own: Connection) => own === connection && status.enabled && !own.abort.signal.aborted;
  const assertCurrent = (own: Connection) => {
    if (!isCurrent(own)) throw interrupted();
  };

  const notify = () => tell(parts.onChange);

  function publish(change: Partial<FxConnectionStatus>): void {
    const { message = status.message } = change;
    const key = connection?.key;
    // An empty key is skipped, since `replaceAll` would then put the mask between all characters.
    // Masking comes before the cut, or a key across the limit could survive in part.
    const masked = (key ? message.replaceAll(key, '[clé masquée]') : message).slice(0, 5000);
    // The masked text comes last, or the raw one in `change` would win.
    status = { ...status, ...change, message: masked };
    tell(() => parts.onStatus(masked, { ...status }));
  }

  /** What callers get together with the flags of their own request. */
  const outcome = (more: Omit<FxConnectionResult, 'message'> = {}): FxConnectionResult => ({
    ...more,
    message: status.message,
  });
  const paused = () => outcome({ paused: true, failed: true });
  const withoutKey = () => outcome({ missingCredential: true, failed: true });

  /** Passes on how the calendar stands, as long as the connection holds. */
  function relay(own: Connection, message?: string, more: Partial<FxConnectionStatus> = {}): void {
    if (!isCurrent(own)) return;
    // An empty `message` falls back to the calendar's own, then to the one already shown. Fields
    // in `more` override what the calendar says.
    const { mode, connected, message: told, lastUpdateAt = status.lastUpdateAt } = calendar.status();
    publish({
      mode,
      connected: mode === 'sse' && connected,
      message: message || told || status.message,
      lastUpdateAt,
      ...more,
    });
  }

  async function readKey(own: Connection): Promise<string> {
    let key: string;
    try {
      key = await credential();
    } catch {
      throw new ServiceError('rights', 'Clé FXMacroData indisponible dans API Data.');
    }
    // Outside the `try`, so that an interruption isn't turned into an error about the key.
    assertCurrent(own);
    // Trimming comes first: a line break at the end of a pasted key does no harm, one in the
    // middle is refused.
    if (/[\r\n]/.test(key.trim()))
      throw new ServiceError('rights', 'Clé FXMacroData invalide dans API Data.');
    return key.trim();
  }

  /** What every call into the calendar carries. */
  const requestOf = (own: Connection, signal?: AbortSignal): FxCalendarOptions => ({
    currencies,
    // Hands over the reader, not the key: each call reads the key afresh, and rejects once this
    // connection is over.
    credential: () => readKey(own),
    signal: signal ? AbortSignal.any([own.abort.signal, signal]) : own.abort.signal,
    onStatus: message => relay(own, message),
    onUpdate() {
      relay(own);
      if (isCurrent(own)) notify();
    },
  });

  function stop(): void {
    // Running work learns of the stop through this signal. The promises forgotten below may still
    // settle, which is why their `finally` steps compare identity before they clear anything.
    connection?.abort.abort(interrupted());
    connection = undefined;
    connecting = undefined;
    checking = undefined;
    nextReload = 0;
    loads.clear();
    lastLoad = Promise.resolve();
    tell(calendar.stopStream);
  }

  function loadWindow(own: Connection, options: FxRefreshOptions): Promise<FxConnectionResult> {
    const now = Date.now();
    // The default window runs from yesterday to seven days ahead in UTC: on 2026-03-06 that is
    // 2026-03-05 to 2026-03-13.
    const { from = utcDate(now - calendarDay), to = utcDate(now + 7 * calendarDay), force } = options;
    // `force` belongs to the key, so a forced read never joins an ordinary one of the same dates.
    const window = `${from} ${to} ${Boolean(force)}`;
    const running = loads.get(window);
    if (running) return running;

    const before = lastLoad;
    const work = async () => {
      await before;
      // The connection may have ended while this load stood in the queue.
      assertCurrent(own);
      const result = await calendar.load({ ...requestOf(own, options.signal), from, to, force });
      assertCurrent(own);
      const { failures, loaded, cached, message } = result;
      // Failures alone don't mean that REST is down: two failures with three cached entries still
      // count as working.
      const works = !failures.length || loaded > 0 || cached > 0;
      relay(own, message || 'FXMacroData : calendrier macro actualisé par REST.', {
        restAvailable: status.restAvailable || works,
        lastUpdateAt: Date.now(),
      });
      notify();
      // Counted from the end of the load, so a read that was asked for by hand postpones the next
      // automatic one, too.
      nextReload = Date.now() + minute;
      return outcome({ failures });
    };
    // After a stop, a new connection may have put its own load under the same window; that entry
    // must stay.
    const load = work().finally(() => loads.get(window) === load && loads.delete(window));
    loads.set(window, load);
    lastLoad = load.catch(() => {});
    return load;
  }

  async function openStream(own: Connection): Promise<void> {
    try {
      const { mode } = await calendar.startStream(requestOf(own));
      if (!isCurrent(own)) return;
      const { connected } = calendar.status();
      // The stream may have opened before `startStream` returned, so the calendar's present state
      // goes before the returned mode.
      publish({ mode: connected ? 'sse' : mode, connected });
    } catch {
      if (isCurrent(own))
        publish({
          mode: 'rest',
          connected: false,
          message: 'FXMacroData : flux SSE indisponible ; actualisation REST et Forex Factory conservés.',
        });
    }
  }

  async function establish(own: Connection, options: FxRefreshOptions): Promise<FxConnectionResult> {
    try {
      await calendar.restore();
      assertCurrent(own);
      // Shows the restored publications before the key is read, so they appear even without one.
      notify();
      own.key = await readKey(own);
      if (!own.key) {
        // The phone has no place to enter the key.
        const message = isAndroid
          ? 'FXMacroData indisponible dans l’application Android.'
          : 'FXMacroData prioritaire : ajoute la clé dans API Data. Forex Factory, FRED et Alpha Vantage restent disponibles.';
        publish({ mode: 'missing-key', message });
        notify();
        return withoutKey();
      }
      publish({ active: true, message: 'FXMacroData : connexion aux publications macro…' });
      // Runs beside the first load and is awaited after it. `openStream` deals with a failed start
      // itself, so that doesn't fail the connect.
      const stream = openStream(own);
      const result = await loadWindow(own, options);
      await stream;
      assertCurrent(own);
      return result;
    } catch (error) {
      // The status belongs to whatever replaced this connection by now, so nothing is published
      // here.
      if (!isCurrent(own) || isAbort(error)) throw interrupted();
      publish({
        connected: false,
        mode: 'error',
        message:
          'FXMacroData : connexion indisponible. Vérifie la clé et l’autorisation dans API Data ; sources de secours conservées.',
      });
      notify();
      return outcome({ failed: true });
    }
  }

  async function connect(options: FxRefreshOptions = {}): Promise<FxConnectionResult> {
    stop();
    if (!status.enabled) {
      publishStop(true);
      return paused();
    }
    const own: Connection = { abort: new AbortController(), key: '' };
    connection = own;
    publish({
      active: false,
      connected: false,
      mode: 'connecting',
      message: 'FXMacroData : vérification de la connexion…',
    });
    const running = establish(own, options).finally(() => {
      if (connecting === running) connecting = undefined;
    });
    connecting = running;
    return running;
  }

  function publishStop(forReplay: boolean): void {
    publish({
      active: false,
      connected: false,
      mode: forReplay ? 'paused' : 'disconnected',
      message: forReplay
        ? 'FXMacroData : flux actuel suspendu en Replay ; données mémorisées conservées.'
        : 'FXMacroData : connexion arrêtée ; publications mémorisées conservées.',
    });
  }

  function disconnect(forReplay = false): void {
    stop();
    publishStop(forReplay);
    notify();
  }

  async function readAgain(options: FxRefreshOptions): Promise<FxConnectionResult> {
    const { from, to, force, signal } = options;
    signal?.throwIfAborted();
    if (!status.enabled) return paused();
    if (connecting) {
      const result = await connecting;
      signal?.throwIfAborted();
      // A plain request is answered by the connect that just ended; one with dates or `force`
      // still needs its own load.
      if (result.failed || !(from || to || force)) return result;
      if (!status.enabled) return paused();
    }
    const own = connection;
    if (!own) return connect(options);
    let key: string;
    try {
      key = await readKey(own);
    } catch (error) {
      if (isAbort(error)) throw error;
      return outcome({ failed: true });
    }
    // The key changed during the read. If another caller has started a connect meanwhile, this one
    // waits for it instead of stopping it.
    if (key !== own.key) return connecting ? readAgain(options) : connect(options);
    if (!key) return withoutKey();
    try {
      // The `await` is needed: without it a rejected load would pass by the `catch` below.
      return await loadWindow(own, options);
    } catch (error) {
      if (!isCurrent(own) || signal?.aborted || isAbort(error)) throw error;
      publish({
        message:
          'FXMacroData : actualisation REST indisponible ; publications mémorisées et Forex Factory conservées.',
      });
      notify();
      return outcome({ failed: true });
    }
  }

  async function refresh(options: FxRefreshOptions = {}): Promise<FxConnectionResult> {
    try {
      return await readAgain(options);
    } catch (error) {
      // A replay that began meanwhile has ended the load: nothing has failed.
      if (status.enabled || options.signal?.aborted) throw error;
      return paused();
    }
  }

  async function check(own: Connection): Promise<FxConnectionResult> {
    const key = await readKey(own);
    if (key !== own.key) return connect();
    if (!key) return withoutKey();
    const { failed, deferred, missingCredential, message } = await calendar.pollUpdates(requestOf(own));
    assertCurrent(own);
    // `restAvailable` stays true once a load or a poll has worked; later failures don't take it
    // back.
    relay(own, message, {
      restAvailable: status.restAvailable || !(failed || deferred),
      lastCheckAt: Date.now(),
    });
    return outcome({ failed, missingCredential });
  }

  async function refreshLive(): Promise<FxConnectionResult> {
    if (!status.enabled) return paused();
    if (connecting) await connecting;
    if (!connection) return connect();
    // A slow poll is shared by the ticks that come while it runs.
    if (checking) return checking;
    const running = check(connection).finally(() => {
      if (checking === running) checking = undefined;
    });
    checking = running;
    return running;
  }

  return {
    readEvents: calendar.readEvents,
    // Filtered at each read, so an item appears when its time comes, without another load.
    readNews: () => publishedNews(calendar.readNews()),
    connect,
    refresh,
    refreshLive,
    tick() {
      if (!connection || !status.active || connecting) return;
      refreshLive().catch(() => {});
      if (Date.now() < nextReload) return;
      // Moved before the load starts, or each tick during a slow load would ask again. It also
      // sets the pause after a failed one.
      nextReload = Date.now() + minute;
      refresh().catch(() => {});
    },
    disconnect: () => disconnect(),
    setEnabled(value) {
      if (value === status.enabled) return;
      // Must come first: `connect` refuses while this is false, and `refresh` reads it to tell a
      // pause from a failure.
      status.enabled = value;
      if (value) connect().catch(() => {});
      else disconnect(true);
    },
    status: () => ({ ...status }),
  };
}
