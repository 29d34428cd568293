import { failureOf, RelayError } from '../../feeds/relays/relay-error';
import { askRelay, errorText, type RelayCall, readRecord } from '../../feeds/relays/relay-http';
import { relayVersionText } from '../../feeds/relays/relay-versions';
import { isTimeout, messageOf } from '../../shell/net/failures';

/** One account row of a relay; it may carry more than what is read here. */
export interface RithmicAccountRow {
  id: string;
  name?: string;
  currency?: string;
}

/** How a relay is reached; each has a port of its own. */
export interface RelayAccess {
  port: number;
  code: string;
}

/** One connected Rithmic relay. */
export interface RithmicRelay extends RelayAccess {
  /** The Rithmic system that it is signed in to. */
  system: string;
  accounts: RithmicAccountRow[];
  /** Those that it listed before and no longer does: a position may be open there. */
  away: RithmicAccountRow[];
  ordersEnabled: boolean;
  tradingSchema?: number;
  relayVersion?: string;
  /** Accounts that it can serve only after a restart. */
  accountsPendingReconnect: number;
  /** French text while the accounts can't be read. */
  accountError?: string;
  /** The account chosen in the dialog; empty when another has to be chosen. */
  account?: string;
  /** Longest stretch of minutes that it answers at once, where that is known to be short. */
  historyWindow?: number;
}

/** The accounts that a relay has listed and the next list lacks; another system has other accounts. */
export const awayFrom = (
  { system, accounts }: Pick<RithmicRelay, 'system' | 'accounts'>,
  before: RithmicRelay | undefined,
): RithmicAccountRow[] =>
  before?.system === system
    ? [...before.accounts, ...before.away].filter(({ id }) => !accounts.some(row => row.id === id))
    : [];

const tradingSchema = 2;

/** Whether a relay trades, and in the order schema of the panel. */
export const takesOrders = (relay: RithmicRelay) =>
  relay.ordersEnabled && relay.tradingSchema === tradingSchema;

/** The port at which a Rithmic relay listens first. */
export const firstRithmicPort = 8766;

const lastPort = 8775;
const requestLimit = 25_000;

/** Whether a number is a port of the Rithmic relays. */
export const isRithmicPort = (port: unknown): port is number =>
  Number.isInteger(port) && (port as number) >= firstRithmicPort && (port as number) <= lastPort;

/** Names one request: by it the relay knows a repeated one. */
export const newTicket = (): string => crypto.randomUUID().replaceAll('-', '');

/** Asks a relay for a record; with a body it is a POST. A failure tells whether the relay refused. */
export async function askRithmic<Reply extends object>(
  { port, code }: RelayAccess,
  call: Pick<RelayCall, 'path' | 'query' | 'body' | 'signal'>,
): Promise<Partial<Reply>> {
  const { signal } = call;
  const limit = AbortSignal.timeout(requestLimit);
  let answer: Response;
  try {
    const limited = signal ? AbortSignal.any([signal, limit]) : limit;
    answer = await askRelay({ ...call, port, code, signal: limited });
  } catch (error) {
    signal?.throwIfAborted();
    if (!(error instanceof TypeError)) throw error;
    throw new RelayError(
      `Relais Rithmic inaccessible sur le port ${port}. Vérifie que la console est ouverte et utilise le port affiché.`,
      { unreachable: true },
    );
  }
  const reply = await readRecord<Reply>(answer);
  signal?.throwIfAborted();
  const { status, ok } = answer;
  if (!ok) {
    const told = errorText(reply as { error?: unknown });
    const uncertain = (reply as { uncertain?: unknown } | undefined)?.uncertain === true;
    const isRefusal = status !== 408 && (told !== undefined || (status >= 400 && status < 500));
    throw new RelayError(
      told ??
        `Relais Rithmic · erreur HTTP ${status} sur le port ${port}. Relance le relais livré avec Quorvantelis.`,
      { status, uncertain, rejected: isRefusal && !uncertain },
    );
  }
  // The time may end while the body is still on its way.
  if (!reply) limit.throwIfAborted();
  if (!reply) throw new RelayError(`Réponse Rithmic invalide sur le port ${port}.`);
  return reply;
}

/** What the trader reads about a failed relay. */
export function rithmicMessage(error: unknown, port: number): string {
  return isTimeout(error)
    ? `Délai dépassé sur le port ${port}. Vérifie l’état de la connexion dans la console Rithmic.`
    : messageOf(error, 'Relais Rithmic indisponible.');
}

const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';

/** Reads the accounts behind a port; `refresh` has the relay ask Rithmic again. */
export async function readAccounts({ port, code }: RelayAccess, refresh = false): Promise<RithmicRelay> {
  const query = { refresh: refresh ? 1 : undefined };
  const reply = await askRithmic<RithmicRelay>({ port, code }, { path: '/rithmic-accounts', query });
  const { system, accounts, accountsPendingReconnect: pending } = reply;
  if (!isText(system) || !Array.isArray(accounts) || !accounts.every(row => isText(row?.id)))
    throw new RelayError('Réponse de comptes Rithmic invalide.');
  return {
    port,
    code,
    system,
    accounts,
    away: [],
    ordersEnabled: reply.ordersEnabled === true,
    tradingSchema: reply.tradingSchema,
    relayVersion: relayVersionText(reply.relayVersion),
    accountsPendingReconnect: Number.isSafeInteger(pending) && pending! > 0 ? pending! : 0,
  };
}

interface RelayStatus {
  provider: string;
  ready: boolean;
  system: string;
  ordersEnabled: boolean;
  relayVersion: string;
}

/** Connects to the relay behind a port. One whose accounts are out of service is taken as it is, without them. */
export async function openRelay(port: number, code: string): Promise<RithmicRelay> {
  try {
    return await readAccounts({ port, code });
  } catch (error) {
    const { status = 0, unreachable } = failureOf(error);
    const mayRun = unreachable || isTimeout(error) || (status >= 502 && status <= 504);
    const told = mayRun
      ? await askRithmic<RelayStatus>({ port, code }, { path: '/rithmic-relay-status' }).catch(
          () => undefined,
        )
      : undefined;
    const isReady = told?.provider === 'rithmic' && told.ready === true;
    if (!isReady || !isText(told.system) || typeof told.ordersEnabled !== 'boolean') throw error;
    return {
      port,
      code,
      system: told.system,
      accounts: [],
      away: [],
      ordersEnabled: false,
      relayVersion: relayVersionText(told.relayVersion),
      accountsPendingReconnect: 0,
      accountError: `Relais ${told.system} vérifié · Comptes en attente. ${rithmicMessage(error, port)}`,
    };
  }
}

/** What the trader reads about accounts that wait for a restart of their relay. */
export function pendingNotice({ accountsPendingReconnect: count }: RithmicRelay): string | undefined {
  if (!count) return undefined;
  const accounts = count === 1 ? 'nouveau compte Rithmic détecté' : 'nouveaux comptes Rithmic détectés';
  return `${count} ${accounts}. Redémarre le relais pour synchroniser la liste.`;
}
