import type { ChartFeedReply } from '../../feeds/relays/feed-reply';
import { failureOf, isRefusedCode, RelayError } from '../../feeds/relays/relay-error';
import { isLoopbackAllowed } from '../../feeds/relays/relay-http';
import type { Bar } from '../../market-time/types';
import type { StorageArea } from '../../shell/host';
import { steadyNow } from '../../shell/steady-clock';
import { sameJson } from '../../shell/values/same-json';
import { every } from '../../shell/worker-clock';
import { rithmicKey } from '../../trading/accounts/account-key';
import type { ProviderHealth } from '../provider-health';
import { checkMinuteSpan, readMinutes } from './minutes';
import { createRelayRegistry } from './registry';
import {
  askRithmic,
  awayFrom,
  isRithmicPort,
  newTicket,
  openRelay,
  pendingNotice,
  type RelayAccess,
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
  /** Its relay no longer lists it: what it holds is as it was last read. */
  isAway: boolean;
  label: string;
}

/** What the Rithmic connection needs. */
export interface RithmicContext {
  session: StorageArea;
  health: Pick<ProviderHealth, 'set' | 'failed'>;
  /** Something that the dialog shows has changed. */
  changed(): void;
  /** The accounts or the chosen relay are others. */
  accountsChanged?(): void;
  /** Links a relay through the desktop connector. */
  ensureRelay?(options: { force: boolean }): Promise<void>;
}

const checkEvery = 15_000;
/** A relay that has just been linked may still be signing in: for so long it is asked this often. */
const arrival = { every: 2000, limit: 120_000 };
/** Why nothing is known of an account that was there before. */
export const awayText = 'Le relais Rithmic ne liste plus ce compte.';

/** What the other features know of a relay. */
const offered = ({ ordersEnabled, tradingSchema, accounts }: RithmicRelay) => [
  ordersEnabled,
  tradingSchema,
  accounts.map(({ id, name, currency }) => [id, name, currency]),
];

/** How well a relay serves an account that it knows: best if it lists it, answers and trades. */
function rankOf(relay: RithmicRelay, isAway: boolean): number {
  if (isAway) return 0;
  if (relay.accountError) return 1;
  return takesOrders(relay) ? 3 : 2;
}

