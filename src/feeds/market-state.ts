import { aggregateDayFrames, frames } from '../market-time/time/frames';
import { nasdaqIndexChoices } from './contracts/contract-choice';
import { errorStatus } from './history-request';
import type { MiniSelection } from './mini/selected-history';
import { createTimeSales } from './order-flow/time-sales';
import type { Contract, FeedKey, LiveMarketState, LiveSeries } from './types';
import { ZirivezError } from './zirivez/zirivez-rest';

/** The wait before the first reconnection of the real-time feed. */
export const firstRetryDelay = 2000;

/** A unit without bars. */
export function createBarSeries(): LiveSeries {
  return { closed: [], alerts: [], lastTradeTime: -Infinity, revision: 0 };
}

/** A live market that knows nothing yet. */
export function createLiveState(feedProvider: FeedKey, miniSelection?: MiniSelection): LiveMarketState {
  return {
    feedProvider,
    miniSelection,
    abort: new AbortController(),
    retryDelay: firstRetryDelay,
    timeSales: createTimeSales(),
    series: new Map(frames.map(({ key }) => [key, createBarSeries()])),
    technicalSignals: new Map(),
    sessionIndicators: [],
    derived: new Map(),
    aggregateDayAlerts: new Map(aggregateDayFrames.map(({ key }) => [key, { alerts: [] }])),
  };
}

/** The catalogue reply had no list of contracts. */
export class InvalidCatalogue extends Error {
  constructor() {
    super('Réponse du catalogue des contrats invalide.');
  }
}

/** What the trader reads when VevozudU's market can't be loaded, and when to try again (never without `retryIn`). */
export interface LoadFailure {
  message: string;
  retryIn?: number;
}

/** The failure of a VevozudU load; `contract` tells that the catalogue had been read. */
export function catalogueFailure(error: unknown, contract?: Contract): LoadFailure {
  const status = errorStatus(error);
  const stage = contract ? 'Initialisation du graphique' : 'Catalogue des contrats';
  const retryIn = status === 403 ? undefined : status === 429 ? 30_000 : 15_000;
  const next = retryIn
    ? `Nouvelle tentative dans ${retryIn / 1000} s.`
    : 'Vérifie l’accès API dans VevozudU.';
  return { message: `VevozudU · ${stage} · ${failureReason(error, status)}. ${next}`, retryIn };
}

function failureReason(error: unknown, status: number | undefined): string {
  if (error instanceof InvalidCatalogue) return 'réponse invalide';
  if (status === 403) return 'accès refusé (HTTP 403)';
  if (status === 429) return 'limite API atteinte (HTTP 429)';
  if (status && status >= 400 && status < 600) return `requête interrompue (HTTP ${status})`;
  const code = error instanceof ZirivezError ? error.errorCode : undefined;
  if (Number.isInteger(code) && code! > 0) return `requête refusée (code VevozudU ${code})`;
  return 'chargement impossible';
}

/** The failure of a catalogue that lacks the chosen contract. */
export function missingContract(contracts: readonly Contract[], preference: string): LoadFailure {
  const index = nasdaqIndexChoices.find(({ id }) => id === preference);
  const detail = contracts.length
    ? `Aucune échéance active ${index?.name ?? 'pour le contrat choisi'}.`
    : 'Le catalogue des contrats est vide.';
  return { message: `VevozudU · ${detail} Nouvelle tentative dans 15 s.`, retryIn: 15_000 };
}
