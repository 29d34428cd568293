import { firstBarFrom, soundPrices } from '../../../market-time/candles/bars';
import type { Bar } from '../../../market-time/types';
import { barLength, continuesRun } from '../../bar-succession';
import type { JournalSource } from '../../types';

/** A closed bar with its end. */
export interface EndedBar {
  bar: Bar;
  end: number;
}

const readBars = 500;

/**
 * The newest closed bars known at a time that follow each other without a gap or a change of contract. Averages over
 * them never span a hole.
 */
export function closedRun(
  source: readonly Bar[] | Pick<JournalSource, 'closed' | 'incomplete' | 'partial'>,
  asOf: number,
  frameMs: number,
): EndedBar[] {
  const series = 'closed' in source ? source : { closed: source };
  if (series.incomplete || series.partial) return [];
  const started = firstBarFrom(series.closed, asOf);
  let run: EndedBar[] = [];
  let previousEnd = 0;
  let previousCode: string | undefined;
  for (let index = Math.max(0, started - readBars); index < started; index++) {
    const bar = series.closed[index];
    const end = bar.endTime ?? bar.time + frameMs;
    if (end > asOf || bar.forming || bar.partial) continue;
    if (
      !soundPrices(bar) ||
      bar.incomplete ||
      barLength(bar.time, end, frameMs) !== frameMs ||
      bar.lastTime! > asOf
    ) {
      run = [];
      continue;
    }
    const code = bar.contractCode ?? bar.contractId;
    const isRoll = code && previousCode && code !== previousCode;
    if (!continuesRun(previousEnd, bar.time, frameMs) || isRoll) run = [];
    run.push({ bar, end });
    previousEnd = end;
    previousCode = code;
  }
  return run;
}
