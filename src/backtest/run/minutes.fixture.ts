import { Tape } from '../../../desk/market/tape';
import { minute } from '../../market-time/time/clock';
import type { HistoryBar } from '../types';

/** The simulated market's NQ bars between two times; another seed makes another market. */
export function tapeBars(from: string, to: string, seed = 1, ms = minute): HistoryBar[] {
  return new Tape(seed)
    .bars({ offset: 0, volume: 'nq' }, { ms }, Date.parse(from), Date.parse(to), Infinity)
    .map(({ time, o, h, l, c, v }) => ({ time, o, h, l, c, v }));
}
