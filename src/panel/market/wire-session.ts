import { askForFirstMarket } from '../../feeds/first-market';
import { createSignIn } from '../../feeds/zirivez/sign-in';
import { post } from '../../feeds/zirivez/zirivez-rest';
import { $ } from '../../shell/lookup';
import { fieldsOf } from '../../shell/values/records';
import { after } from '../../shell/worker-clock';
import { createZirivezLoginStore } from '../../trading/login-store';
import { createZirivezSessionRecovery } from '../../trading/session-recovery';
import { createSignInForm } from '../../trading/sign-in/form';
import type { SavedLogin, ZirivezSession } from '../../trading/types';
import { createZirivezAccounts } from '../../trading/zirivez-accounts';
import { createZirivezConnection } from '../../trading/zirivez-connection';
import {
  makeZirivezSession,
  normalizeZirivezSession,
  withZirivezSessionLock,
  zirivezSessionKey,
} from '../../trading/zirivez-session';
import { expiredZirivezStatus, offlineWorkspaceStatus, type Panel } from '../panel';
import { depart } from '../trading/depart';

const renewalLimit = 20_000;

/** How long in ms the remembered sign-in has before the chart asks the trader for his. */
const firstSignInTime = 3000;

declare module '../panel' {
  interface Panel {
    /** The VevozudU session of this window. */
    zirivez?: ReturnType<typeof createSession>;
  }
}

/** Connects the sign-in, the accounts and the renewal of the VevozudU session to the panel. */
export function wireSession(panel: Panel): void {
  panel.zirivez = createSession(panel, () => void panel.live?.loadMarket());
  // Read with the settings, for the first connection to fall back on.
  panel.settings.add({ name: 'saved login', keys: ['savedLogin'], restore() {} });
}

