import { isFirstOfContract, isWholeBar } from '../../market-time/candles/bars';
import { calendarDay, globexBounds } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { barSuccession, nextBarStart } from '../bar-succession';
import { candleFrameWindow, frameDuration } from '../unit-window';
import type { BiasCase, BiasStudy, TouchDeadline, VolatilityEntry } from './types';

/** Fewest comparable cases from which a frequency, a chance or a median is shown. */
export const minimumPotCases = 25;

/** What rounding may take from a price that was brought to the range of a past case. */
export const priceDust = 1e-8;

/** The bars that followed a past case like the present. */
export interface ComparableWindow {
  /** Place of the case's bar. */
  index: number;
  /** Place of the first bar after the window. */
  stop: number;
  /** The bias never changed. */
  stayed: boolean;
  /** Mean range at the case: distances are measured in it. */
  scale: number;
}

/** The comparable cases of a study for one deadline. */
export interface ComparableWindows {
  windows: readonly ComparableWindow[];
  /** The end of every bar of the study. */
  ends: readonly number[];
  /** Delays are told in ms, else in bars. */
  elapsed: boolean;
}

/** What the past must share with the present. */
export interface PresentState {
  direction?: number;
  volatility?: VolatilityEntry;
}

/** The bias and the volatility at the last bar of a study. */
export function presentState({ directions, volatility, regime, bars }: BiasStudy): PresentState {
  const last = bars.length - 1;
  return { direction: directions[last] ?? regime?.direction, volatility: volatility[last] };
}

/** Deadlines whose windows are kept for a study. */
const keptDeadlines = 8;
const known = new WeakMap<BiasStudy, Map<string, ComparableWindows>>();

/** Whether bars follow each other by trading days: each whole, of one contract and at its place. */
function followsDay(before: number, bar: Bar, end: number): boolean {
  if (!isWholeBar(bar) || isFirstOfContract(bar)) return false;
  return barSuccession(before, bar.time) === 'rested' && end === globexBounds(bar.time).end;
}

/** Whether each bar fails to continue the one before it. */
function findBreaks(study: BiasStudy, ends: readonly number[], deadline: TouchDeadline): boolean[] {
  const { key, bars, maximumGap = Infinity } = study;
  const byDays = deadline.completeGlobexSessions && key === '1d';
  return bars.map((bar, index) => {
    if (!index) return false;
    const before = bars[index - 1];
    if (bar.contractCode !== before.contractCode) return true;
    if (!(bar.time > before.time && ends[index] > ends[index - 1])) return true;
    if (byDays) return !followsDay(ends[index - 1], bar, ends[index]);
    if (bar.time - before.time <= maximumGap) return false;
    // Time goes on while the market rests; a number of bars doesn't reach across.
    return deadline.ms === undefined || barSuccession(ends[index - 1], bar.time) !== 'rested';
  });
}

function readWindows(study: BiasStudy, deadline: TouchDeadline, present: PresentState): ComparableWindows {
  const { key, bars, directions, volatility, potCases } = study;
  const { endFor } = candleFrameWindow(key, bars);
  const ends = bars.map(endFor);
  const breaks = findBreaks(study, ends, deadline);
  const last = bars.length - 1;
  const { direction } = present;

  function windowAfter({ index }: Pick<BiasCase, 'index'>): ComparableWindow | undefined {
    const end = deadline.ms === undefined ? Infinity : ends[index] + deadline.ms;
    const limit = deadline.count === undefined ? last : index + deadline.count;
    if (limit > last || (end !== Infinity && ends[last] < end)) return undefined;
    let stayed = true;
    let stop = index + 1;
    for (; stop <= limit; stop++) {
      if (breaks[stop]) return undefined;
      const { time, h, l } = bars[stop];
      if (time >= end) break;
      if (directions[stop] === undefined || !Number.isFinite(h - l)) return undefined;
      if (ends[stop] > end) break;
      if (directions[stop] !== direction) stayed = false;
    }
    if (stop === index + 1) return undefined;
    // The next day would begin before the deadline, yet the window doesn't hold it.
    if (deadline.completeGlobexSessions && key === '1d' && nextBarStart(ends[stop - 1], calendarDay) < end)
      return undefined;
    return { index, stop, stayed, scale: volatility[index]!.average };
  }

  const band = present.volatility?.band;
  const alike = potCases.filter(
    each => each.direction === direction && band !== undefined && volatility[each.index]?.band === band,
  );
  return {
    windows: alike.map(windowAfter).filter(window => window !== undefined),
    ends,
    elapsed: deadline.ms !== undefined || frameDuration(key) !== undefined,
  };
}

/** The past cases with the present bias and volatility whose price is known until the deadline, the oldest first. */
export function comparableWindows(
  study: BiasStudy,
  deadline: TouchDeadline,
  present: PresentState = presentState(study),
): ComparableWindows {
  const { count, ms, completeGlobexSessions } = deadline;
  const question = [count, ms, completeGlobexSessions, present.direction, present.volatility?.band].join();
  let answers = known.get(study);
  if (!answers) known.set(study, (answers = new Map()));
  let found = answers.get(question);
  if (!found) {
    found = readWindows(study, deadline, present);
    answers.set(question, found);
    if (answers.size > keptDeadlines) answers.delete(answers.keys().next().value!);
  }
  return found;
}
