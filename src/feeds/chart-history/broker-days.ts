/*
 * Keeps the daily bars of a relay feed current for one live market. A refresh first decides from
 * the record on the market whether a load is due, then replaces that record and merges what
 * arrives into it. Exact days also go into the market's `1d` series, from which the closed
 * indicators are updated. The record's identity tells whether a late answer still counts, so a new
 * load needs a new record.
 */
import { mergeBars } from '../../market-time/candles/bars';
import { loadRithmicDailyChart } from '../../market-time/candles/cme-daily-loader';
import { frames, historyLimit } from '../../market-time/time/frames';
import type { Bar } from '../../market-time/types';
import { guard } from '../../shell/guard';
import { isCancelled, messageOf } from '../../shell/net/failures';
import { updateClosedIndicators } from '../closed-indicators';
import { equityRelayMessage } from '../relays/feed-reply';
import { ibkrDailyCutoff } from '../relays/ibkr-bars';
import { loadIbkrDailyChart } from '../relays/ibkr-daily';
import { isIbkrEquity } from '../relays/ibkr-equities';
import type { LiveMarketState } from '../types';
import { type ChartHistoryContext, retryAfterError, retryAfterSuccess } from './context';
import { refreshFinvizDailyHistory } from './stock-days';
import type { BrokerDailyHistory } from './types';

const checkWait = 60_000;
/**
 * Relies on the day being the last entry of `frames`.
 */
const dayFrame = frames[frames.length - 1];

/** Puts new days over the known ones; a day of the continuous series never replaces one of the dated contract. */
export function mergeDays(known: readonly Bar[], news: readonly Bar[]): Bar[] {
  const days = new Map(known.map(bar => [bar.time, bar]));
  for (const bar of news) {
    const before = days.get(bar.time);
    // An exact day held for Monday survives a continuous Monday, while a continuous one gives way
    // to either kind. Between two of the same kind the news wins.
    if (!before || before.continuous || !bar.continuous) days.set(bar.time, bar);
  }
  return [...days.values()].sort((a, b) => a.time - b.time).slice(-historyLimit);
}

/** Reads the daily bars of a relay feed up to `wanted`, and again from time to time. Never fails. */
export async function refreshBrokerDays(
  context: ChartHistoryContext,
  state: LiveMarketState,
  wanted: number,
): Promise<void> {
  const now = Date.now();
  const known = state.brokerDailyHistory;
  const isLarger = wanted > (known?.wanted ?? 0);
  const equity = isIbkrEquity(state.contract);
  const before = ibkrDailyCutoff(now, equity, state.regularHours);
  // A running load turns away even a larger request; the check at the end of the load makes up for
  // that.
  if (before === undefined || known?.pending || (!isLarger && now < known!.checkAt)) return;
  // Same cutoff and nothing more wanted: only the next look moves, by a minute. A new cutoff gets
  // past this without waiting for `refreshAt`.
  if (known?.before === before && !isLarger && now < known.refreshAt) {
    known.checkAt = now + checkWait;
    return;
  }

  // Starts with the known days, so they stay available during the load and after a failure. The
  // zero times don't start a second load, since `pending` blocks it.
  const record: BrokerDailyHistory = {
    before,
    wanted,
    bars: known?.bars ?? [],
    pending: true,
    startedAt: now,
    refreshAt: 0,
    checkAt: 0,
  };
  state.brokerDailyHistory = record;
  context.requestChart();
  // An answer counts only while its market is shown, its record is the current one and the market
  // isn't aborted.
  const isLive = () =>
    context.state.market === state && state.brokerDailyHistory === record && !state.abort.signal.aborted;
  const publish = (bars: readonly Bar[]) => {
    if (isLive()) publishDays(context, state, record, bars);
  };
  try {
    // The loader gets `publish` too, for days that it has before its end. Merging by time keeps a
    // day handed over twice from standing twice.
    publish(await loadDays(context, state, record, known?.before, publish));
  } catch (error) {
    if (!isCancelled(error)) {
      const message = messageOf(error, 'Historique indisponible.');
      record.error = equity ? equityRelayMessage(state.contract!.name, message) : message;
    }
  }
  record.pending = false;
  record.short = record.bars.length < wanted;
  const end = Date.now();
  // Too few days count like an error here: both bring the next load forward to the error delay.
  // The wait runs from the end of the load, not its start.
  record.refreshAt = end + (record.error || record.short ? retryAfterError : retryAfterSuccess);
  record.checkAt = end + (record.error ? retryAfterError : checkWait);
  if (!isLive()) return;
  if (record.short) void refreshFinvizDailyHistory(context, state);
  context.requestChart();
  // The chart may have come to need more bars while this load ran.
  if (context.chartFrame() === '1d' && context.chartBarCount() > wanted) context.again(state);
}

async function loadDays(
  { ibkr, readRithmicMinutes }: ChartHistoryContext,
  state: LiveMarketState,
  { before, wanted, bars }: BrokerDailyHistory,
  previous: number | undefined,
  publish: (bars: readonly Bar[]) => void,
): Promise<readonly Bar[]> {
  const { regularHours, abort } = state;
  const { signal } = abort;
  const { name: symbol, microRoot, conId } = state.contract!;
  if (state.feedProvider === 'ibkr') {
    const equity = isIbkrEquity(state.contract);
    const request = { symbol, before, wanted, equity, regularHours, signal };
    return loadIbkrDailyChart({ ...request, microConId: microRoot ? conId : undefined }, ibkr, publish);
  }
  // With an unchanged cutoff only the missing older days are asked for: 200 held and 300 wanted
  // gives 100 before the first one held. After a new cutoff the full number is read again.
  const isCurrent = previous === before;
  if (isCurrent && bars.length >= wanted) return bars;
  const older = {
    symbol,
    before: isCurrent && bars.length ? bars[0].time : before,
    wanted: isCurrent ? wanted - bars.length : wanted,
    signal,
  };
  return loadRithmicDailyChart(older, readRithmicMinutes, publish);
}

function publishDays(
  context: ChartHistoryContext,
  state: LiveMarketState,
  record: BrokerDailyHistory,
  bars: readonly Bar[],
): void {
  record.bars = mergeDays(record.bars, bars);
  // Days of the continuous series stay in the record; the market's own series takes exact ones
  // only.
  const exact = bars.filter(bar => !bar.continuous);
  const series = state.series.get('1d');
  if (exact.length && series) {
    series.closed = mergeBars(series.closed, exact, historyLimit);
    // The day that was forming has now arrived closed; kept in both places, it would show twice.
    if (series.closed.at(-1)!.time === series.current?.time) series.current = undefined;
    series.revision++;
    const newest = exact[exact.length - 1];
    // Stands in for a price only while the market has neither a trade nor an earlier historical
    // quote.
    if (!state.last && !state.historyQuote)
      state.historyQuote = { price: newest.c, time: newest.endTime ?? newest.time };
    guard('daily indicators', () =>
      updateClosedIndicators(context.alerts, state, series, dayFrame.label, Date.now()),
    );
  }
  context.requestPanel();
  context.requestChart();
}
