/*
 * Fills one symbol's series with candles from Finviz and, for a stock that still has too few, from
 * EODHD. refreshCandles builds a Refresh that readProviders passes to both readers; they return an
 * entry or nothing, and put failure texts in its shared errors list instead of throwing. Sound
 * answers are merged with those of earlier reads, and the better choice lands in series.alternate.
 * nextDue then sets series.due, before which the poll doesn't read the symbol again. After a
 * provider's answer isOutdated must be asked before the series is touched.
 */
import { messageOf } from '../../../shell/net/failures';
import type { StockChartSeries } from '../../chart-history/types';
import { atSessionDates, cashBars, keptBars, safeBars } from '../bars';
import { closedReplayEntry, eliteBackup, needsEliteBackup } from '../entries';
import { chooseCandles } from '../join';
import { miniSources } from '../labels';
import { failureKind, retryTime } from '../provider-times';
import {
  extendedStock,
  inReplay,
  type MiniFeedState,
  type MiniRun,
  type MiniSeries,
  regularStock,
  targetOf,
} from '../state';
import { dailyMinutes, isFuture } from '../symbols';
import { finvizTexts } from '../texts';
import type { MiniChartEntry } from '../types';

/** One refresh of a symbol's candles. */
interface Refresh {
  run: MiniRun;
  series: MiniSeries;
  count: number;
  includeLive: boolean;
  errors: string[];
  /**
   * readFinviz sets it before asking, and again from the kind of a failure; nextDue uses it to
   * tell a missing right from a passing error.
   */
  needsPermission: boolean;
  /** The run has ended, or the rights have changed since the refresh began. */
  isOutdated(): boolean;
}

/**
 * Aborts with the loop or after the given time, whichever comes first.
 */
const within = ({ loop }: MiniRun, ms: number) => AbortSignal.any([loop.signal, AbortSignal.timeout(ms)]);

/** A provider's answer as an entry; nothing where it is about something else or has no sound bar. */
function chartResult(
  state: MiniFeedState,
  series: MiniSeries,
  data: StockChartSeries | undefined,
  width: number,
): MiniChartEntry | undefined {
  if (!data) return undefined;
  const { symbol } = series;
  const isDaily = data.minutes === dailyMinutes;
  // Daily bars of a stock are accepted whatever width was asked: a card of 5 minutes may get days
  // as a preview, but an answer in 15 minutes is dropped.
  const isOwn = data.symbol === symbol && data.contract === symbol && (isDaily || data.minutes === width);
  if (!isFuture(symbol) && !isOwn) return undefined;
  const sound = safeBars(
    isDaily ? atSessionDates(data.bars) : data.bars,
    keptBars(data.minutes, inReplay(state)),
  );
  const isRegular = regularStock(state, series, data.minutes);
  const bars = isRegular ? cashBars(sound, data.minutes) : sound;
  // withArchiveBars joins only entries of equal hours, so bars that went through cashBars lose
  // theirs; otherwise they couldn't be joined with others cut the same way.
  return bars.length ? { ...data, symbol, bars, hours: isRegular ? undefined : data.hours } : undefined;
}

/** Keeps a live entry apart, so that only its closed candles outlast it. */
function keepLive(series: MiniSeries, live: MiniChartEntry): MiniChartEntry | undefined {
  // Both times are left out of the closed history, so that isFreshElite can't take it for a live
  // entry.
  const { verifiedAt, liveMinute, ...entry } = live;
  if (live.source !== miniSources.eliteLive || verifiedAt === undefined || liveMinute === undefined)
    return live;
  series.liveElite = live;
  // With verifiedAt at 10:07, a candle that ended at 10:05 is kept and one ending at 10:10 is not.
  // A bar without an end counts as still forming.
  const bars = live.bars.filter(({ endTime }) => endTime !== undefined && endTime <= verifiedAt);
  return bars.length ? { ...entry, bars, source: miniSources.eliteHistory } : undefined;
}

function askFinviz({ run, series, count, includeLive }: Refresh): Promise<StockChartSeries> {
  const { state, providers } = run;
  const { symbol, minutes } = series;
  const { replayEnd, access } = state;
  if (isFuture(symbol)) return providers.candle(symbol, minutes, { replayEnd, signal: within(run, 22_000) });
  // In a replay with candles of 5 minutes, 390 / 5 = 78 are added, so a count of 100 becomes 178;
  // the sum is capped at 640.
  return providers.stockHistory(symbol, {
    minutes,
    // The candles of a replay's day lie ahead of its clock: the card needs as many again before them.
    count: inReplay(state) ? Math.min(640, count + Math.ceil(390 / minutes)) : count,
    historyEnd: replayEnd,
    access,
    includeLive,
    extended: extendedStock(state, series),
    signal: within(run, 65_000),
  });
}

async function readFinviz(refresh: Refresh): Promise<MiniChartEntry | undefined> {
  const { run, series, errors } = refresh;
  const { state } = run;
  // A future needs the Finviz permission itself, while access is enough for a stock.
  refresh.needsPermission = !state.permitted && (isFuture(series.symbol) || !state.access);
  if (refresh.needsPermission || Date.now() < state.candleQuotaUntil) {
    errors.push(refresh.needsPermission ? finvizTexts.permission : finvizTexts.quota);
    return undefined;
  }
  try {
    const data = await askFinviz(refresh);
    // This comes before keepLive, which writes to the series: an answer obtained under former
    // rights must not become liveElite.
    if (refresh.isOutdated()) return undefined;
    const entry = chartResult(state, series, data, series.minutes);
    const primary = entry && keepLive(series, entry);
    // keepLive also returns nothing when no candle has closed yet. That is no error while the live
    // entry alone can fill the card.
    if (!primary && !eliteBackup(state, series, Date.now()))
      errors.push(`Finviz n’a renvoyé aucune bougie pour ${series.symbol}.`);
    return primary;
  } catch (error) {
    if (failureKind(error) === 'quota') state.candleQuotaUntil = retryTime(error);
    refresh.needsPermission = failureKind(error) === 'permission';
    errors.push(messageOf(error, 'Historique Finviz indisponible.'));
    return undefined;
  }
}

