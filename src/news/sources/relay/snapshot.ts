import { safeNewsLink } from '../../../calendar-macro/calendar/links';
import { fieldsOf, isRecord } from '../../../shell/values/records';
import type { NewsArticle } from '../../types';

/** The news of the local IBKR relay, and how it stands with TWS. */
export interface RelayNewsSnapshot {
  connected: boolean;
  headlines: readonly NewsArticle[];
  /** The names of the providers that TWS announces, by their code. */
  providers: Record<string, string>;
  providersReady?: boolean;
  /** As it came: read through `receptionOf`. */
  providerStates?: Record<string, unknown>;
  twsMessage?: string;
  historyLoading?: boolean;
  liveReceived?: number;
  historicalReceived?: number;
  /** 2 when the two totals are given. */
  newsSchema?: number;
  relayVersion?: string;
  errorCodes?: number[];
  newsLines?: number;
  quoteLines?: number;
  /** Some providers' feeds are missing. */
  partial?: boolean;
  /** Each is 1 of a relay that can tell it: all providers at once, each one's reception, its healthy requests. */
  allProvidersDiagnostics?: number;
  providerDiagnostics?: number;
  paidServicesDiagnostics?: number;
  /** What the news section says of it; never the relay's. */
  message?: string;
}

/** How the relay's news travel now. */
export interface NewsTransport {
  message: string;
  kind: 'connecting' | 'stream' | 'poll' | 'legacy' | 'error' | 'offline';
  /** When the stream last sent something, or was opened; 0 before. */
  lastPacket: number;
}

/** Which subscriptions the relay can be asked to take up again. */
export type RelayNewsProvider = 'BZ' | 'DOWJONES' | 'PAID' | 'ALL';

/** The state without a relay. */
export const emptyNewsSnapshot: RelayNewsSnapshot = {
  connected: false,
  providersReady: false,
  providers: {},
  headlines: [],
};

type Fields = Record<string, unknown>;

const isText = (value: unknown): value is string => typeof value === 'string';
const isBoolean = (value: unknown) => typeof value === 'boolean';
const isOneOf = (choices: string) => (value: unknown) => isText(value) && choices.split(' ').includes(value);

/** The named fields that pass a test. */
const picked = (fields: Fields, passes: (value: unknown) => boolean, names: string): Fields =>
  Object.fromEntries(names.split(' ').flatMap(name => (passes(fields[name]) ? [[name, fields[name]]] : [])));

/** The whole numbers of a list. */
export const codesOf = (value: unknown): number[] =>
  Array.isArray(value) ? value.filter(Number.isSafeInteger) : [];

/** No row may call itself public, which would send it to the online translator, or a verified release. */
function headlineOf(row: Fields): NewsArticle | undefined {
  const { id, headline, provider, time, symbols } = row;
  if (!isText(headline) || headline.length > 2000 || !isText(provider)) return undefined;
  if (typeof time !== 'number' || Number.isNaN(new Date(time).getTime())) return undefined;
  const link = safeNewsLink(row.link);
  return {
    ...picked(row, isText, 'summary publisherName articleDate language'),
    ...picked(row, Number.isFinite, 'knownAt updatedAt importance'),
    ...picked(row, isBoolean, 'withdrawn'),
    ...picked(row, isOneOf('second minute exact day'), 'timePrecision'),
    ...picked(row, isText, 'timeBasis'),
    ...(Array.isArray(symbols) && { symbols: symbols.filter(isText) }),
    ...(link && { link }),
    id: isText(id) || typeof id === 'number' ? String(id) : `${time}:${headline}`,
    headline,
    provider,
    time,
    sourceKind: 'ibkr-news',
  };
}

/** Checks a state as the relay sent it; a bad row costs that row. */
export function readNewsSnapshot(value: unknown): RelayNewsSnapshot {
  const state = fieldsOf(value);
  const { connected, headlines, providers } = state;
  if (typeof connected !== 'boolean' || !Array.isArray(headlines) || !isRecord(providers))
    throw new Error('Réponse News IBKR invalide.');
  const named = Object.entries(providers).filter(
    (entry): entry is [string, string] => /^[A-Z\d][A-Z\d_-]{0,17}$/.test(entry[0]) && isText(entry[1]),
  );
  return {
    ...picked(state, isBoolean, 'providersReady historyLoading partial'),
    ...picked(state, isText, 'twsMessage relayVersion'),
    ...picked(state, isRecord, 'providerStates'),
    ...picked(state, Number.isSafeInteger, 'liveReceived historicalReceived newsSchema newsLines quoteLines'),
    ...picked(
      state,
      Number.isSafeInteger,
      'allProvidersDiagnostics providerDiagnostics paidServicesDiagnostics',
    ),
    errorCodes: codesOf(state.errorCodes),
    connected,
    providers: Object.fromEntries(named),
    headlines: headlines.slice(0, 500).flatMap(row => headlineOf(fieldsOf(row)) ?? []),
  };
}
