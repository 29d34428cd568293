/*
 * Reads a stock's candles, drops those that haven't closed, and on a live request appends the
 * forming candle built from one-minute bars. The history comes first; a second read of minutes
 * follows only when the history isn't delayed and isn't itself in minutes. When the forming candle
 * can't be proven, the closed ones are given alone under another source label.
 */
import type { StockChartSeries, StockHistoryRequest } from '../../feeds/chart-history/types';
import { unitOf } from '../../feeds/mini/bars';
import { miniSources } from '../../feeds/mini/labels';
import { failureKind } from '../../feeds/mini/provider-times';
import { slotStart } from '../../market-time/candles/external-chart-history';
import { minute } from '../../market-time/time/clock';
import { ibkrEquityBounds, ibkrEquityExtendedBounds } from '../../market-time/time/equity-bounds';
import type { Bar, Span } from '../../market-time/types';
import { isCancelled } from '../../shell/net/failures';
import { finvizAddress } from './address';
import { finvizTimeframes, readFinvizMiniCandles } from './candles';
import { requestFinvizJson } from './mini-charts';

/** Gives nothing for a failure that another read can make up for. */
export function unlessFinal(error: unknown): undefined {
  // A cancelled load or a spent quota is thrown on and ends the whole load; after another failure
  // the caller goes on without this read.
  if (isCancelled(error) || failureKind(error) === 'quota') throw error;
  return undefined;
}

/** The candle that is forming at a time; nothing unless every one of its minutes is there. */
export function currentEliteBar(
  minutes: readonly Bar[],
  span: Span | undefined,
  asOf: number,
): Bar | undefined {
  if (!span) return undefined;
  const current = slotStart(asOf, minute);
  // For a candle from 10:00 with 10:02 as the current minute, exactly 10:00, 10:01 and 10:02 must
  // be there, at places 0, 1 and 2. The gap test passes on an empty list, so the check of the last
  // sample is what stops that case.
  const samples = minutes.filter(({ time }) => time >= span.start && time <= current);
  const isGapless = samples.every(({ time }, place) => time === span.start + place * minute);
  if (samples.at(-1)?.time !== current || !isGapless) return undefined;
  // One minute without a volume turns the sum into NaN, and the candle then has no volume instead
  // of one that is too small.
  const volume = samples.reduce((sum, { v }) => sum + (v ?? Number.NaN), 0);
  return {
    time: span.start,
    endTime: span.end,
    o: samples[0].o,
    h: Math.max(...samples.map(({ h }) => h)),
    l: Math.min(...samples.map(({ l }) => l)),
    c: samples.at(-1)!.c,
    ...(Number.isFinite(volume) && { v: volume }),
  };
}

/** The closed candles of a stock from Finviz Elite, with the forming one where it is asked for and can be vouched for. */
export async function loadEliteCandles(
  symbol: string,
  minutes: number,
  token: string,
  { count, historyEnd, includeLive, extended, signal }: StockHistoryRequest,
): Promise<StockChartSeries | undefined> {
  const unit = unitOf(minutes);
  const isPresent = historyEnd === undefined;
  const end = Math.min(Date.now(), historyEnd ?? Number.POSITIVE_INFINITY);
  // Extended hours count only for a request without an end in the past; any other is cut by the
  // regular bounds.
  const isExtended = isPresent && extended;
  const spanAt = (time: number) =>
    isExtended ? ibkrEquityExtendedBounds(unit, time) : ibkrEquityBounds(unit, time);
  const isLive = isPresent && includeLive && spanAt(end) !== undefined;

  async function read(timeframe: string) {
    const query = { ticker: symbol, instrument: 'stock', timeframe, auth: token };
    const address = finvizAddress('finvizElite', '/api/quote', query);
    const reply = await requestFinvizJson(address, { signal, timeoutMs: 25_000 });
    // A live read is stamped after its answer came, since that time decides below which candles
    // have closed.
    const receivedAt = isLive ? Date.now() : end;
    const reading = {
      symbol,
      frame: timeframe,
      now: receivedAt,
      historyEnd: isLive ? undefined : end,
      count: 420,
    };
    const rows = readFinvizMiniCandles(reply, reading);
    const { delayed, isDelayed, realtime } = reply as Record<string, unknown>;
    return { rows, receivedAt, delayed: delayed === true || isDelayed === true || realtime === false };
  }

  function seriesOf(all: Bar[], source: string): StockChartSeries {
    const bars = all.slice(-count);
    // Judged on the bars left after the cut to `count`, so extended hours are named only when one
    // of them is shown.
    const isWider = isExtended && bars.some(({ time }) => !ibkrEquityBounds(unit, time));
    return { symbol, contract: symbol, minutes, bars, source, hours: isWider ? 'extended' : undefined };
  }

  const history = await read(finvizTimeframes.get(minutes)!);
  const closed = history.rows.flatMap(row => {
    const span = spanAt(row.time);
    return span && span.end <= history.receivedAt ? { ...row, endTime: span.end } : [];
  });
  if (isLive && !history.delayed) {
    const current = minutes === 1 ? history : await read('i1').catch(unlessFinal);
    const verifiedAt = current?.receivedAt ?? 0;
    const forming =
      current && !current.delayed && currentEliteBar(current.rows, spanAt(verifiedAt), verifiedAt);
    if (forming) {
      // Only candles that end by the start of the forming one stay, so no two overlap.
      const bars = [...closed.filter(({ endTime }) => endTime <= forming.time), forming];
      return {
        ...seriesOf(bars, miniSources.eliteLive),
        verifiedAt,
        liveMinute: slotStart(verifiedAt, minute),
      };
    }
  }
  return closed.length ? seriesOf(closed, isLive ? miniSources.eliteHistory : miniSources.elite) : undefined;
}
