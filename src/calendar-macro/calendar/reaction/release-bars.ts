import type { MarketState } from '../../../feeds/types';
import type { Bar } from '../../../market-time/types';
import { chartMinuteBars } from '../../../statistics/minutes/chart-bars';
import { chartName } from '../../../statistics/minutes/chart-minutes';
import { intradayCandles } from '../../../statistics/minutes/intraday-candles';
import {
  type BarSource,
  builtInName,
  type HistoryReader,
  readBuiltInMinutes,
  readSavedMinutes,
} from './minute-history';
import { collectEventBars, type EventWindow } from './reaction-window';

/** Candles around a release, and where they come from. */
export interface ReleaseBars {
  bars: Bar[];
  label: string;
}

/** What the candles around a release are looked for with. */
export interface ReleaseBarsRequest {
  window: EventWindow;
  /** Traded minutes that are wanted after the release. */
  duration: number;
  source: BarSource | 'auto';
  market: MarketState | undefined;
  history: HistoryReader;
  signal: AbortSignal;
}

/**
 * The one-minute candles around a release. Without a chosen source the chart's own are completed by the histories; a
 * replay shows nothing but what it has played.
 */
export async function readReleaseBars(request: ReleaseBarsRequest): Promise<ReleaseBars> {
  const { window, duration, source, market, history, signal } = request;
  const isAutomatic = source === 'auto';
  const after = (bars: readonly Bar[]) => bars.filter(({ time }) => time >= window.start).length;
  let found: ReleaseBars = { bars: [], label: chartName(market) };

  function consider(bars: Bar[], label: string): void {
    const isBetter = after(bars) > after(found.bars) || (!found.bars.length && bars.length > 0);
    if (!isAutomatic || isBetter) found = { bars, label };
  }

  if (isAutomatic || source === 'chart') {
    const collected = collectEventBars(window);
    for (const bar of chartMinuteBars(market, market?.replayTime ?? Date.now())) collected.add(bar);
    found.bars = collected.bars();
  }
  const isReplay = isAutomatic && market?.replayTime !== undefined;
  if (source === 'chart' || isReplay || (isAutomatic && after(found.bars) >= duration)) return found;

  let record = await history(source === 'file' ? {} : { source: 'nq' });
  if (!record && source !== 'file') {
    const collected = collectEventBars(window);
    const [first, last] = collected.dates;
    try {
      await readBuiltInMinutes(first, last, { signal, visit: collected.addMinute });
      consider(collected.bars(), builtInName);
    } catch (error) {
      // A year that is missing must not take away the candles that the chart has.
      if (!isAutomatic || !found.bars.length) throw error;
    }
    if (isAutomatic && !after(found.bars)) record = await history();
  }
  if (record) {
    const collected = collectEventBars(window);
    const isNeeded = (date: string) => collected.dates.includes(date);
    const candles = intradayCandles(1, isNeeded, collected.addMinute);
    await readSavedMinutes(record, { signal, progress: () => {}, visit: candles.add });
    candles.finish();
    consider(collected.bars(), record.name);
  }
  return found;
}
