import type { RelayHistoryPage } from './history-page';
import { equityConId } from './ibkr-equities';
import { isRefusedCode, RelayError } from './relay-error';
import { askRelay, ibkrPorts, ibkrRelayCode, readRecord } from './relay-http';

/** How far a walk back through the pages has come. */
export interface HistoryCoverage {
  /** Candles so far. */
  count: number;
  oldest?: number;
  complete: boolean;
  availableFrom?: number;
}

/** Where a walk through the pages reports and ends. */
export interface HistoryWalk {
  signal: AbortSignal;
  onPage(page: RelayHistoryPage, coverage: HistoryCoverage): void;
  stopWhen?(): boolean;
}

const emptyPages = 5;

/** The end of the next older page; nothing when the page names none that leads back. */
export function olderPageEnd({ nextBefore, before }: RelayHistoryPage): number | undefined {
  return Number.isSafeInteger(nextBefore) && nextBefore! < before ? nextBefore : undefined;
}

/** Walks from a first page to older and older ones, until the history begins or the caller has enough. */
export async function collectIbkrHistory(
  first: RelayHistoryPage,
  read: (before: number) => Promise<RelayHistoryPage>,
  { signal, onPage, stopWhen }: HistoryWalk,
): Promise<void> {
  const coverage: HistoryCoverage = { count: 0, complete: false };
  let empty = 0;
  for (let page = first; ; ) {
    signal.throwIfAborted();
    const { bars, availableFrom, complete } = page;
    coverage.availableFrom = availableFrom ?? coverage.availableFrom;
    coverage.complete = complete === true;
    if (bars.length) {
      coverage.oldest = bars[0].time;
      coverage.count += bars.length;
      empty = 0;
    } else if (coverage.availableFrom === undefined && ++empty >= emptyPages && !complete)
      throw new RelayError(
        'TWS n’a pas confirmé le début de l’historique. Choisis une date antérieure pour poursuivre la recherche.',
      );
    onPage(page, { ...coverage });
    if (complete || stopWhen?.()) return;
    const next = olderPageEnd(page);
    if (next === undefined) throw new RelayError('La prochaine période IBKR n’a pas été confirmée.');
    page = await read(next);
  }
}

interface MiniCharts {
  provider: string;
  connected: boolean;
  rows: ({ symbol?: string } | null)[];
}

/** Prepares the relay's own small chart of a stock, from which it can then read history. False when it has none. */
export async function bindIbkrMiniStock(symbol: string, signal: AbortSignal): Promise<boolean> {
  const code = await ibkrRelayCode();
  if (!code || equityConId(symbol) === undefined) return false;
  const answer = await askRelay({
    port: ibkrPorts.main,
    path: '/ibkr-mini-charts',
    query: { series: `${symbol}:5` },
    code,
    signal: AbortSignal.any([signal, AbortSignal.timeout(4500)]),
  });
  if (isRefusedCode(answer.status))
    throw new RelayError('Reconnecte le relais dans Comptes IBKR.', { status: answer.status });
  const { provider, connected, rows } = (answer.ok && (await readRecord<MiniCharts>(answer))) || {};
  if (provider !== 'IBKR' || connected !== true || !Array.isArray(rows)) return false;
  return rows.some(row => row?.symbol === symbol);
}
