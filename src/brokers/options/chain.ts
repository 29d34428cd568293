import { messageOf } from '../../shell/net/failures';
import { after } from '../../shell/worker-clock';
import { analyzeOptions } from './analysis';
import type { readChain } from './read-chain';
import { type OptionsSettings, readOptionsSettings } from './settings';
import type { OptionsAnalysis, OptionsSnapshot } from './types';

/** What is known of the chain. */
export interface ChainState {
  settings: OptionsSettings;
  /** The last valid reply, until a restart or a failure. */
  reply?: OptionsSnapshot;
  readAt?: number;
  /** What stands in place of a reply. */
  notice: string;
}

/** What the chain's polling needs. */
export interface ChainNeeds {
  /** Absent where no relay can be reached. */
  read?: typeof readChain;
  isOpen(): boolean;
  /** The shown market has a use for the analysis. */
  needed(): boolean;
  changed(): void;
}

/** The chain as it is polled. */
export type OptionsChain = ReturnType<typeof createOptionsChain>;

const pace = { open: 1500, closed: 3000, idle: 2000 };
/** How long in ms a reply may weigh on the bias. */
const freshFor = 15_000;
const noRelay = 'Les données Options exigent le relais IBKR sur PC. Consulte-les dans la version ordinateur.';

/** Polls the chain while its dialog is open or the bias can use it. */
export function createOptionsChain({ read, isOpen, needed, changed }: ChainNeeds) {
  let state: ChainState = {
    settings: readOptionsSettings({}),
    notice: read ? 'Connexion aux données Options via le relais IBKR.' : noRelay,
  };
  let request: AbortController | undefined;
  let cancelTimer = () => {};
  let mustReset = false;
  let isStopped = false;

  function hold(news: Omit<ChainState, 'settings'>): void {
    const isSame = !state.reply && !news.reply && state.notice === news.notice;
    state = { settings: state.settings, ...news };
    if (!isSame) changed();
  }

  async function poll(): Promise<void> {
    cancelTimer();
    if (isStopped || !read || request) return;
    if (!isOpen() && !(state.settings.enabled && needed())) {
      cancelTimer = after(pace.idle, poll);
      return;
    }
    const { signal } = (request = new AbortController());
    const news = await read(state.settings, mustReset, signal).then(
      reply => ({ reply, readAt: Date.now(), notice: '' }),
      error => ({ notice: messageOf(error) }),
    );
    if (signal.aborted) return;
    request = undefined;
    if ('reply' in news) mustReset = false;
    cancelTimer = after(isOpen() ? pace.open : pace.closed, poll);
    hold(news);
  }

  /** Forgets the reply and asks anew. */
  function restart(settings = state.settings): void {
    request?.abort();
    request = undefined;
    state = { settings, notice: read ? 'Chargement de la chaîne IBKR…' : noRelay };
    changed();
    void poll();
  }

  return {
    state: () => state,
    poll,
    restart,
    /** Has the relay choose the strikes around the present price. */
    recentre(): void {
      mustReset = true;
      restart();
    },
    /** The analysis for the bias: nothing while it is switched off or the reply is old. */
    read(now: number, chart: string): OptionsAnalysis | undefined {
      const { settings, reply, readAt = 0 } = state;
      if (!settings.enabled || !reply || now - readAt > freshFor) return undefined;
      return analyzeOptions(reply, settings, now, chart);
    },
    stop(): void {
      isStopped = true;
      cancelTimer();
      request?.abort();
    },
  };
}
