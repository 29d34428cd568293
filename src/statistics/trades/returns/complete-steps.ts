import { firstBarFrom, isWholeBar } from '../../../market-time/candles/bars';
import type { Bar } from '../../../market-time/types';
import type { PlacedBars } from '../replay/types';
import { isPositive } from './cash-flows';

const second = 1000;

/** A period in which every second traded. */
export interface CompleteStep {
  /** Its end. */
  time: number;
  close: number;
  contractCode?: string;
}

function isWholeSecond(bar: Bar): boolean {
  const { time, endTime, o, h, l, c } = bar;
  const isSound = isPositive(h) && isPositive(l) && h >= Math.max(o, c) && l <= Math.min(o, c);
  return isSound && isWholeBar(bar) && (endTime ?? time + second) === time + second;
}

function completeStep(bars: PlacedBars, first: number, start: number, interval: number) {
  const seconds = interval / second;
  const last = bars.at(first + seconds - 1);
  if (last?.time !== start + interval - second) return undefined;
  for (let offset = 0; offset < seconds; offset++) {
    const bar = bars.at(first + offset)!;
    if (bar.time !== start + offset * second || bar.contractCode !== last.contractCode || !isWholeSecond(bar))
      return undefined;
  }
  return { time: start + interval, close: last.c, contractCode: last.contractCode };
}

/**
 * A reader of the complete steps that have ended at a time. They don't depend on the account, so each is looked at
 * once, however often the replay goes back.
 */
export function readCompleteSteps(bars: PlacedBars, interval: number): (through: number) => CompleteStep[] {
  const steps: CompleteStep[] = [];
  let next = 0;
  return through => {
    while (next < bars.length) {
      const start = Math.floor(bars.at(next)!.time / interval) * interval;
      if (start + interval > through) break;
      const step = completeStep(bars, next, start, interval);
      if (step) steps.push(step);
      next = firstBarFrom(bars, start + interval);
    }
    return steps.slice(0, firstBarFrom(steps, through + 1));
  };
}
