import { isUnknownRoute } from '../../feeds/relays/relay-error';
import {
  askRelay,
  errorText,
  ibkrPorts,
  ibkrRelayCode,
  ibkrRelaySessionKey,
  readRecord,
} from '../../feeds/relays/relay-http';
import type { StorageArea } from '../../shell/host';
import { $ } from '../../shell/lookup';
import { messageOf } from '../../shell/net/failures';
import type { Settings } from '../../shell/settings';
import { createSharedChoice } from '../../shell/shared-choice';
import { makeToolDetachable } from '../../shell/windows/floating-tools';
import { after } from '../../shell/worker-clock';
import { analyzeOptions, isCmeChain, type OptionsAnalysis } from './analysis';
import { type OptionsSettings, optionsSettingsKey, readOptionsSettings } from './settings';
import type { OptionsSnapshot } from './types';

const timeLimit = 8000;

const isList = (value: unknown, longest: number) => Array.isArray(value) && value.length <= longest;

/** Whether a reply is the chain that was asked for. */
export function isAskedChain(reply: OptionsSnapshot, { symbol, futureMonth }: OptionsSettings): boolean {
  return (
    reply.schema === 2 &&
    reply.provider === 'IBKR' &&
    reply.symbol === symbol &&
    isCmeChain(reply) &&
    (reply.futureMonth ?? '') === futureMonth &&
    isList(reply.rows, 15) &&
    isList(reply.expiries, 5000) &&
    Number.isFinite(reply.received)
  );
}

/** Reads the chain near the price from the IBKR relay; `reset` has it centre the strikes anew. Fails in French. */
async function readChain(
  settings: OptionsSettings,
  reset: boolean,
  cancel: AbortSignal,
): Promise<OptionsSnapshot> {
  const code = await ibkrRelayCode();
  if (!code) throw new Error('Connecte Comptes IBKR pour recevoir la chaîne d’options.');
  const { symbol, futureMonth, expiry, strikes } = settings;
  const answer = await askRelay({
    port: ibkrPorts.main,
    path: '/ibkr-options',
    query: { symbol, futureMonth, expiry, strikes, reset: Number(reset) },
    code,
    signal: AbortSignal.any([cancel, AbortSignal.timeout(timeLimit)]),
  }).catch(cause => {
    throw new Error('Le relais IBKR ne répond pas. Vérifie que sa fenêtre est encore ouverte.', { cause });
  });
  if (isUnknownRoute(answer.status))
    throw new Error('Relance le relais IBKR mis à jour pour activer les données Options.');
  const reply = await readRecord<OptionsSnapshot>(answer);
  if (!answer.ok) throw new Error(errorText(reply) ?? `Options IBKR indisponibles (HTTP ${answer.status}).`);
  if (!reply || !isAskedChain(reply, settings))
    throw new Error('Données d’options futures CME invalides. Relance le relais IBKR mis à jour.');
  return reply;
}

/** What is known of the chain. */
export interface ChainState {
  settings: OptionsSettings;
  /** The last valid reply, until a restart or a failure. */
  reply?: OptionsSnapshot;
  readAt?: number;
  /** What stands in place of a reply. */
  notice: string;
}

interface ChainNeeds {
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

interface OptionsNeeds extends Pick<ChainNeeds, 'needed'> {
  settings: Settings;
  session: StorageArea;
  android: boolean;
  /** Asks for the panel pass. */
  update(): void;
}

/** Follows the options chain; its dialog is loaded when the trader first opens it. */
export function setupOptionsAnalysis({ settings, session, android, update, needed }: OptionsNeeds) {
  const dialog = $<HTMLDialogElement>('options-analysis-dialog')!;
  let draw: (() => void) | undefined;
  const chain = createOptionsChain({
    read: android ? undefined : readChain,
    isOpen: () => dialog.open,
    needed,
    changed() {
      if (dialog.open) draw?.();
      update();
    },
  });
  const choice = createSharedChoice(settings, {
    name: 'options',
    key: optionsSettingsKey,
    parse: readOptionsSettings,
    changed: chosen => chain.restart(chosen),
  });
  session.onChanged.addListener(changes => {
    if (ibkrRelaySessionKey in changes) chain.restart();
  });

  $('chart-open-options-analysis')!.addEventListener('click', async () => {
    const { setupOptionsDialog } = await import('./dialog');
    draw ??= setupOptionsDialog(chain, choice.change);
    draw();
    if (!dialog.open) dialog.showModal();
    void chain.poll();
  });
  if (!android) makeToolDetachable(dialog, ['chart-open-options-analysis']);
  return chain;
}
