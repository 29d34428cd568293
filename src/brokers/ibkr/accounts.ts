import { RelayError } from '../../feeds/relays/relay-error';
import type { StorageArea } from '../../shell/host';
import { steadyNow } from '../../shell/steady-clock';
import type { ProviderHealth } from '../provider-health';
import { holdingsOf } from './account/holdings';
import { ibkrTradingMessage } from './account/readiness';
import { createAccountReads, type Subject } from './account/reads';
import { createRelayLink } from './relay-link';
import { type IbkrRelaySnapshot, isListed } from './snapshot';
import { ibkrEvery, ibkrLate } from './times';

/** What the client of the IBKR accounts needs. */
export interface IbkrAccountsContext {
  session: Pick<StorageArea, 'set' | 'remove' | 'onChanged'>;
  health: Pick<ProviderHealth, 'set'>;
  /** The dialog of the accounts is open: it wants fresh news. */
  isOpen(): boolean;
  /** Something that the dialog or the panel shows has changed. */
  changed(): void;
}

/** What trading tells the client of itself. */
export interface IbkrTrader {
  /** An order operation runs. */
  isWorking(): boolean;
  /** The account and the instrument of the open ticket. */
  ticket(): Subject;
}

/**
 * The client of the local IBKR relay: it keeps the latest snapshot of the accounts and reads it again and again, also
 * while an order is prepared. It sends no orders.
 */
export function createIbkrAccounts(context: IbkrAccountsContext) {
  let watched: Subject = {};
  /** The other accounts whose limits are enforced. */
  let followers: readonly string[] = [];
  let trader: IbkrTrader | undefined;
  let turns = 0;
  const { read: readNow, forget, isRecent, ...reads } = createAccountReads();
  const link = createRelayLink({
    ...context,
    read,
    readNext: () => read({ account: nextPolled() }),
    nextWait,
    forget,
    isTrading: () => trader?.isWorking() === true,
  });

  const ticket = (): Subject => (context.isOpen() && trader?.ticket()) || {};

  async function read(subject: Subject = {}) {
    const account = subject.account ?? ticket().account ?? watched.account;
    const instrument = subject.instrument ?? ticket().instrument ?? watched.instrument;
    const { next, take } = await readNow(link.status.code, { account, instrument });
    return { next, accept: () => void (take() && link.reached(next)) };
  }

  /** A read details one account only, and without its detail an account in another currency has no result in dollars. */
  function nextPolled(): string | undefined {
    const ids = [...new Set([watched.account, ticket().account, ...followers])].filter(Boolean);
    return ids[turns++ % ids.length];
  }

  function nextWait(): number | undefined {
    const { code, online } = link.status;
    const { account, instrument } = watched;
    const snapshot = reads.snapshot();
    if (!code) return undefined;
    if (!account || !instrument || !online || !snapshot?.connected)
      return context.isOpen() ? ibkrEvery.watching : ibkrEvery.idle;
    const isTrading = [account, ...followers]
      .map(id => holdingsOf(snapshot, id))
      .some(({ positions, orders }) => positions.length || orders.length);
    return isTrading ? ibkrEvery.trading : ibkrEvery.watching;
  }

  /** Reads and accepts a snapshot now. Gives the newest one, which may be of a later read. */
  async function syncSnapshot(account?: string, executionSymbol?: string): Promise<IbkrRelaySnapshot> {
    const { code } = link.status;
    const { next, accept } = await read({ account, instrument: executionSymbol });
    if (link.status.code !== code)
      throw new RelayError('La connexion IBKR a changé pendant la vérification.');
    accept();
    return reads.snapshot() ?? next;
  }

  const tradeMessage = (account: string | undefined) =>
    ibkrTradingMessage(reads.snapshot(), account, link.status.online);

  /** The relay is linked, but doesn't tell what an account holds. */
  function isUnread(account: string): boolean {
    const wait = nextWait();
    if (wait === undefined) return false;
    const isLate = !reads.isReadSince(steadyNow() - wait - ibkrLate.read, account);
    return isLate || !link.status.online;
  }

  const canTrade = (account: string | undefined): boolean =>
    account !== undefined && isRecent() && !tradeMessage(account) && isListed(reads.snapshot(), account);

  return {
    ...reads,
    syncSnapshot,
    canTrade,
    isUnread,
    tradeMessage,
    /** The snapshot is recent and knows of every order that this window sent for the account. */
    isFresh: (account: string): boolean => canTrade(account) && reads.isFresh(account),
    isBusy: link.isBusy,
    setTrader(given: IbkrTrader): void {
      trader = given;
    },
    /** The accounts, and how far they can be reached. */
    summary() {
      const snapshot = reads.snapshot();
      return {
        accounts: snapshot?.accounts ?? [],
        mode: snapshot?.mode,
        connected: link.status.online && snapshot?.connected === true,
        ordersEnabled: snapshot?.ordersEnabled === true && !snapshot.twsReadOnly,
      };
    },
    connectRelay: link.connect,
    stopRelay: link.stop,
    restoreRelay: link.restore,
    /** Begins to read anew at once. */
    pollNow: link.pollNow,
    /** Tells which account trades on the chart, which instrument it shows, and which accounts are linked. */
    watchAccount(account?: string, instrument?: string, linked: readonly string[] = []): void {
      followers = linked;
      if (watched.account === account && watched.instrument === instrument) return;
      watched = { account, instrument };
      turns = 0;
      link.pollNow();
    },
    status: () => link.status,
  };
}

/** The client of the IBKR accounts. */
export type IbkrAccounts = ReturnType<typeof createIbkrAccounts>;
