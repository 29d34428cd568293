import { firstBarFrom } from '../../../market-time/candles/bars';
import { replayFillMarks } from '../../../trading/simulated/ledger';
import type { FillMark } from '../../../trading/simulated/types';
import type { SessionEquity } from '../view/feeds';
import { accountValue, type Valuation, valuationOf } from './account-value';
import type { RecordedReplay } from './types';

/** The account as far as it has been followed. */
interface Walk {
  /** Number of fills that were applied. */
  filled: number;
  net: number;
  latent: number;
  peak: number;
  drawdown: number;
}

type Prices = { time: number; c: number; h?: number; l?: number };

function sample(walk: Walk, mark: FillMark, price: number, valuation: Valuation): void {
  const { net, latent } = accountValue(mark, price, valuation);
  walk.net = net;
  walk.latent = latent;
  walk.peak = Math.max(walk.peak, net);
  walk.drawdown = Math.max(walk.drawdown, walk.peak - net);
}

function passBar(walk: Walk, marks: FillMark[], { time, h, l, c }: Prices, valuation: Valuation): void {
  if (!Number.isFinite(time) || !Number.isFinite(c)) return;
  while (walk.filled < marks.length && marks[walk.filled].time <= time) {
    const fill = marks[walk.filled++];
    sample(walk, fill, fill.price, valuation);
  }
  const mark = marks[walk.filled - 1];
  if (!mark?.size) return;
  if (mark.time !== time && Number.isFinite(h) && Number.isFinite(l)) {
    // The order of the extremes is unknown: the favourable one first gives the deepest fall that the bar allows.
    sample(walk, mark, mark.size > 0 ? h! : l!, valuation);
    sample(walk, mark, mark.size > 0 ? l! : h!, valuation);
  }
  sample(walk, mark, c, valuation);
}

/**
 * A reader of one replay state's equity under its present costs; nothing before the first fill. Each reading goes on
 * from the one before, so a playing replay pays nothing per bar, and a new reader tells the same as an old one.
 */
export function createReplayEquityTracker(state: RecordedReplay): () => SessionEquity | undefined {
  const valuation = valuationOf(state.contract, state.costs);
  const settled: Walk = { filled: 0, net: 0, latent: 0, peak: 0, drawdown: 0 };
  let next = 0;
  return () => {
    const { bars } = state.replayData;
    const marks = replayFillMarks(state.orders);
    // The trader may still trade on the newest bar: it is settled only once another has followed.
    const newest = state.revealed - 1;
    while (next < newest) {
      if (!marks[settled.filled - 1]?.size)
        next = Math.min(newest, Math.max(next, firstBarFrom(bars, marks[settled.filled]?.time ?? Infinity)));
      if (next < newest) passBar(settled, marks, bars.at(next++)!, valuation);
    }
    const walk = { ...settled };
    if (newest >= 0) passBar(walk, marks, bars.at(newest)!, valuation);
    if (state.last) passBar(walk, marks, { time: state.last.time, c: state.last.price }, valuation);
    if (!walk.filled) return undefined;
    const { net, latent, drawdown } = walk;
    return { net, latent, drawdown, open: Math.abs(marks[walk.filled - 1].size), unit: valuation.unit };
  };
}
