import { failureOf, isRefusedCode, isUnknownRoute, RelayError } from '../../feeds/relays/relay-error';
import {
  askForLoopback,
  ibkrRelayCode,
  ibkrRelaySessionKey,
  isLoopbackAllowed,
} from '../../feeds/relays/relay-http';
import { pause } from '../../shell/abortable';
import { after } from '../../shell/worker-clock';
import type { IbkrAccountsContext } from './accounts';
import type { IbkrRelaySnapshot } from './snapshot';
import { askIbkr, type IbkrProfile, ibkrMessage } from './transport';

const accountsLimit = 15_000;
const step = 750;

/** Fails when a running relay is not the one that the trader asked for. */
function checkIbkrProfile(
  { mode, ordersEnabled }: IbkrRelaySnapshot,
  profile: IbkrProfile | undefined,
): void {
  if (!profile || (mode === profile.mode && ordersEnabled === profile.orders)) return;
  throw new RelayError('Le relais déjà lancé utilise un autre mode TWS ou un accès différent aux ordres.', {
    profileMismatch: true,
  });
}

/**
 * Reads snapshots until one names the trader's accounts: the relay may answer before TWS has delivered them. `active`
 * tells that the answer is still wanted.
 */
async function waitForIbkrAccounts(
  read: LinkServices['read'],
  profile: IbkrProfile | undefined,
  active: () => boolean,
): Promise<IbkrRelaySnapshot> {
  const start = Date.now();
  let problem: unknown;
  while (active()) {
    try {
      const { next, accept } = await read();
      checkIbkrProfile(next, profile);
      if (active()) accept();
      if (active() && next.connected && next.accounts.length) return next;
      problem = new RelayError(
        next.connected
          ? 'TWS connecté, mais aucun compte IBKR n’a encore été reçu. Vérifie l’accès API dans TWS.'
          : 'Relais lancé, mais TWS n’est pas connecté. Ouvre TWS et vérifie le port API Paper / Réel.',
      );
    } catch (error) {
      const { profileMismatch, status } = failureOf(error);
      if (profileMismatch || isRefusedCode(status) || isUnknownRoute(status)) throw error;
      problem = error;
    }
    if (!active()) break;
    const left = start + accountsLimit - Date.now();
    if (left <= 0) throw problem ?? new RelayError('Connexion aux comptes IBKR non confirmée.');
    await pause(Math.min(step, left));
  }
  throw new RelayError('La connexion IBKR a changé pendant la vérification.');
}

/** Reads again and again, in one run at a time. `nextWait` tells how long in ms the next read waits; nothing ends it. */
function createPolls(
  readOnce: (isCurrent: () => boolean) => Promise<void>,
  nextWait: () => number | undefined,
) {
  /** Rises with every new run and every halt: what belongs to an older one is dropped. */
  let generation = 0;
  let cancel = () => {};

  async function run(own: number): Promise<void> {
    cancel();
    const isCurrent = () => own === generation;
    await readOnce(isCurrent);
    // Whoever heard of the change may have begun a new run, whose next read this one would cancel.
    const wait = isCurrent() ? nextWait() : undefined;
    if (wait !== undefined) cancel = after(wait, () => void run(own));
  }

  return {
    /** Begins a new run at once. */
    now: (): void => void run(++generation),
    /** Ends the run. What comes back tells whether none has begun since. */
    halt(): () => boolean {
      cancel();
      const own = ++generation;
      return () => own === generation;
    },
    /** Goes on after a halt. */
    resume(wait: number): void {
      const own = generation;
      cancel = after(wait, () => void run(own));
    },
  };
}

/** How a link to the relay is made. */
interface LinkOptions {
  /** No click of the trader led here. */
  automatic?: boolean;
  profile?: IbkrProfile;
}

/** What a link needs of the client of the accounts. */
interface LinkServices extends Pick<IbkrAccountsContext, 'session' | 'health' | 'changed'> {
  /** An order operation runs: the link stays as it is. */
  isTrading(): boolean;
  /** Reads the accounts. What comes back takes them over. */
  read(): Promise<{ next: IbkrRelaySnapshot; accept(): void }>;
  /** Does so for the account whose turn it is. */
  readNext: LinkServices['read'];
  nextWait(): number | undefined;
  /** The accounts known so far belong to another relay. */
  forget(): void;
}

const firstPoll = 1500;
const busyStep = 250;
const offline = 'TWS ou relais non connecté.';

/** The link to the local IBKR relay: its code, how it is found and how it ends. */
export function createRelayLink(services: LinkServices) {
  const { session, health, changed, isTrading, read, forget } = services;
  const polls = createPolls(readOnce, services.nextWait);
  /** How the link to the relay stands. */
  const link = {
    /** The code under which the relay is asked; empty without one. */
    code: '',
    /** The last request was answered. */
    online: false,
    linking: false,
    stopping: false,
    /** What went wrong or is under way; absent when the snapshot tells how things are. */
    notice: undefined as string | undefined,
    stopNotice: '',
  };
  let sharedCode: string | undefined;
  /** The code that was last to be taken, empty for none. */
  let wantedCode: string | undefined;
  /** An order operation, a link or a stop runs. */
  const isBusy = () => link.linking || link.stopping || isTrading();

  async function readOnce(isWanted: () => boolean): Promise<void> {
    try {
      const { accept } = await services.readNext();
      if (isWanted()) accept();
    } catch (error) {
      if (!isWanted()) return;
      if (isRefusedCode(failureOf(error).status)) link.code = '';
      Object.assign(link, { online: false, notice: ibkrMessage(error) });
      health.set('ibkr', 'disconnected', offline);
      changed();
    }
  }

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
      return await waitForIbkrAccounts(read, profile, isCurrent);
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

  /** Gives why the relay goes on; empty once it ends. */
  async function requestStop(typed: string): Promise<string> {
    if (!(await askForLoopback())) return 'Autorise l’accès au relais local dans Chrome.';
    const stopped = typed || link.code || (await ibkrRelayCode());
    if (!stopped) return 'Colle le code du relais, ou ouvre Arreter-IBKR.cmd depuis le dossier extrait.';
    try {
      const reply = await askIbkr<{ stopping: boolean }>({ path: '/ibkr-stop', body: {}, code: stopped });
      if (reply.stopping !== true) throw new RelayError('');
    } catch (error) {
      const { status } = failureOf(error);
      if (isUnknownRoute(status))
        return 'Ancien relais détecté. Double-clique sur Arreter-IBKR.cmd dans le dossier extrait.';
      return status === 401
        ? 'Code du relais invalide. Colle le code affiché par le relais en cours.'
        : 'Arrêt non confirmé. Utilise Arreter-IBKR.cmd dans le dossier extrait.';
    }
    forgetRelay();
    link.stopNotice = 'Arrêt accepté. Relance Demarrer-IBKR.cmd pour obtenir le prochain code.';
    // Another window may have linked the next relay meanwhile.
    if ((await ibkrRelayCode()) === stopped) await session.remove(ibkrRelaySessionKey);
    return '';
  }

  return {
    status: link as Readonly<typeof link>,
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
        const obstacle = await requestStop(typed.trim());
        if (obstacle) link.stopNotice = obstacle;
        return !obstacle;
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
