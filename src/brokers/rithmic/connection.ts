import type { ChartFeedReply } from '../../feeds/relays/feed-reply';
import { failureOf, isRefusedCode, RelayError } from '../../feeds/relays/relay-error';
import { isLoopbackAllowed } from '../../feeds/relays/relay-http';
import type { Bar } from '../../market-time/types';
import type { StorageArea } from '../../shell/host';
import { every } from '../../shell/worker-clock';
import { rithmicKey } from '../../trading/accounts/account-key';
import type { ProviderHealth } from '../provider-health';
import { checkMinuteSpan, readMinutes } from './minutes';
import {
  askRithmic,
  firstRithmicPort,
  isRithmicPort,
  newTicket,
  openRelay,
  pendingNotice,
  type RithmicAccountRow,
  type RithmicRelay,
  readAccounts,
  rithmicMessage,
  takesOrders,
} from './relay';
import type { RithmicAccountReply, RithmicAction, RithmicFillRow, RithmicOrderRow } from './rows';

/** One account of all connected relays. */
export interface RithmicAccount extends RithmicAccountRow {
  /** Names the account in the whole system. */
  key: string;
  system: string;
  port: number;
  /** Its relay takes orders of this panel. */
  trading: boolean;
  label: string;
}

/** What the Rithmic connection needs. */
export interface RithmicContext {
  session: Pick<StorageArea, 'get' | 'set'>;
  health: Pick<ProviderHealth, 'set' | 'failed'>;
  /** Something that the dialog shows has changed. */
  changed(): void;
  /** The accounts or the chosen relay are others. */
  accountsChanged?(): void;
  /** Links a relay through the desktop connector. */
  ensureRelay?(options: { force: boolean }): Promise<void>;
}

const checkEvery = 15_000;
const registryKey = 'rithmicRelays';
const legacyKey = 'rithmicRelayCode';

interface StoredRegistry {
  connections?: ({ port?: unknown; code?: unknown } | null)[];
  selected?: number;
}

const isSameAccounts = (first: RithmicRelay, second: RithmicRelay) =>
  first.ordersEnabled === second.ordersEnabled &&
  first.tradingSchema === second.tradingSchema &&
  first.accounts.length === second.accounts.length &&
  first.accounts.every(({ id, name, currency }, index) => {
    const other = second.accounts[index];
    return id === other.id && name === other.name && currency === other.currency;
  });

