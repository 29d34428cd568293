import { failureOf, isRefusedCode, isUnknownRoute, RelayError } from '../../feeds/relays/relay-error';
import {
  askForLoopback,
  ibkrRelayCode,
  ibkrRelaySessionKey,
  isLoopbackAllowed,
} from '../../feeds/relays/relay-http';
import type { StorageArea } from '../../shell/host';
import { after } from '../../shell/worker-clock';
import type { ProviderHealth } from '../provider-health';
import { holdingsOf } from './account/holdings';
import { readSnapshot, type Subject, withEarlierDetails } from './account/read-snapshot';
import { ibkrTradingMessage } from './account/readiness';
import { ibkrAge } from './ages';
import type { IbkrRelaySnapshot } from './snapshot';
import { askIbkr, checkIbkrProfile, type IbkrProfile, ibkrMessage } from './transport';
import { waitForIbkrAccounts } from './wait-for-accounts';

/** What the client of the IBKR accounts needs. */
export interface IbkrAccountsContext {
  session: Pick<StorageArea, 'set' | 'remove'>;
  health: Pick<ProviderHealth, 'set'>;
  /** The dialog of the accounts is open: it wants fresh news. */
  isOpen(): boolean;
  /** Something that the dialog or the panel shows has changed. */
  changed(): void;
}

/** How a link to the relay is made. */
export interface LinkOptions {
  /** No click of the trader led here. */
  automatic?: boolean;
  profile?: IbkrProfile;
}

/** What trading tells the client of itself. */
export interface IbkrTrader {
  /** An order operation runs. */
  isWorking(): boolean;
  /** The account and the instrument of the open ticket. */
  ticket(): Subject;
}

const trading = 800;
const watching = 1500;
const idle = 5000;
const offline = 'TWS ou relais non connecté.';

/**
 * The client of the local IBKR relay: it links the relay by its code, keeps the latest snapshot of the accounts and reads
 * it again and again, also while an order is prepared. It sends no orders.
 */
