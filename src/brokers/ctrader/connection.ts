/*
 * Keeps one link to a read-only relay on this computer and asks it for charts. A link begins with
 * a code, pasted or fetched through the connector; the relay's status must then prove acceptable
 * before its symbols are read and a first one is selected. The state is replaced as a whole before
 * `changed` is called, so a listener reads the new state at once. The identity of the attempt or
 * relay in it tells late answers from present ones. A chart request that fails can lower the
 * health, drop the link or start a new one.
 */
import { failureOf, isRefusedCode, RelayError } from '../../feeds/relays/relay-error';
import { askRelay, errorText, type RelayCall, readRecord } from '../../feeds/relays/relay-http';
import { pause } from '../../shell/abortable';
import { isTimeout, messageOf } from '../../shell/net/failures';
import type { ConnectorMessage, ConnectorReply } from '../connector';
import type { HealthState } from '../provider-health';
import { candleCount, chartUnits } from './series';
import { type CTraderSymbol, readSymbols } from './symbols';

/**
 * The connector's reply must name this port too, or its code is rejected.
 */
const ctraderRelayPort = 8786;

const timeLimit = 25_000;
/** How long in ms the trader has to authorise the account, and how often the connector is asked meanwhile. */
const authorisation = { limit: 300_000, every: 1800 };

/**
 * Accepts 24 to 128 ASCII letters, digits, underscores and hyphens; surrounding blanks fail, so
 * pasted text is trimmed first.
 */
const isCTraderCode = (code: unknown): code is string =>
  typeof code === 'string' && /^[\w-]{24,128}$/.test(code);

/** Asks the relay; the fields of its answer are unchecked. */
export async function askCTrader(
  call: Pick<RelayCall, 'path' | 'query' | 'code'>,
  cancel: AbortSignal,
): Promise<Record<string, unknown>> {
  const signal = AbortSignal.any([cancel, AbortSignal.timeout(timeLimit)]);
  const answer = await askRelay({ ...call, port: ctraderRelayPort, signal }).catch(cause => {
    // A cancel or a timeout surfaces as itself. Wrapped as unreachable, a mere timeout would let
    // `chartFailed` drop the link and start a recovery.
    signal.throwIfAborted();
    const text = 'Relais cTrader inaccessible. Vérifie que la fenêtre du relais est encore ouverte.';
    throw new RelayError(text, { unreachable: true }, cause);
  });
  const record = await readRecord<Record<string, unknown>>(answer);
  signal.throwIfAborted();
  const { ok, status } = answer;
  if (!ok) throw new RelayError(errorText(record) ?? `Relais cTrader · HTTP ${status}.`, { status });
  if (!record) throw new RelayError('Le relais cTrader a transmis une réponse invalide.');
  return record;
}

/** Has the desktop connector start the relay and waits for its code; `waiting` is told once that it takes a while. */
async function codeFromConnector(
  message: (request: ConnectorMessage) => Promise<ConnectorReply>,
  signal: AbortSignal,
  waiting: () => void,
): Promise<string> {
  const started = Date.now();
  let reply = await message({ action: 'connect-ctrader' });
  const says = (flag: string) => reply.provider === 'ctrader' && reply[flag] === true;
  signal.throwIfAborted();
  if (says('pending')) waiting();
  while (says('pending')) {
    // Checked before each pause, so the end comes slightly late: with instant replies after 167
    // pauses of 1800 ms, at 300 600 ms.
    if (Date.now() - started >= authorisation.limit)
      throw new Error('Le relais cTrader attend toujours. Termine l’autorisation, puis réessaie.');
    await pause(authorisation.every, signal);
    reply = await message({ action: 'ctrader-session' });
  }
  if (says('idle'))
    throw new Error(
      'Le relais cTrader s’est arrêté avant la connexion. Vérifie le message dans sa fenêtre, puis réessaie.',
    );
  // A reply from another provider or without a known flag has ended the loop at once and fails
  // here.
  if (!says('readOnly') || reply.port !== ctraderRelayPort || !isCTraderCode(reply.code))
    throw new Error('Le connecteur Windows n’a pas confirmé un relais cTrader en lecture seule.');
  return reply.code;
}

