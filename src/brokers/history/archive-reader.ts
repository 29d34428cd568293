import {
  type HistoryPageOptions,
  type HistorySource,
  type RelayHistoryPage,
  readIbkrHistoryPage,
} from '../../feeds/relays/history-page';
import { RelayError } from '../../feeds/relays/relay-error';
import type { HistoryPageCache } from './page-cache';

/** The history of an instrument in one unit, as the trader browses it. */
export interface UnitHistory {
  readonly symbol: string;
  readonly source: HistorySource;
  readonly frame: string;
  /** The page with which it began; its contract is the one of all others. */
  first?: RelayHistoryPage;
}

/** How one page is read. */
export interface PageRead {
  before: number;
  signal: AbortSignal;
  /** The page will never change, so it may come from the cache and go there. */
  cacheable: boolean;
  /** Runs just before the relay is updated. */
  onUpdate?(): void;
}

/** Reads a page of a unit's history, from the cache where it can. */
export async function readArchivePage(
  { symbol, source, frame, first }: UnitHistory,
  { before, signal, cacheable, onUpdate }: PageRead,
  cache: HistoryPageCache,
  options: HistoryPageOptions,
): Promise<RelayHistoryPage> {
  const conId = first?.conId;
  const key = cacheable && conId !== undefined ? `${conId}:${frame}:${before}` : undefined;
  const kept = key && (await cache.get(key));
  signal.throwIfAborted();
  if (kept) return kept;
  const page = await readIbkrHistoryPage({ symbol, source, frame, before, signal }, { ...options, onUpdate });
  if (conId !== undefined && page.conId !== conId)
    throw new RelayError(
      'Le contrat IBKR a changé. Rouvre son historique pour charger la nouvelle échéance.',
    );
  if (key && page.before === before) await cache.set(key, page);
  return page;
}