function createSession(panel: Panel, loadMarket: () => void) {
  const { mode } = panel;
  const followsOnly = mode.embedded || Boolean(mode.detached);
  const loginDialog = $<HTMLDialogElement>('zirivez-login-dialog')!;
  const status: Panel['status'] = (message, tone) => panel.status(message, tone);
  /** A session that the trader has signed in for says so to the other windows. */
  const storeSession = (session: ZirivezSession & { byHand?: true }) =>
    panel.session.set({ [zirivezSessionKey]: session });
  const storedSession = async () => (await panel.session.get(zirivezSessionKey))[zirivezSessionKey];

  const syncTrading = () => panel.trading?.desk.syncZirivezTrading();

  /** There is no market yet that a session could fill. */
  let isAhead = false;
  let isSignedInAhead = false;

  const store = createZirivezLoginStore(panel.local);
  const form = createSignInForm(store, status);
  const accounts = createZirivezAccounts(panel, rejectZirivezSession, syncTrading);
  const report = form.reportZirivezLogin;

  // Renewals run under a lock that all windows wait for, so a reply that never ends must not hold it.
  const limited = (signal: AbortSignal) => AbortSignal.any([signal, AbortSignal.timeout(renewalLimit)]);
  const recovery = followsOnly
    ? undefined
    : createZirivezSessionRecovery({
        storedSession,
        allowReconnect: store.canReconnect,
        credentials: store.read,
        validate: async (token, signal) =>
          (await post('/Auth/validate', {}, token, limited(signal))).newToken,
        signIn: async (login, signal) =>
          (await post('/Auth/loginKey', login, undefined, limited(signal))).token,
        persist: storeSession,
        connected(session) {
          if (!isAhead) return signIn.startSession(session);
          isSignedInAhead = true;
          void askForMarket(session);
        },
        activity: active => connection.setReconnecting(active),
        unavailable(token) {
          if (token === panel.token) endSession();
        },
        retrying(error, delay) {
          if (panel.token) return;
          if (delay) {
            panel.providerHealth?.set('zirivez', 'unstable', 'Reconnexion automatique…');
            report(
              `Connexion VevozudU interrompue. Nouvelle tentative dans ${Math.ceil(delay / 1000)} s.`,
              'warn',
            );
          } else report((error instanceof Error && error.message) || expiredZirivezStatus, 'warn');
        },
      });

  const signIn = createSignIn({
    state: panel,
    form,
    makeSession: makeZirivezSession,
    normalizeSession: normalizeZirivezSession,
    lockSession: withZirivezSessionLock,
    storeSession: session => storeSession({ ...session, byHand: true }),
    saveLogin: (credentials, rememberKey) => store.save(credentials, { rememberKey }),
    recovery,
    rejectSession: rejectZirivezSession,
    report,
    status,
    sessionStarted() {
      accounts.cancelAccounts();
      report('');
      loginDialog.close();
      connection.syncZirivezConnectionControls();
      syncTrading();
      void accounts.loadZirivezAccounts();
    },
    loadMarket,
  });

  const connection = createZirivezConnection({
    state: panel,
    followsOnly,
    sessionArea: panel.session,
    store,
    form,
    accounts,
    recovery,
    cancelSignIn: signIn.cancelSignIn,
    loadMarket,
    status,
  });

  /**
   * Answers a 401 of VevozudU. Give the token of the refused request: a late answer for an old token must not end the
   * session that came after it.
   */
  function rejectZirivezSession(token: string): void {
    if (token !== panel.token) return;
    if (recovery) void recovery.reject(token);
    else endSession();
  }

  function endSession(): void {
    connection.resetZirivezWorkspace(expiredZirivezStatus);
    if (!followsOnly) void fillForm();
  }

  /** Shows what the trader has chosen about his key, maybe in another window: his next sign-in stores it again. */
  async function fillForm(savedLogin?: SavedLogin): Promise<void> {
    const login = await store.read().catch(() => savedLogin);
    if (login && !panel.token) form.prefillLogin(login);
  }

  /** Asks the trader to sign in, where this window can. */
  function openZirivezLogin(): void {
    if (mode.embedded)
      status('Connecte VevozudU dans l’extension Quorvantelis, puis rouvre le graphique.', 'warn');
    else if (!panel.token && !mode.detached && !loginDialog.open) loginDialog.showModal();
  }

  $('login')!.addEventListener('submit', event => {
    event.preventDefault();
    if (mode.embedded) return;
    panel.trading?.desk.signedInByHand();
    void signIn.connectZirivez(form.credentials());
  });
  $('close-zirivez-login')!.addEventListener('click', () => loginDialog.close());
  loginDialog.addEventListener('close', () => {
    // A session that another window brought closes the dialog too.
    if (!signIn.cancelSignIn() || panel.token) return;
    report('');
    status(offlineWorkspaceStatus);
  });
  $('open-zirivez-accounts')!.addEventListener('click', () => {
    if (panel.token) accounts.openAccounts();
    else openZirivezLogin();
  });
  $('disconnect')!.addEventListener('click', () => {
    if (mode.embedded) return;
    depart(panel, 'disconnect', () => {
      void connection.disconnect(`VevozudU déconnecté. ${offlineWorkspaceStatus}`);
      panel.trading?.desk.disconnected();
    });
  });

  /** Takes over what other windows do with the session, and keeps the renewal in step with the network and page. */
  function followSession(): void {
    if (mode.detached) return;
    const workspace = document.querySelector<HTMLElement>('[data-platform-workspace]');
    panel.session.onChanged.addListener(({ [zirivezSessionKey]: change }) => {
      if (!change || workspace?.hidden) return;
      if (fieldsOf(change.newValue).byHand) panel.trading?.desk.signedInByHand();
      const session = normalizeZirivezSession(change.newValue);
      if (session && session.expiresAt > Date.now()) return signIn.startSession(session);
      const ended = normalizeZirivezSession(change.oldValue);
      if (!panel.token || ended?.token !== panel.token) return;
      recovery?.stop();
      endSession();
      // Only the trader takes a session away; one that has ended by itself stays until the next.
      if (change.newValue === undefined) panel.trading?.desk.disconnected();
    });
    if (!recovery) return;
    addEventListener('online', () => void recovery.resume());
    panel.onPageHide('session renewal', recovery.stop);
    addEventListener('pageshow', ({ persisted }) => {
      if (!persisted) return;
      recovery.watch(panel.activeZirivezSession);
      void recovery.resume();
    });
  }

  /**
   * Signs in while the rest of the panel is built, and asks for what its chart will show. The session itself starts with
   * `firstConnection`, which reads it where the renewal has stored it for all windows.
   */
  async function connectAhead(): Promise<void> {
    if (!recovery) return;
    isAhead = true;
    const session = normalizeZirivezSession(await storedSession());
    if (!isAhead) return;
    if (session && session.expiresAt > Date.now()) return askForMarket(session);
    recovery.watch(session);
    await recovery.resume();
  }

  async function askForMarket({ token }: ZirivezSession): Promise<void> {
    const { chartDataFeed, symbol, chartFrame } = await panel.local.get([
      'chartDataFeed',
      'symbol',
      'chartFrame',
    ]);
    if (chartDataFeed && chartDataFeed !== 'zirivez') return;
    const contract = typeof symbol === 'string' && symbol ? symbol : panel.preferredContract;
    // The market asks again for what fails here.
    await askForFirstMarket(token, { contract, unit: chartFrame }).catch(() => {});
  }

  /**
   * Starts the session that was stored, or loads the market without one while the remembered sign-in brings a new
   * session. `savedLogin` is the sign-in as the settings hold it, for when its own store can't be read.
   */
  async function firstConnection(stored: unknown, savedLogin?: unknown): Promise<void> {
    isAhead = false;
    after(firstSignInTime, endFirstSignIn);
    // The store knows whether the trader has signed out since, in another window.
    const session = normalizeZirivezSession(isSignedInAhead ? await storedSession() : stored);
    if (session && session.expiresAt > Date.now()) return signIn.startSession(session);
    if (panel.token) return;
    loadMarket();
    if (mode.embedded) return openZirivezLogin();
    await fillForm(savedLogin as SavedLogin | undefined);
    if (panel.token) return;
    recovery?.watch(session);
    void recovery?.resume()?.then(endFirstSignIn);
  }

  let isFirstSignIn = true;

  function endFirstSignIn(): void {
    if (!isFirstSignIn) return;
    isFirstSignIn = false;
    panel.scheduleChartRender();
  }

  return {
    /** The page has just opened and may still sign in by itself. */
    isSigningIn: () => isFirstSignIn,
    startSession: signIn.startSession,
    openZirivezLogin,
    rejectZirivezSession,
    followSession,
    connectAhead,
    firstConnection,
    syncZirivezConnectionControls: connection.syncZirivezConnectionControls,
  };
}