async function readEodhd({ run, series, count, errors }: Refresh): Promise<MiniChartEntry | undefined> {
  const { state, loop, providers } = run;
  if (Date.now() < state.eodQuotaUntil) {
    errors.push('Limite de requêtes EODHD atteinte.');
    return undefined;
  }
  // readSeries names this provider while the read lasts; refreshCandles takes the note away at the
  // end.
  loop.readingCandles.set(series.symbol, 'EODHD');
  run.notify();
  try {
    const request = { count, historyEnd: state.replayEnd ?? Date.now(), signal: within(run, 18_000) };
    return chartResult(state, series, await providers.eodHistory(series.symbol, request), dailyMinutes);
  } catch (error) {
    if (failureKind(error) === 'quota') state.eodQuotaUntil = retryTime(error);
    // The browser words a time-out in its own language.
    errors.push((!(error instanceof DOMException) && messageOf(error)) || 'Historique EODHD indisponible.');
    return undefined;
  }
}

function nextDue(refresh: Refresh, result: MiniChartEntry | undefined): number {
  const { run, series, count, includeLive, errors, needsPermission } = refresh;
  const { state } = run;
  const wanted = targetOf(state, series, count);
  // In a replay only candles closed at its clock count, so a long answer can still be too short.
  const isFull = (closedReplayEntry(state, result)?.bars.length ?? 0) >= wanted;
  // If the missing right is the only error, asking again can't help and the series rests. A
  // failure of EODHD adds a second error, and the read is repeated later.
  if (!result && needsPermission && errors.length === 1) return Number.POSITIVE_INFINITY;
  // The target is worked out afresh here. If it has grown from 100 to 200 and the result has 150
  // candles, due is 0 and the next poll may read again.
  if (result && wanted > count && !isFull) return 0;
  // The past of a replay doesn't grow, so a full result in the asked unit is final; a preview in
  // days is not.
  if (inReplay(state) && isFull && result?.minutes === series.minutes) return Number.POSITIVE_INFINITY;
  if (includeLive) return Date.now() + 25_000;
  return Date.now() + (isFuture(series.symbol) ? 12_000 : 60_000);
}

async function readProviders(refresh: Refresh): Promise<void> {
  const { run, series, count, includeLive, errors } = refresh;
  const { state } = run;
  // The limit follows the unit of the preferred entry, which may be days although the card asks
  // for minutes.
  const choose = (preferred?: MiniChartEntry, other?: MiniChartEntry, width = series.minutes) =>
    chooseCandles(preferred, other, {
      width,
      count,
      memo: series.joins.providers,
      limit: keptBars(preferred?.minutes ?? width, inReplay(state)),
    });

  const read = await readFinviz(refresh);
  if (refresh.isOutdated()) return;
  // After a failed read this yields the candles of earlier reads, so they outlast the failure.
  const primary = choose(read, series.finvizCandles);
  if (primary) {
    series.finvizCandles = primary;
    // Set before EODHD is asked, which may take up to 18 seconds, so the card can already show
    // what Finviz gave.
    series.alternate = choose(primary, series.eodCandles);
    series.candleError = undefined;
    run.notify();
  }

  const isLive = includeLive && eliteBackup(state, series, Date.now());
  const needsDays = !isFuture(series.symbol) && !isLive && (primary?.bars.length ?? 0) < count;
  const days = needsDays ? await readEodhd(refresh) : undefined;
  if (refresh.isOutdated()) return;
  series.eodCandles = choose(days, series.eodCandles, dailyMinutes);
  const result = choose(primary, series.eodCandles);
  if (result) series.alternate = result;
  const isFull = result !== undefined && result.bars.length >= count;
  // Once the result is full, the errors met on the way no longer matter to the card and are
  // dropped.
  series.candleError = isFull ? undefined : errors.join(' · ') || undefined;
  series.due = nextDue(refresh, result);
}

/** Reads the candles of a symbol from Finviz, and from EODHD where a stock still lacks some. */
export async function refreshCandles(run: MiniRun, series: MiniSeries): Promise<void> {
  const { state, loop } = run;
  const { sourceRevision } = state;
  // This only picks the name shown at first; readFinviz decides for itself whether it may ask.
  const asksFinviz = (state.permitted || state.access) && Date.now() >= state.candleQuotaUntil;
  loop.readingCandles.set(series.symbol, asksFinviz ? 'Finviz' : 'EODHD');
  run.notify();
  try {
    await readProviders({
      run,
      series,
      count: targetOf(state, series, 100),
      includeLive: series.minutes < dailyMinutes && needsEliteBackup(state, series, Date.now()),
      errors: [],
      needsPermission: false,
      isOutdated: () => loop.signal.aborted || state.sourceRevision !== sourceRevision,
    });
  } finally {
    // This must happen after a failure too: startCandles skips a symbol that is noted here and
    // counts it among the open reads.
    loop.readingCandles.delete(series.symbol);
    if (!loop.signal.aborted) run.notify();
  }
}
