/*
 * Chooses the candles that the chart shows and turns bars into named price levels. `chartBars`
 * joins archive, closed candles and forming bar into one list in time order without repeating a
 * candle. `dayLevels` and `unitLevels` share the helpers for mode, opening and Fibonacci prices,
 * and differ in how they label them and in the point of control, which only units have. Nothing is
 * kept between calls, and the lists passed in are not changed.
 */
import { firstBarFrom } from '../market-time/candles/bars';
import { fibonacci, fibonacciPrice } from '../market-time/levels/fibonacci';
import { frames } from '../market-time/time/frames';
import type { Bar, BarSeries, ChartLevel, Frame } from '../market-time/types';
import { fibLabel } from '../shell/formats';
import type { LevelSource } from './types';

type ShownSeries = Pick<BarSeries, 'closed' | 'current' | 'chartArchive' | 'replay'>;

/**
 * Relies on the daily unit standing last in `frames`; another unit added after it would give its
 * name to the day's mode and opening.
 */
const dayFrame = frames.at(-1)!;
/** What the chart shows of the day until the trader chooses. */
export const defaultDayKinds: readonly string[] = ['High / Low', 'Fibo'];

const colors = {
  high: '#79e4ba',
  low: '#ff9eab',
  mode: '#f3a1d4',
  open: '#ffbf75',
  poc: '#ffd681',
  fib: '#b7abf9',
} as const;

/** Gives the most traded price of a unit's bar. */
export type ModeReader = (bar: Bar, frame: Frame) => LevelSource['mode'];

/** The last `count` bars of a series that start at or before `endTime`, the forming one included. */
export function chartBars(
  series: ShownSeries | undefined,
  count = Number.POSITIVE_INFINITY,
  endTime = Number.POSITIVE_INFINITY,
): Bar[] {
  // Written as a negation so that a count of NaN also gives an empty list.
  if (!series || !(count > 0)) return [];
  const { closed, current, chartArchive = [], replay } = series;
  const forming = current && current.time <= endTime ? [current] : [];
  // Counts the bars of a list that start at or before `endTime`. Searching from `endTime + 1`
  // keeps a bar that starts exactly then, as times are whole milliseconds.
  const until = (bars: readonly Bar[]) =>
    endTime === Number.POSITIVE_INFINITY ? bars.length : firstBarFrom(bars, endTime + 1);

  // Filtering makes a new list, so the series keeps its own, and it happens only when the newest
  // closed bar has reached the start of the forming one.
  let recent = closed;
  const newest = closed.at(-1);
  // A history refresh may already hold the forming bar. Two 100-tick candles may share a start, though: both stay.
  if (current && !replay && current.tradeValue === undefined && newest && newest.time >= current.time)
    recent = closed.filter(bar => bar.time !== current.time);
  const end = until(recent);
  // Leaves one place for the forming bar. With closed 3, 4 and forming 5, a count of 3 gives 2 - 3
  // + 1 = 0, so both closed bars stay. An infinite count also ends at 0.
  const start = Math.max(0, end - count + forming.length);
  const shown = recent.slice(start, end);

  const missing = count - forming.length - shown.length;
  // The archive may only fill in before this bar, since its end can overlap the closed candles.
  const first = recent[0] ?? current;
  if (replay || !chartArchive.length || !(missing > 0)) return shown.concat(forming);
  // Takes the earlier of two limits, the first recent bar and `endTime`. For an archive of 1, 2, 3
  // and a first recent bar 3, the end is 2, so bar 3 comes from the closed list alone.
  const archiveEnd = Math.min(first ? firstBarFrom(chartArchive, first.time) : Infinity, until(chartArchive));
  return chartArchive.slice(Math.max(0, archiveEnd - missing), archiveEnd).concat(shown, forming);
}

/** The levels of a daily bar, its high and low first. */
export function dayLevels(
  bar: Bar | undefined,
  kinds: readonly string[],
  readMode: ModeReader,
): ChartLevel[] {
  if (!bar) return [];
  const levels: ChartLevel[] = [];
  if (kinds.includes('High / Low') && Number.isFinite(bar.h) && Number.isFinite(bar.l))
    levels.push(
      { label: 'High of Day', tag: 'HOD', price: bar.h, color: colors.high, kind: 'extreme' },
      { label: 'Low of Day', tag: 'LOD', price: bar.l, color: colors.low, kind: 'extreme' },
    );
  // The reader is asked only when the mode is chosen, so an unchosen one costs no reading.
  const mode = kinds.includes('Mode') ? readMode(bar, dayFrame) : undefined;
  levels.push(...modeAndOpen(bar, dayFrame, kinds, mode));
  if (kinds.includes('Fibo'))
    levels.push(...fibonacciLevels(bar, part => ({ label: `Fib D ${part}`, tag: part })));
  return levels;
}