/** The connected Rithmic relays and the requests that go through them. */
export function createRithmicConnection(context: RithmicContext) {
  const { session, health } = context;
  const registry = createRelayRegistry(session, () => {
    followed = follow();
  });
  const relays = new Map<number, RithmicRelay>();
  const checks = new Map<RithmicRelay, Promise<boolean>>();
  /** By the steady clock. */
  const linkedAt = new WeakMap<RithmicRelay, number>();
  /** The relays that another window has linked, while they are asked: port and code. */
  const opening = new Set<string>();
  let followed: Promise<void> | undefined;
  let selectedPort: number | undefined;
  let connecting = false;
  let submitting = false;
  const isBusy = () => connecting || submitting;
  let notice: string | undefined;

  const selected = () => relays.get(selectedPort!) ?? relays.values().next().value;

  function reportHealth(relay: RithmicRelay): void {
    const warning = relay.accountError ?? pendingNotice(relay);
    const { length } = relay.accounts;
    const state = length && !warning ? 'stable' : 'unstable';
    health.set('rithmic', state, warning ?? `${length} compte(s) reçu(s) du relais.`);
  }

  /** Puts a relay that has just been linked in the place of the one that was behind its port. */
  function register(relay: RithmicRelay): void {
    const before = relays.get(relay.port);
    relay.account = before?.account;
    relay.away = awayFrom(relay, before);
    relays.set(relay.port, relay);
    linkedAt.set(relay, steadyNow());
  }

  const lacksAccounts = ({ accounts, away }: RithmicRelay) => !accounts.length || away.length > 0;
  const isArriving = (relay: RithmicRelay) =>
    lacksAccounts(relay) && steadyNow() - (linkedAt.get(relay) ?? 0) < arrival.limit;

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
      const wasKnown = registry.codeOf(port) !== undefined;
      const relay = await openRelay(port, code);
      if (wasKnown && registry.codeOf(port) === undefined)
        throw new RelayError('Ce relais vient d’être déconnecté dans une autre fenêtre.');
      register(relay);
      selectedPort = port;
      notice = undefined;
      reportHealth(relay);
      registry.link(relay);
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
      void follow();
    }
  }

  async function checkNow(relay: RithmicRelay, refresh: boolean): Promise<boolean> {
    const isCurrent = () => relays.get(relay.port) === relay && !isBusy();
    try {
      const news = await readAccounts(relay, refresh);
      if (!isCurrent()) return false;
      if (news.system !== relay.system)
        throw new RelayError(
          'Le système du relais Rithmic a changé. Reconnecte le profil pour confirmer ses comptes.',
        );
      const isChanged = !sameJson(offered(relay), offered(news));
      const relayVersion = news.relayVersion ?? relay.relayVersion;
      Object.assign(relay, news, { away: awayFrom(news, relay), relayVersion, accountError: undefined });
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

  /** Reads the accounts of a relay again, one request at a time; true when they are others. */
  function check(relay: RithmicRelay | undefined, refresh = true): Promise<boolean> {
    if (!relay || isBusy()) return Promise.resolve(false);
    let running = checks.get(relay);
    if (!running) {
      running = checkNow(relay, refresh).finally(() => checks.delete(relay));
      checks.set(relay, running);
    }
    return running;
  }

  function checkRelays(): void {
    for (const relay of relays.values()) if (!isArriving(relay)) void check(relay);
    void follow();
  }
  function checkArriving(): void {
    for (const relay of relays.values()) if (isArriving(relay)) void check(relay, false);
  }

  /** Takes out the relays that the trader has left, in whichever window. Their programs go on. */
  function forgetLeft(): void {
    const left = [...relays.keys()].filter(port => registry.codeOf(port) === undefined);
    if (!left.length) return;
    const before = selected();
    for (const port of left) relays.delete(port);
    notice = undefined;
    if (!relays.size) health.set('rithmic', 'disconnected', 'Relais déconnecté.');
    else if (selected() !== before) health.set('rithmic', 'unstable', 'Vérification du relais restant…');
    context.accountsChanged?.();
    context.changed();
  }

  async function open({ port, code }: RelayAccess): Promise<void> {
    const name = `${port} ${code}`;
    if (relays.get(port)?.code === code || opening.has(name)) return;
    opening.add(name);
    const relay = await openRelay(port, code)
      .catch(() => undefined)
      .finally(() => opening.delete(name));
    // Meanwhile the trader may have left it, or linked it by himself.
    if (!relay || isBusy() || registry.codeOf(port) !== code || relays.get(port)?.code === code) return;
    register(relay);
    reportHealth(selected()!);
    context.accountsChanged?.();
    context.changed();
  }

  /** Brings this window in line with the relays that the trader has linked and left, in whichever window. */
  async function follow(): Promise<void> {
    if (isBusy()) return;
    forgetLeft();
    const news = registry.connections().filter(({ port, code }) => relays.get(port)?.code !== code);
    if (news.length && (await isLoopbackAllowed())) await Promise.all(news.map(open));
  }

  /** Links the relays that this browser session still knows. */
  async function restore(): Promise<void> {
    await registry.load();
    selectedPort ??= registry.selected();
    await followed;
  }

  /** All accounts, each once: of equal relays the one linked last serves it, for a restart may have changed its port. */
  function accounts(): RithmicAccount[] {
    const found = new Map<string, { account: RithmicAccount; rank: number; linked: number }>();
    for (const relay of relays.values()) {
      const { system, port, accounts: listed, away } = relay;
      const trading = takesOrders(relay);
      const linked = linkedAt.get(relay)!;
      for (const row of [...listed, ...away]) {
        const key = rithmicKey(system, row.id);
        const known = found.get(key);
        const isAway = away.includes(row);
        const rank = rankOf(relay, isAway);
        if (known && (known.rank - rank || known.linked - linked) >= 0) continue;
        const name = row.name && row.name !== row.id ? `${row.name} · ` : '';
        const label = `Rithmic · ${system} · ${name}${row.id}`;
        found.set(key, { account: { ...row, key, system, port, trading, isAway, label }, rank, linked });
      }
    }
    return Array.from(found.values(), ({ account }) => account);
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
    // Whatever the relay would say of it now, an empty account may be one that it has yet to load.
    if (relay.away.some(({ id }) => id === account)) throw new RelayError(awayText);
    return askRithmic<Reply>(relay, { path, query: { ...query, account }, signal });
  }

  const restored = restore().catch(() => {});
  const stops = [every(checkEvery, checkRelays), every(arrival.every, checkArriving)];

  return {
    /** What all windows of this session share. */
    session,
    connect,
    /** Reads the accounts of the chosen relay again; true when they are others. */
    checkAccounts: () => check(selected()),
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
      registry.select(port);
      context.accountsChanged?.();
      context.changed();
    },
    /** Forgets the relay behind a port, in all windows; its program goes on. */
    disconnect(port: number): void {
      if (!submitting) registry.leave(port);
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
        void follow();
      }
    },
    /** Sends one action. By its ticket the relay knows a request that the browser or a caller has repeated. */
    async mutate(key: string, action: RithmicAction, body: object) {
      const [relay, account] = servedBy(key);
      const fields = { ticket: newTicket(), ...body, account };
      const call = { path: `/rithmic-${action}`, body: fields };
      return askRithmic<Record<'id' | 'text' | 'pending', unknown>>(relay, call);
    },
    /** The futures that the relay charts. */
    async chartContracts(signal: AbortSignal): Promise<{ symbol?: string }[]> {
      const relay = selected();
      if (!relay) throw new RelayError('Connecte le relais Rithmic.');
      const call = { path: '/rithmic-chart-contracts', signal };
      const { contracts } = await askRithmic<{ contracts: ({ symbol?: string } | null)[] }>(relay, call);
      return Array.isArray(contracts) ? contracts.filter(row => row !== null) : [];
    },
    /** One poll of the chart's stream. */
    async chart(symbol: string, since: number, history: boolean, signal: AbortSignal) {
      const relay = selected();
      if (!relay) throw new RelayError('Connecte le relais Rithmic pour alimenter le graphique.');
      const query = { symbol, since, history: history ? 1 : 0 };
      return askRithmic<ChartFeedReply>(relay, { path: '/rithmic-chart', query, signal });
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
    dispose(): void {
      for (const stop of stops) stop();
    },
  };
}

export type RithmicConnection = ReturnType<typeof createRithmicConnection>;
