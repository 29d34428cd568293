/*
 * Pages older bars of one unit into an archive kept on the market, apart from the series that the
 * live feed fills. Each page gives its bars and the time where the next one ends, and the loop
 * walks back along these times. Both relays have their own page reader with the same result, so
 * the loop treats them alike. Page count, errors and waiting times stay in the archive, where
 * later calls find them.
 */
import { firstBarFrom, mergeBars } from '../../market-time/candles/bars';
import { loadRithmicDailyChart } from '../../market-time/candles/cme-daily-loader';
import { aggregateExternalMinutes, slotStart } from '../../market-time/candles/external-chart-history';
import { calendarDay as day, minute } from '../../market-time/time/clock';
import { frames } from '../../market-time/time/frames';
import type { Bar, Frame } from '../../market-time/types';
import { isCancelled, messageOf } from '../../shell/net/failures';
import { readIbkrHistoryPage } from '../relays/history-page';
import { olderPageEnd } from '../relays/history-walk';
import { closedIbkrChartBars } from '../relays/ibkr-bars';
import { isIbkrEquity } from '../relays/ibkr-equities';
import { RelayError } from '../relays/relay-error';
import { externalBounds } from '../shown-bounds';
import type { LiveMarketState } from '../types';
import {
  type ChartHistoryContext,
  hasContract,
  isShownLive,
  retryAfterError,
  retryAfterSuccess,
} from './context';
import type { BrokerArchive } from './types';

/**
 * Empty pages in a row after which an automatic search pauses.
 */
const emptyPages = 3;

/** One page of older bars. */
interface OlderPage {
  bars: readonly Bar[];
  /** Where the next one ends; nothing when this was the last. */
  next?: number;
  /** What the trader reads about an empty page. */
  notice?: string;
}

/**
 * Looks from the oldest store to the newest: archive, closed bars, then the forming one.
 */
const firstShown = (state: LiveMarketState, key: string): Bar | undefined => {
  const { chartArchive, closed = [], current } = state.series.get(key) ?? {};
  return chartArchive?.[0] ?? closed[0] ?? current;
};

/** How many bars of a unit the chart can show with what was paged in. */
function shownCount(state: LiveMarketState, key: string, { bars }: BrokerArchive): number {
  // Overlaps count once. With 100 paged bars of which 5 reach into the shown ones, 40 archived of
  // which 10 reach into the closed ones, 500 closed and one forming, the result is 95 + 30 + 500 +
  // 1 = 626.
  const { chartArchive = [], closed = [], current } = state.series.get(key) ?? {};
  const first = firstShown(state, key);
  const archived = closed.length ? firstBarFrom(chartArchive, closed[0].time) : chartArchive.length;
  const paged = first ? firstBarFrom(bars, first.time) : bars.length;
  return paged + archived + closed.length + (current ? 1 : 0);
}

function firstCursor(state: LiveMarketState, key: string): number {
  const oldest =
    key === '1d' ? (state.brokerDailyHistory?.bars[0] ?? firstShown(state, key)) : firstShown(state, key);
  if (!oldest) return Date.now();
  // IBKR days are paged from the end of the oldest day, not its start. That day may come again,
  // and the merge takes care of it.
  const isWholeDay = key === '1d' && state.feedProvider === 'ibkr';
  return slotStart(isWholeDay ? (oldest.endTime ?? oldest.time) : oldest.time, minute);
}

async function readRithmicPage(
  { readRithmicMinutes }: ChartHistoryContext,
  state: LiveMarketState,
  frame: Frame,
  before: number,
): Promise<OlderPage> {
  const { signal } = state.abort;
  // Shortens a two-digit year to its last digit: `ESZ25` becomes `ESZ5`. A name with a single
  // final digit stays as it is.
  const symbol = state.contract!.name.replace(/\d(\d)$/, '$1');
  const notice = 'Aucune bougie Rithmic sur cette période. « Plus ancien » poursuit la recherche.';
  if (frame.key === '1d') {
    const bars = await loadRithmicDailyChart({ symbol, before, wanted: 30, signal }, readRithmicMinutes);
    // Without bars the next page still ends 15 days earlier, so that the search gets across a gap.
    return { bars, next: bars[0]?.time ?? before - 15 * day, notice };
  }
  // The window moves back six days a page, whether or not it held bars.
  const start = before - 6 * day;
  const closed = await readRithmicMinutes(symbol, start, before, signal);
  const { closed: bars } = aggregateExternalMinutes({ closed }, frame, externalBounds, before);
  return { bars, next: start, notice };
}