/** The levels of the units chosen beside the day, in their order. */
export function unitLevels(sources: readonly LevelSource[], readMode: ModeReader): ChartLevel[] {
  return sources.flatMap(({ frame, bar, kinds, mode, poc }) => {
    const levels: ChartLevel[] = [];
    const short = unitShort(frame);
    const { label: unit } = frame;
    if (poc) {
      const tag = `POC${poc.estimated ? '≈' : ''} ${short}`;
      levels.push({ label: tag, tag, price: poc.price, color: colors.poc, kind: 'poc' });
    }
    // A mode that the source already carries wins; the reader is asked only when there is none.
    const shownMode = kinds.includes('Mode') ? (mode ?? readMode(bar, frame)) : undefined;
    levels.push(...modeAndOpen(bar, frame, kinds, shownMode));
    if (kinds.includes('High / Low'))
      levels.push(
        { label: `High · ${unit}`, tag: `H ${short}`, price: bar.h, color: colors.high, kind: 'extreme' },
        { label: `Low · ${unit}`, tag: `L ${short}`, price: bar.l, color: colors.low, kind: 'extreme' },
      );
    if (kinds.includes('Fibo'))
      levels.push(
        ...fibonacciLevels(bar, part => ({ label: `Fib ${part} · ${unit}`, tag: `${part} ${short}` })),
      );
    return levels;
  });
}

/** The short name of a unit, as the price axis writes it. */
function unitShort({ key, week, days, period, rolling, minutes }: Frame): string {
  // The first match wins, so the order of these tests matters: fixed names such as that of
  // `last-2-weeks` come before the general rule for `days`.
  if (week) return '1S';
  if (key === 'last-2-weeks') return '2Sg';
  if (days) return `${days}Jg`;
  if (period) return { fortnight: '2S', month: '1M', 'trailing-month': '1Mg' }[period];
  // Rolling units are written in hours: 30 minutes give `0.5hg`.
  if (rolling) return `${(minutes ?? 0) / 60}hg`;
  if (key === 'tick') return '100t';
  return key === '1d' ? '1j' : key;
}

/**
 * An undefined `mode` means that it was not chosen or is not known, and simply adds no level; the
 * caller has already checked the choice. The opening is checked here, and left out when it is not
 * a finite number.
 */
function modeAndOpen(
  bar: Bar,
  frame: Frame,
  kinds: readonly string[],
  mode: LevelSource['mode'],
): ChartLevel[] {
  const levels: ChartLevel[] = [];
  const short = unitShort(frame);
  if (mode)
    levels.push({
      label: `Mode ${mode.estimated ? '≈ ' : ''}· ${frame.label}`,
      tag: `${mode.estimated ? '≈' : ''}M ${short}`,
      price: mode.price,
      color: colors.mode,
      kind: 'mode',
    });
  if (kinds.includes('Open') && Number.isFinite(bar.o))
    levels.push({
      label: `Open · ${frame.label}`,
      tag: `O ${short}`,
      price: bar.o,
      color: colors.open,
      kind: 'opening',
    });
  return levels;
}

/**
 * The caller supplies `name`, because the day and the other units word the same ratio differently.
 * A ratio without a price is dropped rather than drawn at a wrong place. For a bar with high 110,
 * low 90, open 100 and close 105, the ratio 0.236 gives 110 - 20 × 0.236 = 105.28, shown as 23,6
 * %.
 */
function fibonacciLevels(bar: Bar, name: (part: string) => { label: string; tag: string }): ChartLevel[] {
  return fibonacci.flatMap(ratio => {
    const price = fibonacciPrice(bar, ratio);
    if (price === undefined) return [];
    return [{ ...name(`${fibLabel(ratio * 100)} %`), price, color: colors.fib, kind: 'fib' }];
  });
}
