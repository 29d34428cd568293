import type { ProviderHealth } from '../brokers/provider-health';
import type { FeedKey } from '../feeds/types';
import type { StorageArea } from '../shell/host';
import { $ } from '../shell/lookup';
import type { StatusTone } from '../shell/status-tone';
import type { ZirivezLoginStore } from './login-store';
import type { SessionRecovery } from './session-recovery';
import type { SignInForm } from './sign-in/form';
import type { ZirivezSession } from './types';
import type { ZirivezAccounts } from './zirivez-accounts';
import { withZirivezSessionLock, zirivezSessionKey } from './zirivez-session';

/** What the connection controls work on. */
export interface ConnectionServices {
  state: {
    token?: string;
    activeZirivezSession?: ZirivezSession;
    readonly selectedChartFeed: FeedKey;
    readonly providerHealth?: ProviderHealth;
  };
  /** This window offers no sign-in of its own. */
  followsOnly: boolean;
  sessionArea: Pick<StorageArea, 'remove'>;
  store: Pick<ZirivezLoginStore, 'pause' | 'read'>;
  form: Pick<SignInForm, 'prefillLogin' | 'reportZirivezLogin'>;
  accounts: Pick<ZirivezAccounts, 'clearAccounts'>;
  recovery?: Pick<SessionRecovery, 'stop'>;
  cancelSignIn(): void;
  /** Without a session it leaves the VevozudU chart empty. */
  loadMarket(): void;
  status(message: string, tone?: StatusTone): void;
}

/** The buttons that open and end the connection to VevozudU, and what its end does to the panel. */
export function createZirivezConnection(services: ConnectionServices) {
  const { state, form, followsOnly } = services;
  const open = $<HTMLButtonElement>('open-zirivez-accounts')!;
  const close = $<HTMLButtonElement>('disconnect')!;
  let reconnecting = false;

  function syncZirivezConnectionControls(): void {
    open.hidden = followsOnly;
    open.textContent = state.token ? 'Comptes VevozudU' : 'Connecter VevozudU';
    open.setAttribute('aria-controls', state.token ? 'zirivez-accounts-dialog' : 'zirivez-login-dialog');
    close.hidden = followsOnly || !(state.token || reconnecting);
  }

  /** Clears what the ended session left in this window and says why. */
  function resetZirivezWorkspace(message: string, tone: StatusTone = 'warn'): void {
    state.activeZirivezSession = undefined;
    state.token = undefined;
    state.providerHealth?.set('zirivez', 'disconnected', 'Session VevozudU déconnectée.');
    services.accounts.clearAccounts();
    if (state.selectedChartFeed === 'zirivez') services.loadMarket();
    syncZirivezConnectionControls();
    form.reportZirivezLogin(message, tone);
  }

  return {
    syncZirivezConnectionControls,
    resetZirivezWorkspace,
    /** While a renewal is under way the trader can still call it off. */
    setReconnecting(active: boolean): void {
      reconnecting = active;
      syncZirivezConnectionControls();
    },
    /** Ends the session in all windows; nothing signs in again until the trader does. */
    async disconnect(message: string): Promise<void> {
      services.recovery?.stop();
      services.cancelSignIn();
      resetZirivezWorkspace(message, '');
      try {
        try {
          await services.store.pause();
        } finally {
          // A session left behind would sign the trader in again at the next start.
          await withZirivezSessionLock(() => services.sessionArea.remove(zirivezSessionKey));
        }
        const login = await services.store.read();
        if (!state.token) form.prefillLogin(login);
      } catch {
        services.status('Impossible de restaurer les identifiants mémorisés.', 'warn');
      }
    },
  };
}
