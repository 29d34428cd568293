/*
 * Collects the named prices that the ladder writes beside its rows. For each chosen unit it reads
 * the newest bar and adds its prices, Fibonacci levels, averages, mode and VWAP; the levels of the
 * session follow once, without a prefix. Every candidate passes through one local `add`, which
 * drops missing prices and applies the indicator filter.
 */
import type { MarketState } from '../../feeds/types';
import { multiDaySnapshot } from '../../market-time/candles/aggregation';
import {
  barsWithin,
  displayPriceMode,
  type MinuteSeries,
  minuteHistory,
} from '../../market-time/candles/bars';
import { smaDefinitions } from '../../market-time/indicators/averages';
import { fibonacci, fibonacciPrice } from '../../market-time/levels/fibonacci';
import { sessionVwap, vwapOf } from '../../market-time/levels/volume-levels';
import { candleBounds, globexBounds } from '../../market-time/time/clock';
import { frames, isMultiDay, multiDayFrames } from '../../market-time/time/frames';
import type { Bar, Frame } from '../../market-time/types';
import { fibLabel } from '../../shell/formats';

/** The units whose levels the ladder can show. */
export const ladderFrames: readonly Frame[] = [...frames, ...multiDayFrames];

/** A named price. */
export interface LadderLevel {
  label: string;
  price: number;
}

/** The volume-weighted average price of one candle: exact for 100 ticks, else from its minutes. */
export function candleVwap(
  bar: Bar | undefined,
  frame: Frame,
  minute: MinuteSeries | undefined,
): number | undefined {
  if (!bar) return undefined;
  // A tick bar carries its own traded value, so the average is value divided by volume, for
  // example 1000 / 10 = 100. A volume of 0 gives undefined instead of a division by zero.
  if (frame.key === 'tick')
    return bar.v! > 0 && Number.isFinite(bar.tradeValue) ? bar.tradeValue! / bar.v! : undefined;
  if (!minute) return undefined;
  // A bar of several days reaches from the start of its first Globex session to the end of its
  // last; without `lastTime` it counts as a single day.
  const { start, end } = isMultiDay(frame)
    ? { start: globexBounds(bar.time).start, end: globexBounds(bar.lastTime ?? bar.time).end }
    : candleBounds(frame, bar);
  return vwapOf(barsWithin(minuteHistory(minute), minute.current, start, end));
}

/** The levels of the chosen units, then those of the session. `indicator` keeps one kind: "sma", "open"… */
export function ladderLevels(
  market: MarketState,
  selected: readonly Frame[],
  now: number,
  poc: number | undefined,
  indicator = '',
): LadderLevel[] {
  const levels: LadderLevel[] = [];
  const add = (prefix: string, name: string, price: number | undefined) => {
    // The filter sees the name without the unit's prefix, so one indicator matches in every unit.
    if (Number.isFinite(price) && (!indicator || matchesIndicator(name, indicator)))
      levels.push({ label: prefix + name, price: price! });
  };
  const minute = market.series.get('1m');
  const daily = market.series.get('1d');
  // Computed only when a chosen unit needs it, and once for all of them.
  const multiDay = daily && selected.some(isMultiDay) ? multiDaySnapshot(daily, now) : undefined;

  for (const frame of selected) {
    const prefix = `${frame.label} · `;
    const series = market.series.get(frame.key);
    // Between two candles there is no current bar, so the last closed one stands in.
    const bar = isMultiDay(frame) ? multiDay?.get(frame.key) : (series?.current ?? series?.closed.at(-1));
    if (bar) {
      add(prefix, 'Open', bar.o);
      add(prefix, 'High', bar.h);
      add(prefix, 'Low', bar.l);
      for (const ratio of fibonacci)
        add(prefix, `Fibo ${fibLabel(ratio * 100)} %`, fibonacciPrice(bar, ratio));
    }
    for (const [kind, averages] of [
      ['SMA', series?.smas],
      ['EMA', series?.emaMetrics],
    ] as const)
      for (const [index, average] of averages?.entries() ?? [])
        add(prefix, `${kind} ${smaDefinitions[index][2]}`, average?.value);
    const mode = displayPriceMode(bar, frame, minute);
    add(prefix, mode?.estimated ? 'Mode ≈' : 'Mode', mode?.price);
    add(prefix, frame.key === 'tick' ? 'VWAP bougie' : 'VWAP bougie ≈', candleVwap(bar, frame, minute));
  }
  add('', 'VWAP Globex ≈', sessionVwap(minute, now).at(-1)?.price);
  add('', market.replayTime === undefined ? 'POC capté' : 'POC replay ≈', poc);
  return levels;
}

function matchesIndicator(name: string, indicator: string): boolean {
  // The added space makes the filter match whole words: "mode" finds both "Mode" and "Mode ≈",
  // while "mod" finds neither. The indicator must be in lower case.
  return `${name.toLowerCase()} `.startsWith(`${indicator} `);
}
