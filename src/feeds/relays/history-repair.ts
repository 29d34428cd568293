/*
 * Keeps a stock chart filled with minute bars from the relay's history route while its live route
 * is not served. Each run may start a relay update, then reads at most one history page, checks
 * it, seeds the chart with its closed bars and reports a degraded state, so the caller has to run
 * it repeatedly. One record per relay code carries the page end, the source and the next due times
 * from run to run. Without a contract id there is no history to read, and a run only updates the
 * relay.
 */
import { externalMinuteHistory, slotStart } from '../../market-time/candles/external-chart-history';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { messageOf } from '../../shell/net/failures';
import {
  type ChartFeedStatus,
  type ChartInstrument,
  equityRelayMessage,
  isLegacyExpiryPrompt,
  type SeedDetails,
} from './feed-reply';
import { ibkrExtendedHistoryUnavailable, type RelayHistoryPage } from './history-page';
import type { RelayDepthSnapshot } from './relay-book';
import { isRefusedCode, isUnknownRoute, RelayError } from './relay-error';
import { askRelay, errorText, ibkrPorts, readRecord } from './relay-http';

/** What the repair works on. */
export interface HistoryRepairContext {
  symbol: string;
  /** Only a stock is repaired from the history; any other chart needs a newer relay. */
  conId?: number;
  /**
   * When set, no relay update is started, and an answer that does not confirm extended hours ends
   * the run with an error.
   */
  extended: boolean;
  isClosed(): boolean;
  isSeeded(): boolean;
  /**
   * A result of 0 makes the page count as unusable, and the record is then not marked as loaded.
   */
  seed(rows: readonly Bar[], details: SeedDetails): number;
  instrument(confirmed: ChartInstrument): void;
  depth(book?: RelayDepthSnapshot): void;
  state(status: ChartFeedStatus): void;
  reconnect(message: string, force?: boolean): Promise<void>;
  updateIbkrRelay?(code: string): Promise<unknown>;
}

type Page = Partial<RelayHistoryPage>;

/**
 * Six days in milliseconds: how far before its end a replay page starts.
 */
const span = 6 * 86_400_000;
const updateWait = 45_000;
const updating: ChartFeedStatus = {
  ready: false,
  connected: false,
  degraded: true,
  message: 'Mise à jour automatique du relais IBKR…',
};

/**
 * Zero in `before` means that no page end is chosen yet; zero in the two times means that a read
 * or an update is due at once.
 */
const freshRecord = (code: string) => ({
  code,
  source: 'replay' as 'replay' | 'chart',
  before: 0,
  nextRead: 0,
  nextUpdate: 0,
  loaded: false,
  delayed: false,
  updateError: '',
});

