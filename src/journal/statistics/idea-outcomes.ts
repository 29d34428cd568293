import type { Bar } from '../../market-time/types';
import { frameDuration } from '../unit-window';
import { type ComparableWindow, comparableWindows, presentState, priceDust } from './comparable-windows';
import { medianOf } from './touch-odds';
import type { BiasStudy, OutcomeSample, TouchDeadline } from './types';

/** A trade to replay on past cases. Its prices were set against a quote. */
export type ReplayedIdea = {
  side: number;
  entry: number;
  stop: number;
  target: number;
  /** False for an entry that waits. */
  marketImmediate?: boolean;
} & (
  | { durationMs: number; completeGlobexSessions?: boolean; bars?: undefined }
  | { bars: number; durationMs?: undefined; completeGlobexSessions?: undefined }
);

type Ending = keyof OutcomeSample['count'];

/** The prices of an idea at a past case; the upper and the lower one end the trade. */
interface CaseLevels {
  trigger: number;
  upper: number;
  lower: number;
}

/** Where a bar ended a trade that it held from its open, or entered on its way; nothing when it touched no level. */
function barEnding(
  { o, h, l, c }: Bar,
  { trigger, upper, lower }: CaseLevels,
  isHeld: boolean,
): 'upper' | 'lower' | 'ambiguous' | undefined {
  const reachesUpper = h >= upper - priceDust;
  const reachesLower = l <= lower + priceDust;
  if (isHeld && o >= upper - priceDust) return 'upper';
  if (isHeld && o <= lower + priceDust) return 'lower';
  if (reachesUpper && reachesLower) return 'ambiguous';
  // An entry on the way counts only when the bar must have passed it before the level.
  if (reachesUpper) return isHeld || o < trigger || c >= upper - priceDust ? 'upper' : 'ambiguous';
  if (reachesLower) return isHeld || o > trigger || c <= lower + priceDust ? 'lower' : 'ambiguous';
  return undefined;
}

/** The deadline for a trade; a waiting entry gets as long to be filled as the trade may last. */
function deadlineOf(idea: ReplayedIdea, isDelayed: boolean): TouchDeadline {
  if (idea.durationMs === undefined) return { count: idea.bars };
  const { durationMs, completeGlobexSessions } = idea;
  return { ms: isDelayed ? 2 * durationMs : durationMs, completeGlobexSessions };
}

/** The windows from the newest back that share no bar and whose bars are known. */
function separateWindows(
  bars: readonly Bar[],
  windows: readonly ComparableWindow[],
  accepts?: (index: number) => boolean,
): ComparableWindow[] {
  const kept: ComparableWindow[] = [];
  let limit = Infinity;
  for (const window of windows.toReversed()) {
    const { index, stop } = window;
    if (stop > limit || (accepts && !accepts(index))) continue;
    if (!bars.slice(index + 1, stop).every(({ o, c }) => Number.isFinite(o + c))) continue;
    limit = index;
    kept.push(window);
  }
  return kept;
}

/**
 * How a trade would have ended in past situations with the same bias and volatility as at the end of `reference`, its
 * prices brought to their usual range. Nothing when the studies can't tell.
 */
export function tradeIdeaOutcomes(
  study: BiasStudy,
  quote: number,
  idea: ReplayedIdea,
  { accepts, reference = study }: { accepts?(index: number): boolean; reference?: BiasStudy } = {},
): OutcomeSample | undefined {
  const present = presentState(reference);
  const { side, entry, stop: stopPrice, target, durationMs = Infinity } = idea;
  if (study.pending || reference.pending || !present.volatility) return undefined;
  if (reference.directions[reference.bars.length - 1] === undefined) return undefined;
  const isDelayed = entry !== quote;
  if (idea.completeGlobexSessions && (isDelayed || idea.marketImmediate === false)) return undefined;

  const { windows, ends, elapsed } = comparableWindows(study, deadlineOf(idea, isDelayed), present);
  const { bars, key } = study;
  const { average } = present.volatility;
  const count: OutcomeSample['count'] = { target: 0, stop: 0, ambiguous: 0, open: 0, unfilled: 0 };
  const durations: number[] = [];

  function replay({ index, stop, scale }: ComparableWindow): Ending {
    const { c } = bars[index];
    const priceOf = (price: number) => c + ((price - quote) * scale) / average;
    const levels: CaseLevels = {
      trigger: priceOf(entry),
      upper: priceOf(side > 0 ? target : stopPrice),
      lower: priceOf(side > 0 ? stopPrice : target),
    };
    const { trigger } = levels;
    let entered = isDelayed ? undefined : ends[index];
    for (let place = index + 1; place < stop; place++) {
      const bar = bars[place];
      if (ends[place] - (entered ?? ends[index]) > durationMs) break;
      const isHeld = entered !== undefined || Math.abs(bar.o - trigger) <= priceDust;
      if (!isHeld && (bar.l > trigger + priceDust || bar.h < trigger - priceDust)) continue;
      entered ??= ends[place];
      const ending = barEnding(bar, levels, isHeld);
      if (!ending) continue;
      if (ending === 'ambiguous') return ending;
      if (elapsed) durations.push(ends[place] - entered);
      return (ending === 'upper') === side > 0 ? 'target' : 'stop';
    }
    return entered === undefined ? 'unfilled' : 'open';
  }

  for (const window of separateWindows(bars, windows, accepts)) count[replay(window)]++;
  const entered = count.target + count.stop + count.ambiguous + count.open;
  return {
    count,
    entered,
    total: entered + count.unfilled,
    duration: { count: durations.length, median: medianOf(durations), resolution: frameDuration(key) },
  };
}
