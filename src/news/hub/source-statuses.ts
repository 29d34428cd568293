/*
 * Turns what each news feed reports of its connection into a badge of label, state and message,
 * and separately joins the feeds' own messages into a text. `benzinga` picks one of two routes,
 * while `fxMacro` and `eodhd` grade theirs from live through cached to missing; `named` then fills
 * in whatever a feed left out. Nothing is stored here: the EODHD badge ages only when
 * `sourceStatuses` is called again with a later `now`.
 */
import type { FxConnectionStatus } from '../../calendar-macro/fxmacro/live/connection';
import { quoteDateTime } from '../../shell/formats';
import type { SourceStatus } from '../model/context';
import { joined } from '../views/joined';

type Access = Partial<Omit<SourceStatus, 'name'>>;

/** How the EODHD service and its channel of news stand. */
export interface EodhdNewsState {
  enabled: boolean;
  newsChosen: boolean;
  message: string;
  /** How often it is asked. */
  intervalSeconds: number;
  news?: { state: string; message?: string; receivedAt?: number };
}

/** The states of the sources; one that this window lacks is absent. */
export interface SourceStates {
  benzingaDirect?: Access & { connected?: boolean };
  benzingaIbkr?: Access;
  dowJones?: Access;
  fxMacro?: FxConnectionStatus;
  eodhd?: EodhdNewsState;
  finviz?: SourceStatus;
}

const unconnected = { label: 'À connecter', state: 'missing' };

/**
 * The defaults stand in for undefined fields too, so a feed that reports nothing reads 'En
 * attente' with state 'unknown'.
 */
const named = (
  name: string,
  { label = 'En attente', state = 'unknown', message }: Access = {},
): SourceStatus => ({ name, label, state, message });

function benzinga({ benzingaDirect: direct, benzingaIbkr: relayed }: SourceStates): Access | undefined {
  const isConfigured = direct && direct.state !== 'missing';
  // A connected direct feed wins outright. One that is merely configured yields to a relay that is
  // 'verified': direct 'limited' beside relay 'verified' shows the relay. With neither present
  // this is undefined, and `named` falls back to its defaults.
  return direct?.connected || (isConfigured && relayed?.state !== 'verified') ? direct : relayed;
}

function fxMacro(status: FxConnectionStatus | undefined): Access {
  if (!status) return unconnected;
  const { connected, mode, restAvailable, message } = status;
  if (connected && mode === 'sse') return { label: 'SSE actif', state: 'verified', message };
  if (restAvailable) return { label: 'REST / cache', state: 'limited', message };
  // Reached only without a running stream and without REST, so even mode 'rest' counts here as an
  // attempt still to be checked.
  const isTrying = ['connecting', 'reconnecting', 'rest'].includes(mode);
  return isTrying
    ? { label: 'Connexion à vérifier', state: 'limited', message }
    : { ...unconnected, message };
}

function eodhd(service: EodhdNewsState | undefined, now: number): Access {
  if (!service?.enabled || !service.newsChosen) return { ...unconnected, message: service?.message };
  // NaN fails both comparisons below, so news without a time of receipt can't pass as live.
  const { state, message, receivedAt = Number.NaN } = service.news ?? {};
  if (state === 'error') return { label: 'Accès à vérifier', state: 'missing', message };
  // Three polling intervals of silence are allowed, but at least two minutes: 60 s gives 180,000
  // ms, while 20 s would give 60,000 and is raised to 120,000. A receipt later than `now` isn't
  // live either.
  const isLive =
    state === 'verified' &&
    receivedAt <= now &&
    now - receivedAt <= Math.max(3000 * service.intervalSeconds, 120_000);
  return isLive
    ? { label: 'REST actif', state: 'verified', message }
    : { label: 'REST / cache', state: 'limited', message };
}

/** The six badges of the terminal. */
export function sourceStatuses(states: SourceStates, now: number): SourceStatus[] {
  return [
    named('Benzinga', benzinga(states)),
    named('Dow Jones Institutional', states.dowJones),
    named('FXMacroData', fxMacro(states.fxMacro)),
    named('EODHD', eodhd(states.eodhd, now)),
    named('Finviz', states.finviz ?? unconnected),
    named('Autres sources', { label: 'AP / AFP / CNBC et flux reçus' }),
  ];
}

/** What the sources that other features keep say of themselves; `finvizAt` is when Finviz was last read. */
export function extraStatus({ fxMacro, benzingaDirect, eodhd }: SourceStates, finvizAt?: number): string {
  return joined([
    fxMacro?.message,
    benzingaDirect?.state !== 'missing' && benzingaDirect?.message,
    eodhd?.enabled && eodhd.message,
    finvizAt && `Finviz · relevé du ${quoteDateTime(finvizAt)} NY`,
  ]);
}