async function readIbkrPage(
  { ibkr }: ChartHistoryContext,
  state: LiveMarketState,
  frame: Frame,
  before: number,
): Promise<OlderPage> {
  const { contract, abort, regularHours, extendedHours } = state;
  const { name: symbol, microRoot, conId } = contract!;
  const equity = isIbkrEquity(contract);
  const extended = Boolean(state.equityExtendedHours) && frame.key !== '1d';
  const page = await readIbkrHistoryPage(
    { symbol, frame: frame.key, before, source: 'chart', signal: abort.signal, extended },
    ibkr,
  );
  // Bars of another expiry must not enter this contract's archive. The error ends the walk and
  // shows as the archive's message.
  if (microRoot && page.conId !== conId)
    throw new RelayError('IBKR n’a pas confirmé l’échéance sélectionnée.');
  // The hours sent with the page take precedence over those of the market.
  const hours = {
    equity,
    extended,
    regularHours: page.regularHours ?? regularHours,
    extendedHours: page.extendedHours ?? extendedHours,
  };
  const bars = closedIbkrChartBars(page.bars, frame, before, hours);
  return { bars, next: page.complete ? undefined : olderPageEnd(page) };
}

/**
 * Reads older bars of a unit from the relay feed: one page, or in the `automatic` mode as many as the chart needs. Never
 * fails: the unit's archive tells how it went.
 */
export async function extendBrokerChartHistory(
  context: ChartHistoryContext,
  state: LiveMarketState,
  key: string,
  automatic = false,
): Promise<void> {
  const frame = frames.find(unit => unit.key === key);
  const isIbkr = state.feedProvider === 'ibkr';
  if (!isShownLive(context, state) || state.feedProvider === 'zirivez' || !hasContract(state)) return;
  if (!frame || !(frame.minutes! >= 1) || !(state.feedConnected || state.historyLoaded)) return;
  // Daily bars are paged here only on request.
  if (automatic && key === '1d') return;

  const archives = (state.brokerChartArchives ??= new Map());
  let archive = archives.get(key);
  if (!archive) archives.set(key, (archive = { bars: [], pages: 0, retryAt: 0 }));
  const record = archive;
  // An automatic IBKR walk reads at least two pages of one-minute bars and one of other units,
  // even when the chart has enough bars.
  const fewest = !isIbkr ? 0 : key === '1m' ? 2 : 1;
  const needsMore = () => record.pages < fewest || shownCount(state, key, record) < context.chartBarCount();
  if (record.pending || record.complete) return;
  // The waiting time holds back automatic calls only; a request by hand goes through.
  if (automatic && (!needsMore() || Date.now() < record.retryAt)) return;

  record.pending = true;
  record.error = undefined;
  context.requestChart();
  // A replaced archive map makes the answers under way void, even on the same market.
  const isLive = () => context.state.market === state && archives === state.brokerChartArchives;
  const readPage = isIbkr ? readIbkrPage : readRithmicPage;
  try {
    for (let empty = 0; ; ) {
      const cursor = record.nextBefore ?? firstCursor(state, key);
      const { bars, next, notice } = await readPage(context, state, frame, cursor);
      if (!isLive()) return;
      record.pages++;
      record.nextBefore = next;
      // A next end that isn't earlier than this one would read the same page for ever, so it
      // closes the archive like a missing one.
      record.complete = !Number.isSafeInteger(next) || next! >= cursor;
      // Has no limit on length, since a cut would lose bars that were just paged in.
      if (bars.length) record.bars = mergeBars(record.bars, bars, Number.POSITIVE_INFINITY);
      record.error = bars.length ? undefined : notice;
      context.requestChart();
      empty = bars.length ? 0 : empty + 1;
      if (empty >= emptyPages) record.retryAt = Date.now() + retryAfterSuccess;
      // By hand the loop ends after one page. Automatically it goes on until the chart has enough,
      // the archive is complete or three pages in a row were empty.
      const goesOn = automatic && empty < emptyPages && !record.complete && needsMore();
      if (!goesOn || !isShownLive(context, state) || context.chartFrame() !== key) break;
    }
  } catch (error) {
    if (isLive() && !isCancelled(error)) {
      record.error = messageOf(error, 'Historique indisponible.');
      record.retryAt = Date.now() + retryAfterError;
    }
  } finally {
    // Also runs on the early return above: a record left pending would refuse every later call.
    record.pending = false;
    if (isLive()) context.requestChart();
  }
}
