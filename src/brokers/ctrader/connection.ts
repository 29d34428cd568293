import { failureOf, isRefusedCode } from '../../feeds/relays/relay-error';
import type { ConnectorMessage, ConnectorReply } from '../connector';
import type { HealthState } from '../provider-health';
import { accountLabel, askCTrader, codeFromConnector, connectionError, isCTraderCode } from './relay';
import { candleCount, chartUnits } from './series';
import { type CTraderSymbol, readSymbols } from './symbols';

/** How the connection stands. */
export interface CTraderState {
  relay?: { code: string; automatic: boolean };
  /** The attempt that is under way. */
  attempt?: AbortController;
  symbols: readonly CTraderSymbol[];
  selected?: CTraderSymbol;
  health: HealthState;
  message: string;
}

/** What the connection needs. */
export interface CTraderNeeds {
  message(request: ConnectorMessage): Promise<ConnectorReply>;
  /** Whether the programs on this computer may be reached; with `prompt` the trader is asked. */
  access(prompt: boolean): Promise<boolean>;
  isOpen(): boolean;
  changed(): void;
}

/** One request for candles of the selected symbol. */
export interface ChartRequest {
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
    state.attempt?.abort();
    become({ ...unconnected, message: text });
  }

  async function link(pasted: string | undefined, prompt: boolean): Promise<boolean> {
    if (state.relay || state.attempt) return false;
    const attempt = new AbortController();
    const { signal } = attempt;
    const report = (text: string) => become({ ...unconnected, attempt, health: 'unstable', message: text });
    const waiting = () =>
      report('Démarrage du relais. À la première connexion, suis les instructions dans la fenêtre cTrader.');
    report(pasted ? 'Connexion au relais cTrader…' : 'Recherche du relais cTrader sur cet ordinateur…');
    try {
      if (!(await access(prompt))) throw new Error('L’accès au relais local doit être autorisé dans Chrome.');
      signal.throwIfAborted();
      const code = pasted ?? (await codeFromConnector(message, signal, waiting));
      const account = accountLabel(await askCTrader({ path: '/ctrader-status', code }, signal));
      const symbols = readSymbols((await askCTrader({ path: '/ctrader-symbols', code }, signal)).symbols);
      become({
        relay: { code, automatic: !pasted },
        symbols,
        selected: symbols.find(({ symbol }) => symbol.toUpperCase() === 'NDX') ?? symbols[0],
        health: 'stable',
        message: symbols.length ? account : `${account} · Aucun symbole disponible`,
      });
      return true;
    } catch (error) {
      if (!signal.aborted) disconnect(connectionError(error));
      return false;
    }
  }

  function showHealth(health: HealthState): void {
    if (state.health !== health) become({ ...state, health });
  }

  function chartFailed(error: unknown): void {
    const { status, unreachable } = failureOf(error);
    const isRefused = isRefusedCode(status);
    const recovers =
      state.relay?.automatic && isOpen() && (isRefused || unreachable) && Date.now() >= nextRecovery;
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
        signal.throwIfAborted();
        if (state.relay === relay) chartFailed(error);
        throw new Error(connectionError(error), { cause: error });
      }
    },
  };
}
