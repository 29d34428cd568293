import type { OutcomeSample } from '../../journal/statistics/types';
import type { TradeIdea } from '../../journal/trade/types';
import type { Bar } from '../../market-time/types';
import { alignedHorizons, type FrameStudy, warmUpBars } from './frame-study';
import { levelBars, qualifiedSide, watchSignalPlan } from './signal-plan';

/** How a past entry ended, and after how many bars where that is certain. */
export interface PastOutcome {
  result: keyof OutcomeSample['count'];
  bars?: number;
}

/** Which past signals are like the present one. */
export interface SampleQuestion {
  study: FrameStudy;
  higher: readonly FrameStudy[];
  side: number;
  barsHeld: number;
  tickSize: number;
  reversal: boolean;
  rewardRisk: number;
}

/** Whether a bar went as far as a price, upwards or downwards. */
export const reached = (bar: Bar, price: number, side: number): boolean =>
  side > 0 ? bar.h >= price : bar.l <= price;

/** Plays an entry over the bars after its signal; only the first of them can fill it. */
export function outcome(
  bars: readonly Bar[],
  { side, entry, stop, target }: Pick<TradeIdea, 'side' | 'entry' | 'stop' | 'target'>,
): PastOutcome {
  const filledAtOpen = (bars[0].o - entry) * side <= 0;
  if (!filledAtOpen && !reached(bars[0], entry, -side)) return { result: 'unfilled' };
  for (const [index, bar] of bars.entries()) {
    const exit = (result: 'stop' | 'target') => ({ result, bars: index + 1 });
    const wasOpen = index > 0 || filledAtOpen;
    if (wasOpen && (bar.o - stop) * side <= 0) return exit('stop');
    if (wasOpen && (bar.o - target) * side >= 0) return exit('target');
    const [stopped, paid] = [reached(bar, stop, -side), reached(bar, target, side)];
    if (stopped && !paid) return exit('stop');
    if (paid)
      return !stopped && (wasOpen || (bar.c - target) * side >= 0) ? exit('target') : { result: 'ambiguous' };
  }
  return { result: 'open' };
}

/**
 * Counts how like signals ended in the loaded bars of one market. Each past signal is played once. A count that finds
 * no time left answers nothing, and gets further at the next call.
 */
export function createLocalSamples() {
  const played = new Map<string, PastOutcome | undefined>();
  const counted = new Map<string, { inputs: readonly unknown[]; sample: OutcomeSample }>();

  function play({ study, barsHeld, tickSize, reversal, rewardRisk }: SampleQuestion, index: number) {
    const { bars, interval: frameMs } = study;
    const signal = study.reading(index)!;
    const market = { bars, asOf: signal.end, frameMs, horizonMs: barsHeld * frameMs };
    const idea = watchSignalPlan(signal, tickSize, reversal, rewardRisk, market);
    return idea && 'entry' in idea ? outcome(bars.slice(index + 1, index + 1 + barsHeld), idea) : undefined;
  }

  function countCases(question: SampleQuestion, hasTime: () => boolean): OutcomeSample | undefined {
    const { study, higher, side, barsHeld, reversal, rewardRisk } = question;
    const { key, bars, interval } = study;
    const count = { target: 0, stop: 0, open: 0, unfilled: 0, ambiguous: 0 };
    const exits: number[] = [];
    let hasPlayed = false;
    for (let index = bars.length - barsHeld - 1; index >= warmUpBars; index--) {
      const signal = study.reading(index)!;
      if (qualifiedSide(signal, reversal) !== side) continue;
      const last = bars[index + barsHeld];
      if (last.time !== signal.bar.time + barsHeld * interval) continue;
      if (!alignedHorizons(higher, signal.end, side, reversal)) continue;
      // Older bars that arrive change the levels, a corrected bar the end. At the far end of a full study they leave one by one.
      const depth = Math.ceil(Math.min(index, levelBars) / 100);
      const id = [key, signal.end, reversal, rewardRisk, depth, last.h, last.l, last.c].join();
      if (!played.has(id)) {
        if (hasPlayed && !hasTime()) return undefined;
        played.set(id, play(question, index));
        hasPlayed = true;
      }
      const past = played.get(id);
      if (!past) continue;
      count[past.result]++;
      if (past.bars) exits.push(past.bars * interval);
      // An earlier entry must have run out by this signal.
      if (past.result !== 'unfilled') index -= barsHeld - 1;
    }
    const entered = count.target + count.stop + count.open + count.ambiguous;
    const middle = (exits.sort((a, b) => a - b).length - 1) / 2;
    const median = exits.length ? (exits[Math.floor(middle)] + exits[Math.ceil(middle)]) / 2 : undefined;
    return {
      count,
      entered,
      total: entered + count.unfilled,
      duration: { count: exits.length, median, resolution: interval },
    };
  }

  return (question: SampleQuestion, hasTime: () => boolean): OutcomeSample | undefined => {
    const { study, higher, side, reversal, rewardRisk } = question;
    const inputs = [study, ...higher, side, reversal, rewardRisk];
    const known = counted.get(study.key);
    if (known?.inputs.every((input, place) => input === inputs[place])) return known.sample;
    const sample = countCases(question, hasTime);
    if (sample) counted.set(study.key, { inputs, sample });
    return sample;
  };
}
