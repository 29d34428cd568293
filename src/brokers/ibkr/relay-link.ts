import { failureOf, isRefusedCode, isUnknownRoute, RelayError } from '../../feeds/relays/relay-error';
import {
  askForLoopback,
  ibkrRelayCode,
  ibkrRelaySessionKey,
  isLoopbackAllowed,
} from '../../feeds/relays/relay-http';
import { pause } from '../../shell/abortable';
import type { Polls } from './account/polls';
import type { IbkrAccountsContext } from './accounts';
import type { IbkrRelaySnapshot } from './snapshot';
import { askIbkr, checkIbkrProfile, type IbkrProfile, ibkrMessage } from './transport';
import { waitForIbkrAccounts } from './wait-for-accounts';

/** How a link to the relay is made. */
export interface LinkOptions {
  /** No click of the trader led here. */
  automatic?: boolean;
  profile?: IbkrProfile;
}

/** How the link to the relay stands. */
export interface LinkStatus {
  /** The code under which the relay is asked; empty without one. */
  code: string;
  /** The last request was answered. */
  online: boolean;
  linking: boolean;
  stopping: boolean;
  /** What went wrong or is under way; absent when the snapshot tells how things are. */
  notice?: string;
  stopNotice: string;
}

/** What a link needs of the client of the accounts. */
export interface LinkServices extends Pick<IbkrAccountsContext, 'session' | 'health' | 'changed'> {
  /** An order operation runs: the link stays as it is. */
  isTrading(): boolean;
  polls: Pick<Polls, 'halt' | 'resume' | 'now'>;
  /** Reads the accounts. What comes back takes them over. */
  read(): Promise<{ next: IbkrRelaySnapshot; accept(): void }>;
  /** The accounts known so far belong to another relay. */
  forget(): void;
}

const firstPoll = 1500;
const busyStep = 250;
const offline = 'TWS ou relais non connecté.';

