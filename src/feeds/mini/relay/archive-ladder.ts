/*
 * Fetches older candles of one stock, one relay request per call, and keeps its place between
 * calls in the stock's record: the rung to ask, the cursor and the pages read so far.
 * readStockArchive sets the cursor and the next due time, then hands a step to readSnapshot or
 * readPage. These store an entry, leave the record to be asked again, or move it to another rung.
 * Refusals lead from replay to mini to stock-chart, and a snapshot that isn't enough leads on to
 * chart. Failures are thrown for pollStockArchives to put into the record.
 */
import { slotStart } from '../../../market-time/candles/external-chart-history';
import { calendarDay, minute } from '../../../market-time/time/clock';
import type { Bar } from '../../../market-time/types';
import type { ChartFeedReply } from '../../relays/feed-reply';
import type { RelayHistoryPage } from '../../relays/history-page';
import { equityConId } from '../../relays/ibkr-equities';
import { isUnknownRoute, RelayError } from '../../relays/relay-error';
import { errorText } from '../../relays/relay-http';
import { atSessionDates, cashBars, equityBars, keptBars, safeBars } from '../bars';
import { archiveEntry } from '../entries';
import { miniSources } from '../labels';
import {
  type ArchiveRung,
  extendedStock,
  inReplay,
  type MiniRun,
  type MiniSeries,
  regularStock,
  type StockArchiveRecord,
  targetOf,
} from '../state';
import { dailyMinutes } from '../symbols';
import { relayText } from '../texts';
import { requestRelay } from './request';

/** One step on the ladder of one stock. */
interface ArchiveStep {
  run: MiniRun;
  series: MiniSeries;
  record: StockArchiveRecord;
  before: number;
}

type Page = Partial<RelayHistoryPage>;

/**
 * Ms until an unfinished step runs again. It has to stay under the 2000 ms that pollStockArchives
 * adds when it tests due: at 1600, a step that needs more counts as unfinished and keeps its chart
 * line.
 */
const nextTry = 1600;
const mostPages = 8;

/** Whether a rung takes the relay's chart line. */
export const usesChartLine = (rung: ArchiveRung): boolean => rung === 'chart' || rung === 'stock-chart';

const unconfirmed = (symbol: string) => new RelayError(`Contrat ${symbol} non confirmé par IBKR.`);

function storeStockBars(
  { run: { state }, series, record }: ArchiveStep,
  bars: Bar[],
  delayed: unknown,
  hours?: string,
) {
  const { symbol, minutes } = series;
  record.entry = {
    symbol,
    minutes,
    contract: symbol,
    bars,
    hours: hours === 'extended' && !regularStock(state, series) ? hours : undefined,
    source: delayed ? miniSources.ibkrDelayedHistory : miniSources.ibkrHistory,
  };
  // Zero makes readStockArchive start again from the present or the replay's end. Whoever goes on
  // to older candles must set before and due after this call, or they are lost.
  record.before = 0;
  // An infinite due never comes, so in a replay the stock isn't read again unless takePage wants
  // another page; live it is read anew after a minute.
  record.due = inReplay(state) ? Number.POSITIVE_INFINITY : Date.now() + 60_000;
  record.error = '';
}

async function readSnapshot(step: ArchiveStep): Promise<void> {
  const { run, series, record, before } = step;
  const { state, loop } = run;
  const { symbol, minutes } = series;
  const conId = equityConId(symbol);
  const [extended, regularOnly] = [extendedStock(state, series), regularStock(state, series)];
  const query = {
    symbol,
    secType: 'STK',
    conId,
    since: 0,
    history: 1,
    hours: extended ? 'extended' : undefined,
  };
  const { ok, status, payload: reply } = await requestRelay<ChartFeedReply>(run, '/ibkr-chart', query);
  if (!ok) throw new RelayError(errorText(reply) ?? `Graphique ${symbol} indisponible (HTTP ${status}).`);
  const isStock = reply.secType === 'STK' && reply.exchange === 'SMART' && reply.currency === 'USD';
  if (reply.provider !== 'ibkr' || reply.symbol !== symbol || !isStock || (reply.conId ?? conId) !== conId)
    throw unconfirmed(symbol);

  // An answer without a conId passes the check above, but its bars aren't used; only its error
  // text can still count below.
  if (reply.conId === conId) {
    const end = Math.min(before, reply.historyCutoff ?? before);
    const bars =
      extended || regularOnly ? equityBars(reply.bars, minutes, end, { ...reply, regularOnly }) : [];
    if (bars.length) {
      storeStockBars(step, bars, reply.historyDelayed, reply.hours);
      if (bars.length >= targetOf(state, series) || loop.noArchive) return;
      // Puts back the cursor that storing has just cleared, so that the chart rung reads up to the
      // same moment.
      Object.assign(record, { before, due: Date.now() + nextTry });
    }
    if (!loop.noArchive) {
      record.source = 'chart';
      return;
    }
  }
  const problem = relayText(reply.historyError || reply.error);
  if (problem) throw new RelayError(problem);
}

function frameOf(minutes: number, rung: ArchiveRung): string {
  if (minutes === dailyMinutes) return '1d';
  // Replay pages come in minutes whatever the card's unit, and equityBars builds the candles from
  // them: a 60-minute card asks for 1m here, but for 1h on the other paged rungs.
  if (rung === 'replay') return '1m';
  return minutes === 60 ? '1h' : `${minutes}m`;
}

