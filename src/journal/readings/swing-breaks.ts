import { firstBarFrom } from '../../market-time/candles/bars';
import type { Bar } from '../../market-time/types';
import { reachOf, usualTick } from '../measures';
import type { JournalSource, UnitWindow } from '../types';
import { hasSoundPrices, isKnownBy } from './observed-bar';
import { activeReentries, type RangeReentry } from './range-reentries';

/** Bars that a new extreme must exceed, and that frame a range. */
export const swingBreakLookback = 12;

/** Closed bars after a break during which it is read. */
const followBars = 3;
const readBars = swingBreakLookback + 5 + 1;

/** A new high or low, and what the market has made of it. */
export interface SwingBreakReading {
  /** 1 a new high, -1 a new low. */
  side: 1 | -1;
  field: 'h' | 'l';
  bar: Bar;
  end: number;
  /** The extreme of the twelve bars before, and the new one. */
  previous: number;
  extreme: number;
  extension: number;
  /** The extension as a multiple of the usual range. */
  ratio: number;
  strength: 'weak' | 'moderate' | 'strong';
  /** Points back from the extreme that make a reaction. */
  recoveryThreshold: number;
  /** The price beyond which the reaction is a reversal. */
  oppositeEdge: number;
  phase: 'reversal' | 'watch' | 'holding' | 'unheld';
  recovered: number;
  /** The close is back inside the old range. */
  reclaimed: boolean;
  beyondTrigger: boolean;
  /** Read against the forming bar. */
  provisional: boolean;
  confirmed: boolean;
  reactionTime?: number;
}

/** The breaks and false breakouts of a unit at a time; each list holds the high side first. */
export interface SwingBreakAssessment {
  /** The newest live break of each side, read on closed bars only. */
  closed: readonly SwingBreakReading[];
  /** What to show now: it may hang on the forming bar. */
  signals: readonly SwingBreakReading[];
  closedReentries: readonly RangeReentry[];
  reentries: readonly RangeReentry[];
}

export interface SwingBreakWindow extends Partial<Pick<UnitWindow, 'endFor' | 'rolling'>> {
  now: number;
  intervalMs: number;
  tickSize?: number;
  /** Whether the forming bar is read. */
  includeProvisional?: boolean;
}

const nothing: SwingBreakAssessment = { closed: [], signals: [], closedReentries: [], reentries: [] };

/** A bar with the end up to which it is known. */
interface TimedBar {
  bar: Bar;
  end: number;
}

const isValid = (bar: Bar, cutoff: number) =>
  !bar.partial && !bar.incomplete && hasSoundPrices(bar) && isKnownBy(bar, cutoff);

/** The newest sound bars that had closed by now; a bad one or another contract ends them. */
function closedBars(closed: readonly Bar[], now: number, endFor: (bar: Bar) => number): TimedBar[] {
  const found: TimedBar[] = [];
  let contract: string | undefined;
  for (let index = firstBarFrom(closed, now) - 1; index >= 0 && found.length < readBars; index--) {
    const bar = closed[index];
    const end = endFor(bar);
    if (end > now && !found.length) continue;
    const next = found[found.length - 1]?.bar.time ?? Infinity;
    if (!(end > bar.time && end <= now && end <= next)) break;
    if (!isValid(bar, end) || bar.forming || bar.closed === false) break;
    contract ??= bar.contractCode;
    if (bar.contractCode && bar.contractCode !== contract) break;
    found.push({ bar, end });
  }
  return found.reverse();
}

/** The forming bar when it follows the closed ones and is up to date. */
function liveBar(
  source: JournalSource,
  bars: readonly TimedBar[],
  window: SwingBreakWindow,
  endFor: (bar: Bar) => number,
): TimedBar | undefined {
  const { current, inProgress, lastTradeTime } = source;
  const { now, rolling = false, includeProvisional = true } = window;
  if (!includeProvisional || !current || inProgress === false || lastTradeTime! > now) return undefined;
  if (!isValid(current, now) || current.closed === true) return undefined;
  if (current.time > now || current.time < bars[bars.length - 1].end) return undefined;
  const end = endFor(current);
  if (!(end < Infinity && (rolling ? end >= now : end > now))) return undefined;
  const { contractCode } = current;
  const isForeign = ({ bar }: TimedBar) => Boolean(bar.contractCode) && bar.contractCode !== contractCode;
  return contractCode && bars.some(isForeign) ? undefined : { bar: current, end: now };
}

type Break = Pick<
  SwingBreakReading,
  | 'side'
  | 'field'
  | 'bar'
  | 'end'
  | 'previous'
  | 'extreme'
  | 'extension'
  | 'ratio'
  | 'strength'
  | 'recoveryThreshold'
  | 'oppositeEdge'
>;

/** The new extreme that a bar makes over the twelve bars before the place `index`. */
function breakAt(
  bars: readonly TimedBar[],
  index: number,
  { bar, end }: TimedBar,
  side: 1 | -1,
  tick: number,
): Break | undefined {
  const field = side > 0 ? 'h' : 'l';
  let previous = -Infinity * side;
  let ranges = 0;
  for (let at = index - swingBreakLookback; at < index; at++) {
    const before = bars[at].bar;
    if ((before[field] - previous) * side > 0) previous = before[field];
    ranges += before.h - before.l;
  }
  const extreme = bar[field];
  const extension = (extreme - previous) * side;
  if (!(extension >= tick)) return undefined;
  const meanRange = ranges / swingBreakLookback;
  const ratio = extension / Math.max(tick, meanRange);
  const before = bars[index - 1].bar;
  return {
    side,
    field,
    bar,
    end,
    previous,
    extreme,
    extension,
    ratio,
    strength: ratio >= 0.75 ? 'strong' : ratio >= 0.25 ? 'moderate' : 'weak',
    recoveryThreshold: Math.max(2 * tick, 0.25 * meanRange, 0.5 * extension),
    oppositeEdge: side > 0 ? Math.min(bar.l, before.l) : Math.max(bar.h, before.h),
  };
}

