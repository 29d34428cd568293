import type { ChartInput } from '../types';

type Moment = Pick<ChartInput, 'endTime' | 'unit' | 'cutoff' | 'now'>;

/** The first moment that the bars on screen know nothing of. */
export function knownUntil({ endTime, unit, cutoff }: Moment): number {
  // The latest trade of a 100-tick candle, and of the moment, still belongs to what is known.
  return endTime !== undefined && unit && unit.key !== 'tick' ? cutoff : cutoff + 1;
}

/** Changes once a second: often enough for what reads all minutes of a day while a hundred trades a second come in. */
export function studyPulse({ endTime, cutoff, now }: Moment): number {
  return endTime === undefined ? Math.floor(now / 1000) : cutoff;
}