/** The connected Rithmic relays and the requests that go through them. */
export function createRithmicConnection(context: RithmicContext) {
  const { session, health } = context;
  const relays = new Map<number, RithmicRelay>();
  const checks = new Map<RithmicRelay, Promise<boolean>>();
  let selectedPort: number | undefined;
  let connecting = false;
  let submitting = false;
  const isBusy = () => connecting || submitting;
  let notice: string | undefined;

  const selected = () => relays.get(selectedPort!) ?? relays.values().next().value;

  function remember(): void {
    const connections = Array.from(relays.values(), ({ port, code }) => ({ port, code }));
    session.set({ [registryKey]: { connections, selected: selected()?.port } }).catch(() => {});
  }

  function reportHealth(relay: RithmicRelay): void {
    const warning = relay.accountError ?? pendingNotice(relay);
    const { length } = relay.accounts;
    const state = length && !warning ? 'stable' : 'unstable';
    health.set('rithmic', state, warning ?? `${length} compte(s) reçu(s) du relais.`);
  }

  /** Links the relay behind a port. `allowed` is the trader's pending answer to the browser's question. */
  async function connect(port: number, text: string, allowed?: Promise<boolean>): Promise<RithmicRelay> {
    const code = text.trim();
    if (!isRithmicPort(port) || !code) throw new RelayError('Port ou code du relais Rithmic invalide.');
    if (isBusy()) throw new RelayError('Une connexion ou une demande Rithmic est déjà en cours.');
    connecting = true;
    notice = 'Connexion au relais…';
    health.set('rithmic', 'unstable', notice);
    context.changed();
    try {
      if (!(await (allowed ?? isLoopbackAllowed())))
        throw new RelayError('Autorise l’accès au relais local depuis le bouton de connexion.');
      const relay = await openRelay(port, code);
      relay.account = relays.get(port)?.account;
      relays.set(port, relay);
      selectedPort = port;
      notice = undefined;
      reportHealth(relay);
      remember();
      context.accountsChanged?.();
      return relay;
    } catch (error) {
      notice = rithmicMessage(error, port);
      const failure = new RelayError(notice, failureOf(error));
      health.failed('rithmic', failure);
      throw failure;
    } finally {
      connecting = false;
      context.changed();
    }
  }

  async function checkNow(relay: RithmicRelay): Promise<boolean> {
    const isCurrent = () => relays.get(relay.port) === relay && !isBusy();
    try {
      const news = await readAccounts(relay, true);
      if (!isCurrent()) return false;
      if (news.system !== relay.system)
        throw new RelayError(
          'Le système du relais Rithmic a changé. Reconnecte le profil pour confirmer ses comptes.',
        );
      const isChanged = !isSameAccounts(relay, news);
      const { accounts, ordersEnabled, accountsPendingReconnect } = news;
      Object.assign(relay, { accounts, ordersEnabled, accountsPendingReconnect, accountError: undefined });
      relay.tradingSchema = news.tradingSchema;
      relay.relayVersion = news.relayVersion ?? relay.relayVersion;
      notice = undefined;
      if (relay === selected()) reportHealth(relay);
      if (isChanged) context.accountsChanged?.();
      return isChanged;
    } catch (error) {
      if (!isCurrent()) return false;
      relay.accountError = rithmicMessage(error, relay.port);
      if (relay === selected())
        health.failed('rithmic', new RelayError(relay.accountError, failureOf(error)));
      return false;
    } finally {
      context.changed();
    }
  }

  /** Reads the accounts of the chosen relay again; true when they are others. */
  function checkAccounts(): Promise<boolean> {
    const relay = selected();
    if (!relay || isBusy()) return Promise.resolve(false);
    let check = checks.get(relay);
    if (!check) {
      check = checkNow(relay).finally(() => checks.delete(relay));
      checks.set(relay, check);
    }
    return check;
  }

  /** Links the relays that this browser session still knows. */
  async function restore(): Promise<void> {
    const stored = await session.get([registryKey, legacyKey]);
    if (!(await isLoopbackAllowed())) return;
    const { connections, selected: port } = (stored[registryKey] ?? {}) as StoredRegistry;
    const legacy = [{ port: firstRithmicPort, code: stored[legacyKey] }];
    const known = (Array.isArray(connections) ? connections : legacy).flatMap(row =>
      isRithmicPort(row?.port) && typeof row.code === 'string' ? [{ port: row.port, code: row.code }] : [],
    );
    const found = await Promise.allSettled(known.map(row => openRelay(row.port, row.code)));
    if (connecting || relays.size) return;
    for (const result of found)
      if (result.status === 'fulfilled') relays.set(result.value.port, result.value);
    selectedPort = port;
    const relay = selected();
    if (relay) {
      reportHealth(relay);
      remember();
    }
    context.accountsChanged?.();
    context.changed();
  }

  /** All accounts, each once; a relay that trades goes before one that doesn't. */
  function accounts(): RithmicAccount[] {
    const found = new Map<string, RithmicAccount>();
    for (const relay of relays.values()) {
      const { system, port, accounts: rows } = relay;
      const trading = takesOrders(relay);
      for (const row of rows) {
        const key = rithmicKey(system, row.id);
        const known = found.get(key);
        if (known && (known.trading || !trading)) continue;
        const name = row.name && row.name !== row.id ? `${row.name} · ` : '';
        const label = `Rithmic · ${system} · ${name}${row.id}`;
        found.set(key, { ...row, key, system, port, trading, label });
      }
    }
    return [...found.values()];
  }

  function servedBy(key: string): [RithmicRelay, id: string] {
    const account = accounts().find(row => row.key === key);
    const relay = account && relays.get(account.port);
    if (!relay) throw new RelayError('Compte Rithmic déconnecté.', { rejected: true });
    return [relay, account.id];
  }

  async function readAccount<Reply extends object>(
    key: string,
    path: string,
    query: Record<string, number>,
    signal?: AbortSignal,
  ): Promise<Partial<Reply>> {
    const [relay, account] = servedBy(key);
    return askRithmic<Reply>(relay, path, { ...query, account }, signal);
  }

  const restored = restore().catch(() => {});
  const stopChecks = every(checkEvery, () => void checkAccounts());

  return {
    /** What all windows of this session share. */
    session,
    connect,
    checkAccounts,
    accounts,
    get connected(): boolean {
      return selected() !== undefined;
    },
    relays: () => [...relays.values()],
    selected,
    /** Chooses a relay, and maybe one of its accounts for the ticket. */
    select(port: number, account?: string): void {
      if (account !== undefined) relays.get(port)!.account = account;
      selectedPort = port;
      remember();
      context.accountsChanged?.();
      context.changed();
    },
    /** Forgets the chosen relay; its program goes on. */
    disconnect(): void {
      const relay = selected();
      if (!relay || submitting) return;
      relays.delete(relay.port);
      notice = undefined;
      if (relays.size) health.set('rithmic', 'unstable', 'Vérification du relais restant…');
      else health.set('rithmic', 'disconnected', 'Relais déconnecté.');
      remember();
      context.accountsChanged?.();
      context.changed();
    },
    status: () => ({ busy: isBusy(), notice }),
    /** Keeps the relays and their accounts as they are while the ticket sends. */
    async whileSubmitting<Result>(send: () => Promise<Result>): Promise<Result> {
      submitting = true;
      context.changed();
      try {
        return await send();
      } finally {
        submitting = false;
        context.changed();
      }
    },
    /** Sends one action. By its ticket the relay knows a request that the browser or a caller has repeated. */
    async mutate(key: string, action: RithmicAction, body: object) {
      const [relay, account] = servedBy(key);
      const fields = { ticket: newTicket(), ...body, account };
      return askRithmic<Record<'id' | 'text' | 'pending', unknown>>(
        relay,
        `/rithmic-${action}`,
        {},
        undefined,
        fields,
      );
    },
    /** The futures that the relay charts. */
    async chartContracts(signal: AbortSignal): Promise<{ symbol?: string }[]> {
      const relay = selected();
      if (!relay) throw new RelayError('Connecte le relais Rithmic.');
      const { contracts } = await askRithmic<{ contracts: ({ symbol?: string } | null)[] }>(
        relay,
        '/rithmic-chart-contracts',
        {},
        signal,
      );
      return Array.isArray(contracts) ? contracts.filter(row => row !== null) : [];
    },
    /** One poll of the chart's stream. */
    async chart(
      symbol: string,
      since: number,
      history: boolean,
      signal: AbortSignal,
    ): Promise<Partial<ChartFeedReply>> {
      const relay = selected();
      if (!relay) throw new RelayError('Connecte le relais Rithmic pour alimenter le graphique.');
      return askRithmic(relay, '/rithmic-chart', { symbol, since, history: history ? 1 : 0 }, signal);
    },
    /** Positions, working orders and balances of an account. */
    snapshot: (key: string, signal?: AbortSignal) =>
      readAccount<RithmicAccountReply>(key, '/rithmic-snapshot', {}, signal),
    orders: (key: string, start: number, end: number, signal?: AbortSignal) =>
      readAccount<{ orders: RithmicOrderRow[] }>(key, '/rithmic-order-history', { start, end }, signal),
    fills: (key: string, start: number, end: number, signal?: AbortSignal) =>
      readAccount<{ fills: RithmicFillRow[] }>(key, '/rithmic-fills', { start, end }, signal),
    /** The minutes of an expiry in [start, end), six days at most. A lost relay is linked again once. */
    async bars(symbol: string, start: number, end: number, signal?: AbortSignal): Promise<Bar[]> {
      if (!selected()) await restored;
      checkMinuteSpan(start, end);
      const relay = selected();
      if (relay) {
        try {
          return await readMinutes(relay, symbol, start, end, signal);
        } catch (error) {
          signal?.throwIfAborted();
          const { status, unreachable } = failureOf(error);
          if (!(isRefusedCode(status) || unreachable) || !context.ensureRelay) throw error;
          health.failed('rithmic', error);
        }
      }
      await context.ensureRelay?.({ force: relay !== undefined });
      signal?.throwIfAborted();
      const next = selected();
      if (!next)
        throw new RelayError('Ouvre la connexion Rithmic et relie un profil avec accès à l’historique CME.');
      return readMinutes(next, symbol, start, end, signal);
    },
    dispose: stopChecks,
  };
}

export type RithmicConnection = ReturnType<typeof createRithmicConnection>;
