/*
 * Decides whether new entries on one side should wait because a reversal candle against that side
 * was followed by a strong push. Recent closed bars go to the pattern detector, and each pattern
 * is paired with the candle right after it, which may still be forming. The first pattern whose
 * push is strong and not yet undone gives the block; without one the result is undefined and
 * nothing is blocked.
 */
import {
  type CandlestickPattern,
  detectCandlestickPatterns,
} from '../../../chart/detectors/candlestick-patterns';
import { firstBarFrom, isWholeBar } from '../../../market-time/candles/bars';
import type { Bar } from '../../../market-time/types';
import { average, rangeOf, reachOf } from '../../measures';
import { isKnownBy } from '../../readings/observed-bar';
import { sideName } from '../texts';
import type { ReversalBlock } from '../types';

export interface ReversalOptions {
  now: number;
  tickSize?: number;
  /** End of a bar that doesn't name it. */
  endFor(bar: Bar): number;
  /** The forming bar. */
  current?: Bar;
}

const reversalTypes = ['hammer', 'dragonfly', 'shooting-star', 'gravestone', 'pin-bar'];
const readBars = 24;
const lookback = 6;
/** Bars before the pattern that tell the usual range, and fewest that can. */
const usualBars = 5;
const leastUsualBars = 3;

interface Push {
  bar: Bar;
  pending: boolean;
}

/** Whether the candle after a pattern carries the price away from it. */
function isStrongPush(
  { o, h, l, c }: Bar,
  { direction, high, low }: CandlestickPattern,
  usualRange: number,
  tick: number,
): boolean {
  const range = h - l;
  const body = (c - o) * direction;
  const finish = direction > 0 ? c - l : h - c;
  const beyond = direction > 0 ? c - high : low - c;
  // The body has to meet the largest of three floors. With a usual range of 10 and a push ranging
  // 10.5, they include 5.775 and 8, so a body of 9 passes and one of 7 doesn't.
  return (
    range > 0 &&
    body >= Math.max(reachOf(2 * tick), 0.55 * range, 0.8 * usualRange) &&
    finish >= 0.75 * range &&
    beyond >= reachOf(tick)
  );
}

/** Blocks a side after a candle that turned against it was followed by a strong push. */
export function journalReversalEntryBlock(
  bars: readonly Bar[],
  { now, tickSize = 0, endFor, current }: ReversalOptions,
): ReversalBlock | undefined {
  // The tick size defaults to 0, so leaving it out also ends here without a block.
  if (!Number.isFinite(now) || !(tickSize > 0)) return undefined;
  const endOf = (bar: Bar) => bar.endTime ?? endFor(bar);
  const started = firstBarFrom(bars, now);
  // The slice is taken before the filter, so fewer than 24 bars may remain. Summing the prices
  // checks all four at once, as one NaN or infinity spoils the sum.
  const closed = bars.slice(Math.max(0, started - readBars), started).filter(bar => {
    const end = endOf(bar);
    return isWholeBar(bar) && Number.isFinite(bar.o + bar.h + bar.l + bar.c) && end > bar.time && end <= now;
  });
  const newest = closed[closed.length - 1];
  // Older than twice its own length, the newest bar no longer describes the present.
  if (!newest || now - endOf(newest) > 2 * (endOf(newest) - newest.time)) return undefined;

  const isForming =
    current !== undefined &&
    current.time <= now &&
    endOf(current) > now &&
    !current.partial &&
    !current.incomplete &&
    isKnownBy(current, now);

  function pushAfter(pattern: CandlestickPattern, index: number): Push | undefined {
    const { confirmedAt } = pattern;
    const isLast = index === closed.length - 1;
    const bar =
      confirmedAt === undefined
        ? isLast && isForming
          ? current
          : undefined
        : closed.find(({ time }) => time === confirmedAt);
    // The push has to start exactly where the pattern's bar ends; a gap between them, or no such
    // bar, gives no push.
    return bar?.time === endOf(closed[index]) ? { bar, pending: confirmedAt === undefined } : undefined;
  }

  for (const pattern of detectCandlestickPatterns(closed, { tickSize, types: reversalTypes, lookback })) {
    const { direction, invalid, high, low, name } = pattern;
    if ((direction !== 1 && direction !== -1) || invalid) continue;
    const index = closed.findIndex(({ time }) => time === pattern.last.time);
    const before = closed.slice(Math.max(0, index - usualBars), index);
    const push = pushAfter(pattern, index);
    if (!push || before.length < leastUsualBars) continue;
    if (!isStrongPush(push.bar, pattern, average(before, rangeOf)!, tickSize)) continue;
    const invalidation = direction > 0 ? low : high;
    // A later close at or past the pattern's far extreme cancels the block: for a bullish pattern
    // with a low of 100, a close of 100 does and 100.25 doesn't. A pending push has no later
    // closed bar to undo it.
    const isUndone = closed.some(
      ({ time, c }) => time > push.bar.time && (c - invalidation) * direction <= 0,
    );
    if (isUndone) continue;

    const blocked = sideName(-direction);
    const move = direction > 0 ? 'haussière' : 'baissière';
    return {
      allowed: false,
      code: 'opposing-reversal',
      label: `${blocked} en attente · retournement`,
      reason: push.pending
        ? `${name} suivi d’une forte poussée ${move} en cours. Attendre la clôture avant une nouvelle entrée ${blocked}.`
        : `${name} confirmé par une forte poussée ${move}. ${blocked} en attente tant que ce retournement tient.`,
      side: direction > 0 ? -1 : 1,
      invalidation,
      pending: push.pending,
    };
  }
  return undefined;
}
