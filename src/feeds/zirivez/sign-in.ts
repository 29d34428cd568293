import type { StatusTone } from '../../shell/status-tone';
import type { FeedKey, LiveMarketState } from '../types';
import type { ZirivezCredentials, ZirivezSession } from './records';
import { post } from './zirivez-rest';

const signInLimit = 15_000;

/** What the sign-in needs of the panel. */
export interface SignInServices {
  state: {
    token?: string;
    activeZirivezSession?: ZirivezSession;
    readonly market?: LiveMarketState;
    readonly selectedChartFeed: FeedKey;
  };
  form: {
    /** Whether the trader wants the API key kept on this device. */
    keepKey(): boolean;
    /** Locks the form while an attempt runs. */
    busy(active: boolean): void;
    clearKey(): void;
  };
  makeSession(token: unknown): ZirivezSession | undefined;
  normalizeSession(value: unknown): ZirivezSession | undefined;
  /** Runs work that no other window may interleave with its own session writes. */
  lockSession<Result>(work: () => Promise<Result>, signal: AbortSignal): Promise<Result>;
  storeSession(session: ZirivezSession): Promise<void>;
  saveLogin(credentials: ZirivezCredentials, keepKey: boolean): Promise<void>;
  /** Renews the session before it ends; absent where this window only follows others. */
  recovery?: { watch(session: ZirivezSession): void; stop(): void };
  rejectSession(token: string): void;
  /** Writes the message of the sign-in dialog and the status line. */
  report(message: string, tone?: StatusTone): void;
  status(message: string, tone?: StatusTone): void;
  /** A new token is in force: the dialog closes, accounts and controls follow. */
  sessionStarted(): void;
  loadMarket(): void;
}

/** Signs in to VevozudU and starts sessions in this window. */
export function createSignIn(services: SignInServices) {
  const { state, form, recovery } = services;
  let request: AbortController | undefined;
  let running = false;
  let expiry: ReturnType<typeof setTimeout> | undefined;

  /** Takes a session into use. The one already in use is ignored, a later expiry alone only re-arms its end. */
  function startSession(value: ZirivezSession): void {
    const session = services.normalizeSession(value);
    const now = Date.now();
    if (!session || session.expiresAt <= now) return;
    const sameToken = session.token === state.token;
    if (sameToken && session.expiresAt === state.activeZirivezSession?.expiresAt) return;
    state.activeZirivezSession = session;
    state.token = session.token;
    clearTimeout(expiry);
    if (recovery) recovery.watch(session);
    else expiry = setTimeout(() => services.rejectSession(session.token), session.expiresAt - now);
    if (sameToken) return;
    services.sessionStarted();
    if (state.selectedChartFeed === 'zirivez' || !state.market) services.loadMarket();
    else services.status('VevozudU connecté.');
  }

  /** Signs in with the trader's key. True once the session has started. */
  async function connectZirivez(
    credentials: ZirivezCredentials,
    { keepKey = form.keepKey() } = {},
  ): Promise<boolean> {
    if (running || !credentials.userName || !credentials.apiKey) return false;
    running = true;
    recovery?.stop();
    const attempt = new AbortController();
    const { signal } = attempt;
    request = attempt;
    const late = new DOMException('Connexion VevozudU trop longue.', 'TimeoutError');
    const limit = setTimeout(() => attempt.abort(late), signInLimit);
    form.busy(true);
    services.report('Connexion à VevozudU…');
    try {
      const { userName, apiKey } = credentials;
      // The attempt's own limit must be the one that ends the request.
      const reply = await post('/Auth/loginKey', { userName, apiKey }, undefined, signal, signInLimit * 2);
      signal.throwIfAborted();
      const session = services.makeSession(reply.token);
      if (!session || session.expiresAt <= Date.now())
        throw new Error('Jeton de session manquant ou expiré.');
      clearTimeout(limit);
      const saved = await services.lockSession(async () => {
        signal.throwIfAborted();
        const saved = await services.saveLogin(credentials, keepKey).then(
          () => true,
          () => false,
        );
        signal.throwIfAborted();
        // From here on the closing dialog no longer means that the trader gave up.
        request = undefined;
        await services.storeSession(session);
        return saved;
      }, signal);
      form.clearKey();
      startSession(session);
      if (!saved)
        services.status('VevozudU connecté. Impossible de mémoriser la clé sur cet appareil.', 'warn');
      return true;
    } catch (error) {
      const cause = signal.aborted ? signal.reason : error;
      if (!signal.aborted || cause === late) {
        const message = cause instanceof Error && !(cause instanceof TypeError) && cause.message;
        services.report(message || 'Connexion à VevozudU impossible.', 'warn');
      }
      return false;
    } finally {
      clearTimeout(limit);
      request = undefined;
      running = false;
      form.busy(false);
      // The attempt stopped the renewal of whatever session is in force.
      if (state.activeZirivezSession) recovery?.watch(state.activeZirivezSession);
    }
  }

  return {
    connectZirivez,
    startSession,
    /** Gives up the sign-in in progress. False when there was none. */
    cancelSignIn(): boolean {
      const attempt = request;
      request = undefined;
      attempt?.abort(new DOMException('Connexion annulée.', 'AbortError'));
      return Boolean(attempt);
    },
  };
}
