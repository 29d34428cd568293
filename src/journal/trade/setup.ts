import { supportResistance, type TestedLevel } from '../../chart/indicators/chart-price-indicators';
import { barAtTime, isWholeBar } from '../../market-time/candles/bars';
import { mean } from '../../market-time/indicators/means';
import type { Bar } from '../../market-time/types';
import { rangeOf, reachOf } from '../measures';
import type { RangeBreakout } from '../outlook/types';
import { hasSoundPrices, isKnownBy, mixesContracts } from '../readings/observed-bar';
import type { RangeReentry } from '../readings/range-reentries';
import type { RegimeShift } from '../readings/regime';
import type { BreakRetestSetup } from '../readings/setups';
import type { CueAverage } from '../types';
import type { ActivePullback } from './entry/active-pullback';
import { type SetupKind, setupLabel } from './setup-labels';
import type { JournalSetup } from './types';

/** What the setup of a unit is named from. Readings that are absent name nothing. */
export interface SetupFacts {
  /** Closed bars of the unit, oldest first. */
  bars: readonly Bar[];
  now: number;
  /** The quote. */
  price: number;
  tickSize: number;
  /** The end of a bar that doesn't name its own. */
  endFor(bar: Bar): number;
  regime?: RegimeShift;
  pullback?: ActivePullback;
  rangeBreakout?: RangeBreakout;
  breakRetest?: BreakRetestSetup;
  trendDirection?: number;
  rangeReentries?: readonly RangeReentry[];
  /** False while an opening gap is being filled: a range then means little. */
  rangeSetups?: boolean;
}

/** A setup that the price must still hold. */
interface Candidate {
  kind: SetupKind;
  direction: number;
  level?: number;
  bar?: Bar;
  /** Its bar's end unless another one is given, and the end of the bar after it. */
  end?: number;
  expiresAt?: number;
  averages?: readonly CueAverage[];
}

const averagePeriods = [10, 20, 35];
const rangeBars = 20;
const priorBars = 120;
const fewestPriorBars = 7;
const nearRange = 0.22;
/** What a whole number of ticks may be passed by: rounding only. */
const slack = 1 + 1e-7;

const endOf = ({ endFor }: SetupFacts, bar: Bar) => bar.endTime ?? endFor(bar);

/** Whether a bar is complete, sound and knows of nothing later than its end. */
function isClosed(bar: Bar, end: number, now: number): boolean {
  const isWhole = isWholeBar(bar) && hasSoundPrices(bar) && (bar.endTime ?? end) === end;
  return isWhole && bar.time < end && end <= now && isKnownBy(bar, end);
}

/** The setup that a candidate makes while its time runs and both its close and the quote are beyond its level. */
function nameSetup(facts: SetupFacts, candidate: Candidate): JournalSetup | undefined {
  const { now, price, tickSize } = facts;
  const { kind, direction, level, bar, averages } = candidate;
  if (!bar || level === undefined || Math.abs(direction) !== 1) return undefined;
  const { end = endOf(facts, bar) } = candidate;
  const { expiresAt = end + (end - bar.time) } = candidate;
  if (!isClosed(bar, end, now) || !(now < expiresAt)) return undefined;
  const isBeyond = (value: number) => {
    const distance = (value - level) * direction;
    return kind === 'pullback' ? distance > 0 : distance >= reachOf(tickSize);
  };
  if (!isBeyond(bar.c) || !isBeyond(price)) return undefined;
  return {
    side: direction > 0 ? 'buy' : 'sell',
    setupLabel: setupLabel(kind, direction),
    level,
    time: end - 1,
    averages,
  };
}

/** False breakouts whose return goes with the long averages, the newest first. */
function bounces({ rangeReentries = [], price, tickSize }: SetupFacts): Candidate[] {
  return rangeReentries
    .filter(({ provisional, alignment, direction, sma, ema }) => {
      const isPast = (average: number | undefined) => (price - average!) * direction >= reachOf(tickSize);
      return !provisional && alignment === 'aligned' && isPast(sma) && isPast(ema);
    })
    .sort((a, b) => b.bar.time - a.bar.time)
    .map(({ direction, level, bar }) => ({ kind: 'bounce', direction, level, bar }));
}

/** The bars before the latest one, when each had closed by its start. */
function barsBefore(facts: SetupFacts, count: number): readonly Bar[] {
  const { bars } = facts;
  const latest = bars[bars.length - 1];
  const before = bars.slice(Math.max(0, bars.length - 1 - count), -1);
  return before.every(bar => isClosed(bar, endOf(facts, bar), latest.time)) ? before : [];
}

