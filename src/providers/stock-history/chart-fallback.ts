import type { ChartMoment } from '../../chart/chart-input';
import type { ChartSource } from '../../chart/chart-source';
import type {
  StockChartFallback,
  StockChartSeries,
  StockDayReaders,
  StockHistoryRequest,
} from '../../feeds/chart-history/types';
import { miniSources } from '../../feeds/mini/labels';
import { failureKind, retryTime } from '../../feeds/mini/provider-times';
import { dailyMinutes } from '../../feeds/mini/symbols';
import { isIbkrEquity } from '../../feeds/relays/ibkr-equities';
import type { LiveMarketState } from '../../feeds/types';
import { minute } from '../../market-time/time/clock';
import type { Frame } from '../../market-time/types';
import { eliteWidths, stockEliteSlot, verifiedStockElite } from './elite-chart';

/** What the fallback of a stock's intraday chart needs. */
export interface FallbackContext {
  /** The trader's access to Finviz Elite, if any. */
  access(): Promise<unknown>;
  finviz(symbol: string, request: StockHistoryRequest): Promise<StockChartSeries>;
  eodhd: StockDayReaders['eodhd'];
  /** The chart still shows this market and unit, at its live edge. */
  isShown(state: LiveMarketState, key: string): boolean;
  requestChart(): void;
}

/** What the chart lacks: the forming candle, or any bar at all. */
interface Needs {
  live: boolean;
  history: boolean;
}

const liveProbePause = 25_000;
const isEmpty = ({ closed, current, chartArchive }: ChartSource) =>
  !closed.length && !current && !chartArchive?.length;

/** The bars to draw in place of a stock's intraday chart that has none. */
export function stockChartFallback(
  state: LiveMarketState,
  key: string,
  source: ChartSource,
): StockChartFallback | undefined {
  const record = state.stockChartFallback;
  if (key === '1d' || state.equityExtendedHours || !record?.bars?.length || !isEmpty(source))
    return undefined;
  return record.frame === key || record.minutes === dailyMinutes ? record : undefined;
}

function nextRecord(
  known: StockChartFallback | undefined,
  frame: string,
  wanted: number,
): StockChartFallback {
  const isSame = known?.frame === frame;
  const { bars, minutes, source } =
    isSame || known?.minutes === dailyMinutes ? known : ({} as Partial<StockChartFallback>);
  const live = isSame ? known.live : undefined;
  return {
    frame,
    wanted,
    controller: new AbortController(),
    pending: true,
    retryAt: 0,
    live,
    bars,
    minutes,
    source,
  };
}

async function load(
  context: FallbackContext,
  state: LiveMarketState,
  frame: Frame,
  record: StockChartFallback,
  needs: Needs,
  native: ChartSource,
): Promise<void> {
  const symbol = state.contract!.name;
  const signal = AbortSignal.any([state.abort.signal, record.controller.signal]);
  const minutes = eliteWidths.includes(frame.minutes) ? frame.minutes! : dailyMinutes;
  const includeLive = needs.live && Boolean(await context.access());
  if (!needs.history && !includeLive) {
    record.retryAt = Date.now() + minute;
    return;
  }
  const request = { count: record.wanted, signal };
  let quotaUntil = 0;
  const series = await context.finviz(symbol, { ...request, minutes, includeLive }).catch(error => {
    if (failureKind(error) === 'quota') quotaUntil = retryTime(error);
    // Silent: the broker's own message stays on the chart.
    return needs.history
      ? context.eodhd(symbol, { ...request, historyEnd: Date.now() }).catch(() => undefined)
      : undefined;
  });
  if (signal.aborted || !context.isShown(state, frame.key)) {
    record.retryAt = quotaUntil;
    return;
  }

  const now = Date.now();
  const live = verifiedStockElite(series, symbol, frame, stockEliteSlot(state, frame, now, native), now);
  if (live) record.live = live;
  if (
    needs.history &&
    series?.symbol === symbol &&
    series.bars.length &&
    [minutes, dailyMinutes].includes(series.minutes)
  ) {
    const hasForming = series.source === miniSources.eliteLive;
    record.bars = hasForming ? series.bars.slice(0, -1) : series.bars;
    record.minutes = series.minutes;
    record.source = hasForming ? miniSources.elite : series.source;
  }
  const pause = includeLive ? liveProbePause : record.minutes === dailyMinutes ? 5 * minute : minute;
  const candleEnd = live?.bars.at(-1)?.endTime ?? Infinity;
  record.retryAt = Math.max(quotaUntil, Math.min(now + pause, candleEnd + 2000));
}

/** Reads from Finviz, else EODHD, what IBKR leaves missing on a stock's intraday chart. Cheap when nothing is due. */
export async function refreshStockChartFallback(
  context: FallbackContext,
  state: LiveMarketState,
  { unit, now, barCount, source }: Pick<ChartMoment, 'unit' | 'now' | 'barCount' | 'source'>,
): Promise<void> {
  if (!unit || unit.key === '1d' || !isIbkrEquity(state.contract) || !context.isShown(state, unit.key))
    return;
  const known = state.stockChartFallback;
  if (known?.frame === unit.key && (known.pending || (known.wanted >= barCount && now < known.retryAt)))
    return;
  const slot = stockEliteSlot(state, unit, now, source);
  const needs = { live: Boolean(slot), history: !state.equityExtendedHours && isEmpty(source) };
  if (!needs.live && !needs.history) return;
  if (slot && verifiedStockElite(state.miniSelection?.readCandles(), state.contract.name, unit, slot, now))
    return;

  known?.controller.abort();
  const record = nextRecord(known, unit.key, barCount);
  state.stockChartFallback = record;
  await load(context, state, unit, record, needs, source);
  record.pending = false;
  context.requestChart();
}