export function createIbkrAccounts(context: IbkrAccountsContext) {
  const { session, health } = context;
  let code = '';
  let snapshot: IbkrRelaySnapshot | undefined;
  let online = false;
  let readAt = 0;
  /** Rises with every new run of polls, link and stop: what belongs to an older one is dropped. */
  let generation = 0;
  let cancelPoll = () => {};
  let linking = false;
  let stopping = false;
  let pendingCode: string | undefined;
  let sharedCode: string | undefined;
  /** What went wrong or is under way; absent when the snapshot tells how things are. */
  let notice: string | undefined;
  let stopNotice = '';
  let watched: Subject = {};
  /** The other accounts whose limits are enforced. */
  let followers: readonly string[] = [];
  let trader: IbkrTrader | undefined;
  let polls = 0;
  /** Reads are numbered as they begin: answers may overtake each other. */
  let lastRead = 0;
  let acceptedRead = 0;
  /** By account, the last read that began before its last order had been answered. */
  const writtenAt = new Map<string, number>();
  let positionTimes = new Map<string, { side: number; time: number }>();

  const isBusy = () => linking || stopping || trader?.isWorking() === true;

  const ticket = (): Subject => (context.isOpen() && trader?.ticket()) || {};

  async function read(subject: Subject = {}) {
    const account = subject.account ?? ticket().account ?? watched.account;
    const instrument = subject.instrument ?? ticket().instrument ?? watched.instrument;
    const number = ++lastRead;
    const begun = Date.now();
    return { next: await readSnapshot(code, { account, instrument }, snapshot), number, begun };
  }

  /** A read details one account only, and without its detail an account in another currency has no result in dollars. */
  function nextPolled(): string | undefined {
    const ids = [...new Set([watched.account, ticket().account, ...followers])].filter(Boolean);
    return ids[polls++ % ids.length];
  }

  /** Notes since when each position has been on its side; another mode of TWS has other positions. */
  function followPositions({ connected, positionsReady, positions, mode }: IbkrRelaySnapshot): void {
    if (!connected || !positionsReady || !Array.isArray(positions)) return;
    const known = snapshot?.mode === mode ? positionTimes : new Map<string, never>();
    positionTimes = new Map(
      positions.flatMap(({ account, conId, quantity }) => {
        if (!quantity) return [];
        const key = `${account}:${conId}`;
        const side = Math.sign(quantity);
        const before = known.get(key);
        return [[key, before?.side === side ? before : { side, time: Date.now() }]];
      }),
    );
  }

  /** Lets the other readers of the relay use the code once it has proved its connection. */
  function shareCode(): void {
    const shared = code;
    if (sharedCode === shared) return;
    sharedCode = shared;
    session.set({ [ibkrRelaySessionKey]: shared }).catch(() => {
      if (sharedCode === shared) sharedCode = undefined;
    });
  }

  function accept({ next, number, begun }: Awaited<ReturnType<typeof read>>): void {
    if (number < acceptedRead) return;
    acceptedRead = number;
    followPositions(next);
    snapshot = withEarlierDetails(next, snapshot);
    readAt = begun;
    online = true;
    notice = undefined;
    const count = next.accounts.length;
    if (next.connected) health.set('ibkr', count ? 'stable' : 'unstable', `${count} compte(s) confirmé(s).`);
    else health.set('ibkr', 'disconnected', 'Relais joignable, TWS non connecté.');
    if (next.connected) shareCode();
    context.changed();
  }

  function nextWait(): number {
    const { account, instrument } = watched;
    if (!account || !instrument || !online || !snapshot?.connected) return context.isOpen() ? watching : idle;
    const isTrading = [account, ...followers]
      .map(id => holdingsOf(snapshot, id))
      .some(({ positions, orders }) => positions.length || orders.length);
    return isTrading ? trading : watching;
  }

  async function poll(run: number): Promise<void> {
    cancelPoll();
    const update = isBusy() ? undefined : pendingCode;
    if (update) {
      pendingCode = undefined;
      if (update !== code) {
        await connectRelay(update, { automatic: true }).catch(() => {});
        return;
      }
    }
    try {
      const answer = await read({ account: nextPolled() });
      if (run !== generation) return;
      accept(answer);
    } catch (error) {
      if (run !== generation) return;
      online = false;
      if (isRefusedCode(failureOf(error).status)) code = '';
      notice = ibkrMessage(error);
      health.set('ibkr', 'disconnected', offline);
      context.changed();
    }
    // Whoever heard of the change may have begun a new run, whose next poll this one would cancel.
    if (code && run === generation) cancelPoll = after(nextWait(), () => void poll(run));
  }

  /** Begins to poll anew at once. */
  function pollNow(): void {
    if (code && !linking && !stopping) void poll(++generation);
  }

  /** Links the relay that a code belongs to; ends once TWS has named its accounts. */
  async function connectRelay(text: string, { automatic = false, profile }: LinkOptions = {}) {
    const typed = text.trim();
    if (isBusy() || !typed) {
      const refusal = isBusy()
        ? 'Une connexion ou une action IBKR est déjà en cours.'
        : 'Colle le code affiché dans la fenêtre du relais IBKR.';
      // An automatic start has a status line of its own.
      if (!automatic) notice = refusal;
      context.changed();
      throw new RelayError(refusal);
    }
    linking = true;
    stopNotice = '';
    let run = generation;
    try {
      if (!(await (automatic ? isLoopbackAllowed() : askForLoopback())))
        throw new RelayError(
          'Autorise l’accès au relais local dans Chrome avec « Connecter » ou « Connexion automatique IBKR ».',
        );
      cancelPoll();
      run = ++generation;
      // Whoever reads the relay's prices links it again after a failure: the accounts then stay, as offline.
      if (code !== typed) snapshot = undefined;
      code = typed;
      online = false;
      notice = 'Connexion au relais IBKR…';
      health.set('ibkr', 'disconnected', offline);
      context.changed();
      const isCurrent = () => run === generation && code === typed;
      return await waitForIbkrAccounts(async () => {
        const answer = await read();
        checkIbkrProfile(answer.next, profile);
        if (isCurrent()) accept(answer);
        return answer.next;
      }, isCurrent);
    } catch (error) {
      const { profileMismatch, status } = failureOf(error);
      if (run === generation) {
        if (profileMismatch || isRefusedCode(status)) code = '';
        notice = ibkrMessage(error);
      }
      throw error;
    } finally {
      linking = false;
      if (run === generation && code) cancelPoll = after(watching, () => void poll(run));
      context.changed();
    }
  }

  /** Ends the relay program; `typed` is the code in the form that asked for it. */
  async function stopRelay(typed: string): Promise<boolean> {
    if (isBusy()) {
      stopNotice = 'Attends la fin de l’action IBKR en cours.';
      context.changed();
      return false;
    }
    stopping = true;
    cancelPoll();
    generation++;
    stopNotice = 'Arrêt du relais IBKR…';
    context.changed();
    let stopped = false;
    try {
      stopped = await requestStop(typed.trim());
    } finally {
      stopping = false;
      context.changed();
      pollNow();
    }
    return stopped;
  }

  async function requestStop(typed: string): Promise<boolean> {
    if (!(await askForLoopback())) {
      stopNotice = 'Autorise l’accès au relais local dans Chrome.';
      return false;
    }
    const stopped = typed || code || (await ibkrRelayCode());
    if (!stopped) {
      stopNotice = 'Colle le code du relais, ou ouvre Arreter-IBKR.cmd depuis le dossier extrait.';
      return false;
    }
    try {
      const reply = await askIbkr<{ stopping: boolean }>({ path: '/ibkr-stop', body: {}, code: stopped });
      if (reply.stopping !== true) throw new RelayError('');
    } catch (error) {
      const { status } = failureOf(error);
      if (isUnknownRoute(status))
        stopNotice = 'Ancien relais détecté. Double-clique sur Arreter-IBKR.cmd dans le dossier extrait.';
      else if (status === 401)
        stopNotice = 'Code du relais invalide. Colle le code affiché par le relais en cours.';
      else stopNotice = 'Arrêt non confirmé. Utilise Arreter-IBKR.cmd dans le dossier extrait.';
      return false;
    }
    code = '';
    sharedCode = snapshot = undefined;
    online = false;
    notice = 'Relais IBKR déconnecté.';
    stopNotice = 'Arrêt accepté. Relance Demarrer-IBKR.cmd pour obtenir le prochain code.';
    health.set('ibkr', 'disconnected', offline);
    // Another window may have linked the next relay meanwhile.
    if ((await ibkrRelayCode()) === stopped) await session.remove(ibkrRelaySessionKey);
    return true;
  }

  /** Reads and accepts a snapshot now. Gives the newest one, which may be of a later read. */
  async function syncSnapshot(account?: string, executionSymbol?: string): Promise<IbkrRelaySnapshot> {
    const asked = code;
    const answer = await read({ account, instrument: executionSymbol });
    if (code !== asked) throw new RelayError('La connexion IBKR a changé pendant la vérification.');
    accept(answer);
    return snapshot ?? answer.next;
  }

  const canTrade = (account: string | undefined): boolean =>
    account !== undefined &&
    Date.now() - readAt < ibkrAge.snapshot &&
    !ibkrTradingMessage(snapshot, account, online) &&
    snapshot!.accounts.includes(account);

  return {
    syncSnapshot,
    canTrade,
    tradeMessage: (account: string | undefined) => ibkrTradingMessage(snapshot, account, online),
    /** The snapshot is recent and knows of every order that this window sent for the account. */
    isFresh: (account: string): boolean =>
      canTrade(account) &&
      Date.now() - readAt <= ibkrAge.directSnapshot &&
      acceptedRead > (writtenAt.get(account) ?? 0),
    /** An order of the account has been answered, or never will be. */
    written: (account: string): void => void writtenAt.set(account, lastRead),
    isBusy,
    setTrader(given: IbkrTrader): void {
      trader = given;
    },
    /** The accounts, and how far they can be reached. */
    summary: () => ({
      accounts: snapshot?.accounts ?? [],
      mode: snapshot?.mode,
      connected: online && snapshot?.connected === true,
      ordersEnabled: snapshot?.ordersEnabled === true && !snapshot.twsReadOnly,
    }),
    connectRelay,
    stopRelay,
    pollNow,
    /** Links the relay whose code this browser session still holds; nothing when there is none or a link exists. */
    async restoreRelay(profile?: IbkrProfile): Promise<IbkrRelaySnapshot | undefined> {
      const isIdle = () => !code && !isBusy();
      if (!isIdle() || !(await isLoopbackAllowed())) return undefined;
      const stored = await ibkrRelayCode();
      return stored && isIdle() ? connectRelay(stored, { automatic: true, profile }) : undefined;
    },
    /** Links the relay anew after it got another code. */
    async relinkUpdatedRelay(next: string): Promise<void> {
      if (!next || next === code) return;
      if (isBusy()) pendingCode = next;
      else await connectRelay(next, { automatic: true });
    },
    /** Tells which account trades on the chart, which instrument it shows, and which accounts are linked. */
    watchAccount(account?: string, instrument?: string, linked: readonly string[] = []): void {
      followers = linked;
      if (watched.account === account && watched.instrument === instrument) return;
      watched = { account, instrument };
      polls = 0;
      pollNow();
    },
    /** Since when the open position of a contract has been on its side. */
    positionTime: (account: string, conId: number) => positionTimes.get(`${account}:${conId}`)?.time,
    /** The last snapshot, whether or not the relay still answers. */
    snapshot: () => snapshot,
    status: () => ({ code, online, readAt, linking, stopping, notice, stopNotice }),
  };
}

export type IbkrAccounts = ReturnType<typeof createIbkrAccounts>;