/** Reads a break against the close of a bar. */
function readBreak(found: Break, sample: Bar, provisional: boolean, tick: number): SwingBreakReading {
  const { side, extreme, previous, oppositeEdge, recoveryThreshold, bar } = found;
  const recovered = (extreme - sample.c) * side;
  const responds = recovered >= recoveryThreshold;
  const beyondTrigger = (oppositeEdge - sample.c) * side >= tick;
  const confirmed = !provisional && responds && sample.time > bar.time && beyondTrigger;
  const holds = (sample.c - previous) * side >= tick;
  const phase = confirmed ? 'reversal' : responds ? 'watch' : holds ? 'holding' : 'unheld';
  return {
    ...found,
    phase,
    recovered,
    reclaimed: (previous - sample.c) * side >= tick,
    beyondTrigger,
    provisional,
    confirmed,
    reactionTime: phase === 'watch' || confirmed ? sample.time : undefined,
  };
}

/** The newest break of a side on the last closed bars, while it still is news. */
function closedBreak(
  bars: readonly TimedBar[],
  side: 1 | -1,
  { now, intervalMs }: SwingBreakWindow,
  tick: number,
): Break | undefined {
  const oldest = Math.max(swingBreakLookback, bars.length - 1 - followBars);
  for (let index = bars.length - 1; index >= oldest; index--) {
    const found = breakAt(bars, index, bars[index], side, tick);
    if (!found) continue;
    const length = Math.max(intervalMs, found.end - found.bar.time);
    return now - found.end < (followBars + 1) * length ? found : undefined;
  }
  return undefined;
}

/** The breaks of the last twelve bars' range and the returns into it, as a unit shows them at `now`. */
export function assessSwingBreaks(source: JournalSource, window: SwingBreakWindow): SwingBreakAssessment {
  const { now, intervalMs, tickSize } = window;
  if (!Number.isFinite(now) || !(intervalMs > 0) || source.partial || source.incomplete) return nothing;
  const endFor = window.endFor ?? ((bar: Bar) => bar.endTime ?? bar.time + intervalMs);
  const bars = closedBars(source.closed, now, endFor);
  if (bars.length < swingBreakLookback) return nothing;
  const live = liveBar(source, bars, window, endFor);
  const size = tickSize! > 0 ? tickSize! : usualTick;
  const tick = reachOf(size);

  const closed: SwingBreakReading[] = [];
  const signals: SwingBreakReading[] = [];
  const last = bars[bars.length - 1].bar;
  for (const side of [1, -1] as const) {
    const found = closedBreak(bars, side, window, tick);
    const reading = found && readBreak(found, last, false, tick);
    if (reading) closed.push(reading);
    const forming = live && breakAt(bars, bars.length, live, side, tick);
    if (forming) signals.push(readBreak(forming, live.bar, true, tick));
    else if (reading)
      signals.push(live && !reading.confirmed ? rereadBreak(reading, live.bar, tick) : reading);
  }

  const read = bars.map(({ bar }) => bar);
  const context = { history: source.closed, tickSize: size, intervalMs, now };
  const closedReentries = activeReentries(read, bars[bars.length - 1].end, false, context);
  const reentries = live ? activeReentries([...read, live.bar], now, true, context) : closedReentries;
  return { closed, signals, closedReentries, reentries };
}

/** The forming bar's view of a closed break, where it differs. */
function rereadBreak(reading: SwingBreakReading, current: Bar, tick: number): SwingBreakReading {
  const now = readBreak(reading, current, true, tick);
  const isSame =
    now.phase === reading.phase &&
    now.reclaimed === reading.reclaimed &&
    now.beyondTrigger === reading.beyondTrigger;
  return isSame ? reading : now;
}

const priorities = { reversal: 3, holding: 2, watch: 1, unheld: 0 } as const;
const strengthVotes = { weak: 0.25, moderate: 0.5, strong: 0.75 } as const;

/** The structure vote as the closed breaks of swings amend it. */
export function swingBreakStructureVote(
  base: number | undefined,
  signals: readonly SwingBreakReading[],
): number | undefined {
  const [first, second] = signals
    .filter(({ provisional, phase }) => !provisional && phase !== 'unheld')
    .sort((a, b) => priorities[b.phase] - priorities[a.phase] || b.bar.time - a.bar.time);
  if (!first) return base;
  // One bar that broke both ways says nothing.
  if (second && second.bar.time === first.bar.time && second.phase === first.phase) return base;
  const { side, phase, strength } = first;
  if (phase === 'watch') return base && Math.sign(base) === side ? base * 0.5 : base;
  if (phase === 'reversal') {
    const agreeing = base && Math.sign(base) === -side ? Math.abs(base) : 0;
    return -side * Math.max(0.75, agreeing);
  }
  const vote = side * strengthVotes[strength];
  return base ? (base + vote) / 2 : vote;
}