/** A bar that touched a simple average and closed on with the trend: the average that it came closest to. */
function averagePullback(facts: SetupFacts): JournalSetup | undefined {
  const { bars, price, tickSize, trendDirection: direction } = facts;
  const latest = bars[bars.length - 1];
  if (!latest || !direction || !((latest.c - latest.o) * direction > 0)) return undefined;
  const wick = direction > 0 ? latest.l : latest.h;
  const recent = bars.slice(Math.max(0, bars.length - 1 - rangeBars), -1);
  if (!recent.length) return undefined;
  const range = mean(recent.map(rangeOf));
  const touch = Math.max(2 * tickSize, 0.25 * range) * slack;
  const reach = Math.max(4 * tickSize, 0.5 * range) * slack;

  let best: JournalSetup | undefined;
  let nearest = Infinity;
  for (const length of averagePeriods) {
    const context = barsBefore(facts, length);
    if (context.length < length) continue;
    const level = mean(context.map(({ c }) => c));
    const distance = Math.abs(wick - level);
    if (!((context[length - 1].c - level) * direction > 0) || distance > touch || distance >= nearest)
      continue;
    if ((price - level) * direction > reach) continue;
    const averages: CueAverage[] = [{ family: 'SMA', length, price: level }];
    const setup = nameSetup(facts, { kind: 'pullback', direction, level, bar: latest, averages });
    if (!setup) continue;
    best = { ...setup, setupLabel: `${setup.setupLabel} on SMA ${length}` };
    nearest = distance;
  }
  return best;
}

interface KnownLevels {
  from: readonly unknown[];
  levels: readonly TestedLevel[];
}

const knownLevels = new WeakMap<readonly Bar[], KnownLevels>();

/** The support and the resistance before the latest bar, which can't be a touch of its own level. */
function precedingLevels(bars: readonly Bar[], prior: readonly Bar[], tickSize: number) {
  const from = [tickSize, bars.length, prior[0], prior[prior.length - 1]];
  let known = knownLevels.get(bars);
  if (!known?.from.every((value, index) => value === from[index])) {
    const settings = { touches: 2, ticks: 10, requireSweep: false, lookback: priorBars };
    known = { from, levels: supportResistance(prior, tickSize, settings) };
    knownLevels.set(bars, known);
  }
  const priceOf = (field: TestedLevel['field']) => known.levels.find(level => level.field === field)?.price;
  return { support: priceOf('l'), resistance: priceOf('h') };
}

/** The latest bar's turn at a price where the market had turned before. */
function horizontalSetup(facts: SetupFacts): JournalSetup | undefined {
  const { bars, price, tickSize } = facts;
  const latest = bars[bars.length - 1];
  const direction = latest && Math.sign(latest.c - latest.o);
  if (!direction) return undefined;
  const prior = barsBefore(facts, priorBars);
  if (prior.length < fewestPriorBars || mixesContracts([...prior, latest])) return undefined;

  const { support, resistance } = precedingLevels(bars, prior, tickSize);
  const level = direction > 0 ? support : resistance;
  if (level === undefined) return undefined;
  const isRange = resistance! > support!;
  const isInside = (value: number) => !isRange || (value > support! && value < resistance!);
  const near = Math.min(10 * tickSize, isRange ? nearRange * (resistance! - support!) : Infinity);
  const beyond = (value: number) => (value - level) * direction;
  const wick = direction > 0 ? latest.l : latest.h;
  if (beyond(wick) > 2 * tickSize * slack || beyond(price) > near * slack) return undefined;
  if (!isInside(latest.c) || !isInside(price)) return undefined;
  return nameSetup(facts, { kind: 'horizontal', direction, level, bar: latest });
}

/** The break of price and volume, that of a range, then a broken level that was tested again. */
function breakouts({
  bars,
  regime,
  rangeBreakout,
  breakRetest,
  rangeSetups = true,
}: SetupFacts): Candidate[] {
  const found: Candidate[] = [];
  if (regime?.active && regime.phase === 'confirmed' && regime.confirmedAt !== undefined)
    found.push({ ...regime, kind: 'breakout', end: regime.confirmedAt });
  if (rangeSetups && rangeBreakout?.status === 'confirmed') {
    const { direction, boundary, bar = bars[bars.length - 1], confirmedAt } = rangeBreakout;
    found.push({ kind: 'breakout', direction, level: boundary, bar, end: confirmedAt });
  }
  if (breakRetest?.retestTime !== undefined)
    found.push({ ...breakRetest, kind: 'retest', bar: barAtTime(bars, breakRetest.retestTime) });
  return found;
}

function firstSetup(facts: SetupFacts, candidates: readonly Candidate[]): JournalSetup | undefined {
  for (const candidate of candidates) {
    const setup = nameSetup(facts, candidate);
    if (setup) return setup;
  }
  return undefined;
}

/**
 * Names the setup that the latest closed bar of a unit shows, for display: it doesn't allow an entry. A setup lives
 * during the bar after its own.
 */
export function classifyJournalSetup(facts: SetupFacts): JournalSetup | undefined {
  const { now, price, tickSize, pullback, rangeSetups = true } = facts;
  if (!Number.isFinite(now + price) || !(tickSize > 0 && tickSize < Infinity)) return undefined;
  const isWithTrend = pullback !== undefined && (pullback.bar.c - pullback.bar.o) * pullback.direction > 0;
  return (
    firstSetup(facts, [...(rangeSetups ? bounces(facts) : []), ...breakouts(facts)]) ??
    averagePullback(facts) ??
    (isWithTrend ? nameSetup(facts, { ...pullback, kind: 'pullback' }) : undefined) ??
    (rangeSetups ? horizontalSetup(facts) : undefined)
  );
}