/** Names the account of a relay that proves to be read-only and ready; fails for any other. */
function accountLabel(status: Record<string, unknown>): string {
  const { provider, schema, readOnly, environment, ready, broker } = status;
  const isKnown = environment === 'demo' || environment === 'live';
  if (provider !== 'ctrader' || schema !== 1 || readOnly !== true || !isKnown)
    throw new Error('Le service local n’a pas confirmé un compte cTrader en lecture seule.');
  if (ready !== true)
    throw new Error('Le relais cTrader attend l’autorisation du compte. Vérifie sa fenêtre.');
  const name = (typeof broker === 'string' && broker.trim()) || 'cTrader';
  return `${name} · ${environment === 'live' ? 'Réel' : 'Démo'} · Lecture seule`;
}

/** A failure of the relay or the connector as the trader reads it. */
function connectionError(error: unknown): string {
  if (/action native non autorisée/i.test(messageOf(error)))
    return 'Mets à jour le connecteur Windows avec Installer-Connexion-Auto.cmd, puis réessaie.';
  if (isTimeout(error)) return 'Le relais cTrader tarde à répondre. Vérifie la connexion dans sa fenêtre.';
  if (isRefusedCode(failureOf(error).status))
    return 'Le relais cTrader a refusé l’accès. Utilise le code affiché dans sa fenêtre.';
  return messageOf(error, 'Le relais cTrader ne répond pas.');
}

/**
 * At most one of `relay` and `attempt` is set. Neither means disconnected, and `link` refuses to
 * start while either is there.
 */
interface CTraderState {
  /**
   * `automatic` marks a code that came from the connector; only such a link is renewed by itself.
   */
  relay?: { code: string; automatic: boolean };
  /** The attempt that is under way. */
  attempt?: AbortController;
  symbols: readonly CTraderSymbol[];
  selected?: CTraderSymbol;
  health: HealthState;
  message: string;
}

interface CTraderNeeds {
  message(request: ConnectorMessage): Promise<ConnectorReply>;
  /** Whether the programs on this computer may be reached; with `prompt` the trader is asked. */
  access(prompt: boolean): Promise<boolean>;
  isOpen(): boolean;
  changed(): void;
}

interface ChartRequest {
  symbol: string;
  period: string;
  count?: number;
  history: boolean;
  signal: AbortSignal;
}

/** The connection with the read-only relay. */
export type CTraderConnection = ReturnType<typeof createCTraderConnection>;

const unconnected: CTraderState = {
  symbols: [],
  health: 'disconnected',
  message: 'Connexion cTrader en lecture seule.',
};
/** Least time in ms between two connections that the trader didn't ask for. */
const recoveryPause = 10_000;