function takePage(step: ArchiveStep, page: Page, from: number | undefined): void {
  const { run, series, record, before } = step;
  const { state } = run;
  const { symbol, minutes } = series;
  const { paging } = record;
  const isDaily = minutes === dailyMinutes;
  const isReplay = inReplay(state);
  const regularOnly = regularStock(state, series);
  const listed = Array.isArray(page.bars) ? page.bars.filter(bar => bar?.time < before) : [];
  // Pages may overlap by a day, which is dated differently from the cursor.
  const firstKnown = paging?.newer[0]?.time ?? Number.POSITIVE_INFINITY;
  const own = (isDaily ? atSessionDates(listed) : listed).filter(({ time }) => time < firstKnown);
  const rows = [...own, ...(paging?.newer ?? [])];
  // The end of the first page holds for the joined rows, though before moves back with each page.
  const end = paging?.end ?? before;

  let bars: Bar[];
  if (page.frame === '1m') bars = equityBars(rows, minutes, end, { ...page, regularOnly, isReplay });
  else bars = safeBars(rows, keptBars(minutes, isReplay));
  if (regularOnly && page.frame !== '1m') bars = cashBars(bars, minutes, page.regularHours);
  if (!bars.length) throw new RelayError(`IBKR n’a retourné aucune bougie pour ${symbol}.`);
  storeStockBars(step, bars, page.delayed, page.hours);

  const pages = (paging?.pages ?? 0) + 1;
  const isShort = archiveEntry(state, series)!.bars.length < targetOf(state, series);
  const hasMore = (record.source === 'replay' || isDaily) && !page.complete && own.length > 0;
  // A cursor that doesn't move back would bring the same page again.
  const older = [page.nextBefore, page.start, from].find(time => Number.isFinite(time) && time! < before);
  record.paging = undefined;
  // Keeps the rows, not the candles built from them, so that a candle cut by the page border can
  // be built whole next time. With before at 1000, nextBefore 1000 and start 700, the cursor goes
  // to 700.
  if (isShort && hasMore && older !== undefined && pages < mostPages)
    Object.assign(record, { before: older, due: Date.now() + nextTry, paging: { newer: rows, end, pages } });
}

/** Goes to another rung, which begins anew from now if pages were being read: theirs are of another unit. */
function moveTo(record: StockArchiveRecord, rung: ArchiveRung): void {
  if (record.paging) Object.assign(record, { before: 0, paging: undefined });
  record.source = rung;
}

async function readPage(step: ArchiveStep): Promise<void> {
  const { run, series, record, before } = step;
  const { state, loop } = run;
  const { symbol, minutes } = series;
  const { source } = record;
  const frame = frameOf(minutes, source);
  // Only the replay rung uses this span. A target of 100 daily candles gives ceil(160) + 10 = 170
  // calendar days, which leaves room for days without trading.
  const days = minutes === dailyMinutes ? Math.ceil(targetOf(state, series, 100) * 1.6) + 10 : 6;
  const from = source === 'replay' ? before - days * calendarDay : undefined;
  const hours = extendedStock(state, series) && source !== 'mini' ? 'extended' : undefined;
  const query = { source, symbol, frame, before, hours, from };
  const { ok, status, payload: page } = await requestRelay<RelayHistoryPage>(run, '/ibkr-history', query);

  if (isUnknownRoute(status)) {
    loop.noArchive = true;
    if (inReplay(state)) throw new RelayError(`Ce relais ne fournit pas l’historique daté de ${symbol}.`);
    return moveTo(record, 'stock-chart');
  }
  // The chart rung is left out because the snapshot is what leads to it, and going back would turn
  // in a circle. Its 400 becomes an error below.
  if (status === 400 && source !== 'chart')
    return moveTo(record, source === 'replay' ? 'mini' : 'stock-chart');
  if (!ok || page.error)
    throw new RelayError(errorText(page) ?? `Historique ${symbol} indisponible (HTTP ${status}).`);
  if (page.provider !== 'IBKR' || page.symbol !== symbol || page.frame !== frame || page.before !== before)
    throw new RelayError('Réponse historique IBKR invalide.');
  if (page.pending && page.conId == null) {
    // Such a page may wait for a subscription that nobody will make.
    if (source !== 'replay') moveTo(record, 'stock-chart');
    return;
  }
  if (page.conId !== equityConId(symbol)) throw unconfirmed(symbol);
  if (!page.pending) takePage(step, page, from);
}

/** Makes one request for the older candles of a stock, and moves to another rung where the relay doesn't serve this one. */
export function readStockArchive(
  run: MiniRun,
  series: MiniSeries,
  record: StockArchiveRecord,
): Promise<void> {
  const now = Date.now();
  const { source } = record;
  const byDays = series.minutes === dailyMinutes && (source === 'mini' || source === 'chart');
  const wanted = record.before || Math.min(run.state.replayEnd ?? now, now);
  // Kept in the record, so that a pending page is asked for again with the same cursor; readPage
  // turns down a reply whose before differs.
  record.before = slotStart(wanted, byDays ? calendarDay : minute);
  // Set before the request, so that a pending page or a change of rung needs no due time of its
  // own.
  record.due = now + nextTry;
  if (usesChartLine(source)) run.loop.chartLease ??= { symbol: series.symbol, started: now };
  const step = { run, series, record, before: record.before };
  return source === 'stock-chart' ? readSnapshot(step) : readPage(step);
}