/** The link to the local IBKR relay: its code, how it is found and how it ends. */
export function createRelayLink(services: LinkServices) {
  const { session, health, changed, isTrading, polls, read, forget } = services;
  const link: LinkStatus = { code: '', online: false, linking: false, stopping: false, stopNotice: '' };
  let sharedCode: string | undefined;
  /** The code that was last to be taken, empty for none. */
  let wantedCode: string | undefined;
  /** An order operation, a link or a stop runs. */
  const isBusy = () => link.linking || link.stopping || isTrading();

  function pollNow(): void {
    if (link.code && !link.linking && !link.stopping) polls.now();
  }

  /** Lets the other readers of the relay use the code once it has proved its connection. */
  function shareCode(): void {
    const shared = link.code;
    if (sharedCode === shared) return;
    sharedCode = shared;
    session.set({ [ibkrRelaySessionKey]: shared }).catch(() => {
      if (sharedCode === shared) sharedCode = undefined;
    });
  }

  /** Links the relay that a code belongs to; ends once TWS has named its accounts. */
  async function connect(text: string, { automatic = false, profile }: LinkOptions = {}) {
    const typed = text.trim();
    if (isBusy() || !typed) {
      const refusal = isBusy()
        ? 'Une connexion ou une action IBKR est déjà en cours.'
        : 'Colle le code affiché dans la fenêtre du relais IBKR.';
      // An automatic start has a status line of its own.
      if (!automatic) link.notice = refusal;
      changed();
      throw new RelayError(refusal);
    }
    Object.assign(link, { linking: true, stopNotice: '' });
    let isLatest: (() => boolean) | undefined;
    try {
      if (!(await (automatic ? isLoopbackAllowed() : askForLoopback())))
        throw new RelayError(
          'Autorise l’accès au relais local dans Chrome avec « Connecter » ou « Connexion automatique IBKR ».',
        );
      isLatest = polls.halt();
      // The accounts stay, as offline, until the relay names its own: a position may be open there.
      Object.assign(link, { code: typed, online: false, notice: 'Connexion au relais IBKR…' });
      health.set('ibkr', 'disconnected', offline);
      changed();
      const isCurrent = () => isLatest!() && link.code === typed;
      return await waitForIbkrAccounts(async () => {
        const { next, accept } = await read();
        checkIbkrProfile(next, profile);
        if (isCurrent()) accept();
        return next;
      }, isCurrent);
    } catch (error) {
      const { profileMismatch, status } = failureOf(error);
      if (!isLatest || isLatest()) {
        if (profileMismatch || isRefusedCode(status)) link.code = '';
        link.notice = ibkrMessage(error);
      }
      throw error;
    } finally {
      link.linking = false;
      if (isLatest?.() && link.code) polls.resume(firstPoll);
      changed();
    }
  }

  /** The trader has stopped the relay. */
  function forgetRelay(): void {
    sharedCode = undefined;
    forget();
    Object.assign(link, { code: '', online: false, notice: 'Relais IBKR déconnecté.' });
    health.set('ibkr', 'disconnected', offline);
  }

  /** Takes another code, or none once the relay was stopped; while an order runs, as soon as that is over. */
  async function relink(next: string): Promise<void> {
    wantedCode = next;
    while (next !== link.code && isBusy()) await pause(busyStep);
    if (next === link.code || next !== wantedCode) return;
    if (next) await connect(next, { automatic: true });
    else {
      polls.halt();
      forgetRelay();
      changed();
    }
  }
  session.onChanged.addListener(({ [ibkrRelaySessionKey]: change }) => {
    // Whichever window links or stops the relay does it for all.
    if (change) void relink(typeof change.newValue === 'string' ? change.newValue : '').catch(() => {});
  });

  async function requestStop(typed: string): Promise<boolean> {
    if (!(await askForLoopback())) {
      link.stopNotice = 'Autorise l’accès au relais local dans Chrome.';
      return false;
    }
    const stopped = typed || link.code || (await ibkrRelayCode());
    if (!stopped) {
      link.stopNotice = 'Colle le code du relais, ou ouvre Arreter-IBKR.cmd depuis le dossier extrait.';
      return false;
    }
    try {
      const reply = await askIbkr<{ stopping: boolean }>({ path: '/ibkr-stop', body: {}, code: stopped });
      if (reply.stopping !== true) throw new RelayError('');
    } catch (error) {
      const { status } = failureOf(error);
      if (isUnknownRoute(status))
        link.stopNotice =
          'Ancien relais détecté. Double-clique sur Arreter-IBKR.cmd dans le dossier extrait.';
      else if (status === 401)
        link.stopNotice = 'Code du relais invalide. Colle le code affiché par le relais en cours.';
      else link.stopNotice = 'Arrêt non confirmé. Utilise Arreter-IBKR.cmd dans le dossier extrait.';
      return false;
    }
    forgetRelay();
    link.stopNotice = 'Arrêt accepté. Relance Demarrer-IBKR.cmd pour obtenir le prochain code.';
    // Another window may have linked the next relay meanwhile.
    if ((await ibkrRelayCode()) === stopped) await session.remove(ibkrRelaySessionKey);
    return true;
  }

  return {
    status: link as Readonly<LinkStatus>,
    isBusy,
    pollNow,
    connect,
    /** The relay has answered. */
    reached({ connected, accounts: { length } }: IbkrRelaySnapshot): void {
      Object.assign(link, { online: true, notice: undefined });
      if (connected) {
        health.set('ibkr', length ? 'stable' : 'unstable', `${length} compte(s) confirmé(s).`);
        shareCode();
      } else health.set('ibkr', 'disconnected', 'Relais joignable, TWS non connecté.');
      changed();
    },
    /** The relay hasn't answered, or has refused the code. */
    lost(error: unknown): void {
      if (isRefusedCode(failureOf(error).status)) link.code = '';
      Object.assign(link, { online: false, notice: ibkrMessage(error) });
      health.set('ibkr', 'disconnected', offline);
      changed();
    },
    /** Ends the relay program; `typed` is the code in the form that asked for it. */
    async stop(typed: string): Promise<boolean> {
      if (isBusy()) {
        link.stopNotice = 'Attends la fin de l’action IBKR en cours.';
        changed();
        return false;
      }
      polls.halt();
      Object.assign(link, { stopping: true, stopNotice: 'Arrêt du relais IBKR…' });
      changed();
      try {
        return await requestStop(typed.trim());
      } finally {
        link.stopping = false;
        changed();
        pollNow();
      }
    },
    /** Links the relay whose code this browser session still holds; nothing when there is none or a link exists. */
    async restore(profile?: IbkrProfile): Promise<IbkrRelaySnapshot | undefined> {
      const isIdle = () => !link.code && !isBusy();
      if (!isIdle() || !(await isLoopbackAllowed())) return undefined;
      const stored = await ibkrRelayCode();
      return stored && isIdle() ? connect(stored, { automatic: true, profile }) : undefined;
    },
  };
}