/** Links the cTrader relay for as long as the page lives. */
export function createCTraderConnection({ message, access, isOpen, changed }: CTraderNeeds) {
  let state = unconnected;
  let nextRecovery = 0;

  function become(next: CTraderState): void {
    state = next;
    changed();
  }

  function disconnect(text = 'Relais cTrader déconnecté.'): void {
    // The attempt finds its signal aborted and leaves the state alone, so the text set here stays.
    state.attempt?.abort();
    become({ ...unconnected, message: text });
  }

  // Resolves to true only for a new link; a failure ends in the state's message, not in a
  // rejection.
  async function link(pasted: string | undefined, prompt: boolean): Promise<boolean> {
    if (state.relay || state.attempt) return false;
    const attempt = new AbortController();
    const { signal } = attempt;
    // Keeps `attempt` in the state: without it a second link could start and `cancel` would find
    // nothing to abort.
    const report = (text: string) => become({ ...unconnected, attempt, health: 'unstable', message: text });
    const waiting = () =>
      report('Démarrage du relais. À la première connexion, suis les instructions dans la fenêtre cTrader.');
    report(pasted ? 'Connexion au relais cTrader…' : 'Recherche du relais cTrader sur cet ordinateur…');
    try {
      if (!(await access(prompt))) throw new Error('L’accès au relais local doit être autorisé dans Chrome.');
      // The trader may have given up while being asked; the relay must not be started then.
      signal.throwIfAborted();
      const code = pasted ?? (await codeFromConnector(message, signal, waiting));
      const account = accountLabel(await askCTrader({ path: '/ctrader-status', code }, signal));
      const symbols = readSymbols((await askCTrader({ path: '/ctrader-symbols', code }, signal)).symbols);
      // Leaving out `attempt` ends it. Without a symbol named NDX the first one is selected, and
      // nothing when the list is empty.
      become({
        relay: { code, automatic: !pasted },
        symbols,
        selected: symbols.find(({ symbol }) => symbol.toUpperCase() === 'NDX') ?? symbols[0],
        health: 'stable',
        message: symbols.length ? account : `${account} · Aucun symbole disponible`,
      });
      return true;
    } catch (error) {
      // Whoever aborted has already set the state, and a newer attempt may be running that
      // `disconnect` would abort.
      if (!signal.aborted) disconnect(connectionError(error));
      return false;
    }
  }

  function showHealth(health: HealthState): void {
    if (state.health !== health) become({ ...state, health });
  }

  // A refusal drops the link in any case; an unreachable relay drops it only when a recovery may
  // start, and otherwise just turns the health unstable. After a recovery at 0 ms, a refusal at
  // 100 ms leaves the trader disconnected, while one at 10 000 ms may link anew.
  function chartFailed(error: unknown): void {
    const { status, unreachable } = failureOf(error);
    const isRefused = isRefusedCode(status);
    const recovers =
      state.relay?.automatic && isOpen() && (isRefused || unreachable) && Date.now() >= nextRecovery;
    // Must come before `link`, which returns at once while a relay is set.
    if (recovers || isRefused) disconnect(connectionError(error));
    else showHealth('unstable');
    if (!recovers) return;
    nextRecovery = Date.now() + recoveryPause;
    void link(undefined, false);
  }

  return {
    state: () => state,
    disconnect,
    connectAutomatically: () => link(undefined, true),
    async connect(typed: string): Promise<boolean> {
      // Without this a malformed entry would drop a working link through `disconnect` below.
      if (state.relay || state.attempt) return false;
      if (isCTraderCode(typed.trim())) return link(typed.trim(), true);
      disconnect('Colle le code affiché dans la fenêtre du relais cTrader.');
      return false;
    },
    /** Gives up the attempt that is under way. */
    cancel(): void {
      if (state.attempt) disconnect(unconnected.message);
    },
    select(id: string): void {
      become({ ...state, selected: state.symbols.find(symbol => symbol.id === id) ?? state.selected });
    },
    /** The relay's answer, unchecked; fails in French. */
    async chart({ symbol, period, count = candleCount, history, signal }: ChartRequest) {
      // Held for the comparisons below: after a disconnect or a new link, a late answer must not
      // touch the state.
      const { relay, selected } = state;
      if (!relay) throw new Error('Le relais cTrader est déconnecté.');
      const isCount = Number.isInteger(count) && count >= 1 && count <= candleCount;
      if (symbol !== selected?.symbol || !chartUnits.includes(period) || !isCount)
        throw new Error('Le symbole, l’unité ou le nombre de bougies cTrader est invalide.');
      const query = { symbol, period, count, history: history ? 1 : undefined };
      try {
        const answer = await askCTrader({ path: '/ctrader-chart', query, code: relay.code }, signal);
        if (state.relay === relay) showHealth('stable');
        return answer;
      } catch (error) {
        // A request given up by its caller says nothing about the relay, so the health stays as it
        // is.
        signal.throwIfAborted();
        if (state.relay === relay) chartFailed(error);
        throw new Error(connectionError(error), { cause: error });
      }
    },
  };
}