/** Keeps a chart alive whose relay does not serve the live route for it: a stock gets its minutes as history. */
export function createHistoryRepair(context: HistoryRepairContext) {
  const { symbol, conId, extended, updateIbkrRelay } = context;
  // Its identity matters as well as its content: a read still under way compares it with the
  // record it began with.
  let record: ReturnType<typeof freshRecord> | undefined;

  async function readPage(known: NonNullable<typeof record>, signal: AbortSignal): Promise<[Page, Response]> {
    const { code, source, before } = known;
    const query = {
      source,
      symbol,
      frame: '1m',
      before,
      hours: extended ? 'extended' : undefined,
      from: source === 'replay' ? before - span : undefined,
    };
    const answer = await askRelay({ port: ibkrPorts.main, path: '/ibkr-history', query, code, signal });
    const page = (await readRecord<RelayHistoryPage>(answer)) ?? {};
    // The switch to the chart source is kept in the record, so later reads skip the replay
    // attempt. It also ends the recursion, as this branch needs the replay source.
    if (source === 'replay' && (answer.status === 400 || isLegacyExpiryPrompt(page.error))) {
      known.source = 'chart';
      return readPage(known, signal);
    }
    return [page, answer];
  }

  /** What is wrong with a page, or what it brought. */
  function takePage(known: NonNullable<typeof record>, page: Page, { status, ok }: Response): string {
    if (isUnknownRoute(status)) return 'Le relais actif ne fournit pas de service d’historique.';
    const problem = errorText(page);
    if (!ok || problem)
      return problem ? equityRelayMessage(symbol, problem) : `Historique IBKR indisponible (HTTP ${status}).`;
    const { before } = known;
    // The page must echo the request, its end included, or bars of another symbol or period could
    // be seeded.
    if (page.provider !== 'IBKR' || page.symbol !== symbol || page.frame !== '1m' || page.before !== before)
      return 'Réponse historique IBKR invalide.';
    // Returning here leaves `known.before` as it is, so the next read asks for the very same page
    // until it is ready.
    if (page.pending) return `En attente des bougies historiques de ${symbol} dans TWS.`;
    if (page.conId !== conId) return `IBKR n’a pas confirmé le contrat ${symbol} (ConID ${conId}).`;

    const rows = Array.isArray(page.bars) ? page.bars : [];
    const { closed } = externalMinuteHistory(rows, undefined, { cutoff: before });
    const historyDelayed = page.delayed === true;
    let accepted = 0;
    if (closed.length) {
      const { regularHours, extendedHours } = page;
      context.instrument({ conId: conId!, regularHours, ...(extendedHours && { extendedHours }) });
      const initial = !context.isSeeded() && !known.loaded;
      accepted = context.seed(closed, { initial, historyCutoff: before, historyDelayed });
    }
    // The page is used up, even if no bar was accepted; the next read chooses a new end from the
    // clock.
    known.before = 0;
    if (!accepted) return `Aucune bougie minute IBKR exploitable pour ${symbol}.`;
    known.loaded = true;
    known.delayed = historyDelayed;
    const delay = historyDelayed ? ' en différé' : '';
    return `Historique IBKR de ${symbol}${delay} · flux de transactions en attente.`;
  }

  function startUpdate(known: NonNullable<typeof record>): void {
    if (extended || !updateIbkrRelay || Date.now() < known.nextUpdate) return;
    known.nextUpdate = Date.now() + updateWait;
    if (!known.loaded) context.state(updating);
    // Not awaited, so history is read while the update runs. A failure is kept for the message
    // shown until bars have loaded.
    updateIbkrRelay(known.code).catch(error => {
      known.updateError = messageOf(error);
    });
  }

  async function repairStock(code: string, reason: string, signal: AbortSignal): Promise<void> {
    if (record?.code !== code) record = freshRecord(code);
    const known = record;
    startUpdate(known);
    if (Date.now() < known.nextRead) return;
    known.before ||= slotStart(Date.now(), minute);

    // Closing the chart, aborting, forgetting the record or changing the code during the read
    // makes its result void.
    const isStale = () => context.isClosed() || signal.aborted || record !== known;
    let detail = 'Le service d’historique IBKR ne répond pas.';
    const found = await readPage(known, signal).catch(() => undefined);
    if (isStale()) return;
    if (found) {
      const [page, answer] = found;
      if (isRefusedCode(answer.status)) return context.reconnect('Code du relais IBKR refusé.', true);
      // Checked before the page is taken, so that bars of regular hours never seed an extended
      // chart.
      if (extended && (isUnknownRoute(answer.status) || (answer.ok && page.hours !== 'extended')))
        throw ibkrExtendedHistoryUnavailable();
      detail = takePage(known, page, answer);
    }
    const { loaded, delayed, updateError } = known;
    // Counted from the end of the read: 1.5 seconds until bars have loaded, then 15 seconds.
    // `loaded` stays true when a later page fails.
    known.nextRead = Date.now() + (loaded ? 15_000 : 1500);
    context.depth();
    context.state({
      ready: false,
      connected: loaded,
      degraded: true,
      historyReady: loaded,
      historyPending: !loaded,
      historyFallback: loaded,
      historyDelayed: delayed,
      action: 'connect',
      message: loaded ? detail : [reason, detail, updateError].filter(Boolean).join(' · '),
    });
  }

  return {
    async run(code: string, reason: string, signal: AbortSignal): Promise<void> {
      if (conId !== undefined) return repairStock(code, reason, signal);
      if (!updateIbkrRelay) throw new RelayError(reason, { action: 'connect' });
      context.state(updating);
      // Awaited, unlike the update for a stock, so a failure reaches the caller.
      await updateIbkrRelay(code);
    },
    /** The live route serves the chart again. */
    forget(): void {
      record = undefined;
    },
  };
}
