import { hasAllTrades, isWholeBar } from '../../market-time/candles/bars';
import type { Bar } from '../../market-time/types';
import type { JournalSource } from '../types';
import { assessCandleSequence, type CandleSequence } from './candle-sequence';
import { hasSoundPrices, isKnownBy, mixesContracts } from './observed-bar';

/** The most that the forming candle may take of the candle factor. */
export const liveCandleVoteShare = 0.5;

/** The vote of the forming candle with the two before it, or alone. */
export interface LiveCandleVote {
  vote: number;
  bars: readonly Bar[];
  /** Its part of the candle factor: it grows with the elapsed time of the candle. */
  share: number;
  currentOnly: boolean;
}

/** Weights of the newest candle, the one before and the one before that. */
const ageWeights = [0.6, 0.25, 0.15];
/** Bodies smaller than this share of the range say nothing. */
const leastBody = 0.15;
/** Age of the last trade from which the forming candle no longer speaks for the market. */
const staleAfter = 90_000;

/** The weighted bodies of the last three bars, from -1 to 1; nothing when none of them can be read. */
function bodyVote(bars: readonly Bar[], typicalRange = 0): number | undefined {
  let sum = 0;
  let total = 0;
  for (let age = 0; age < ageWeights.length; age++) {
    const bar = bars[bars.length - 1 - age];
    if (!bar) break;
    const { o, h, l, c } = bar;
    const range = h - l;
    if (!Number.isFinite(o + h + l + c) || !(range >= 0)) continue;
    total += ageWeights[age];
    const scale = Math.max(0.45 * range, 0.5 * typicalRange);
    if (scale > 0 && Math.abs(c - o) >= leastBody * range)
      sum += ageWeights[age] * Math.max(-1, Math.min(1, (c - o) / scale));
  }
  return total ? sum / total : undefined;
}

/** Reads the sequence of closed bars as it stood when the last one ended. */
function closedSequence(bars: readonly Bar[]): CandleSequence | undefined {
  const last = bars[bars.length - 1];
  if (!last || !Number.isFinite(last.time)) return undefined;
  const spacings = [last.endTime! - last.time, last.time - (bars[bars.length - 2]?.time ?? Number.NaN)];
  const intervalMs = spacings.find(length => Number.isFinite(length) && length >= 1000) ?? 60_000;
  const now = Number.isFinite(last.endTime) ? last.endTime! : last.time + intervalMs;
  return assessCandleSequence(bars, { now, intervalMs });
}

/** The vote of the last closed candles; a weak sequence takes some of it away, never more. */
export function recentCandleVote(
  bars: readonly Bar[],
  typicalRange: number | undefined,
  { sequence = closedSequence(bars) }: { sequence?: CandleSequence } = {},
): number | undefined {
  const vote = bodyVote(bars, typicalRange);
  if (vote === undefined || !sequence?.available) return vote;
  const { bars: read, features, direction, voteMultiplier } = sequence;
  const modulates =
    Math.max(read.length, features.length) >= 2 &&
    direction === Math.sign(vote) &&
    Number.isFinite(voteMultiplier);
  return modulates ? vote * Math.max(0, Math.min(1, voteMultiplier)) : vote;
}

export interface LiveVoteWindow {
  now: number;
  intervalMs: number;
  endFor?(bar: Bar): number;
  /** The forming bar slides with the clock and may end exactly now. */
  rolling?: boolean;
  /** Read the forming bar alone: the one before it belongs to another session. */
  currentOnly?: boolean;
}

/** The vote of the forming candle; nothing unless it and the bars before it are whole, joined and up to date. */
export function liveCandleVote(
  source: JournalSource,
  typicalRange: number | undefined,
  { now, intervalMs, endFor, rolling = false, currentOnly = false }: LiveVoteWindow,
): LiveCandleVote | undefined {
  const { closed, current, lastTradeTime } = source;
  if (!Number.isFinite(now) || !(intervalMs > 0 && intervalMs < Infinity)) return undefined;
  if (!current || closed.length < 2) return undefined;
  if (source.partial || source.incomplete || source.inProgress === false) return undefined;
  if (lastTradeTime! > now) return undefined;

  const bars = [...closed.slice(currentOnly ? -1 : -2), current];
  let previousEnd: number | undefined;
  for (const bar of bars) {
    const isForming = bar === current;
    if (isForming ? bar.closed === true || !hasAllTrades(bar) : !isWholeBar(bar)) return undefined;
    if (!hasSoundPrices(bar) || bar.time > now) return undefined;
    if (previousEnd !== undefined && (currentOnly ? bar.time < previousEnd : bar.time !== previousEnd))
      return undefined;
    const end = endFor ? endFor(bar) : (bar.endTime ?? bar.time + intervalMs);
    if (!(end > bar.time && end < Infinity)) return undefined;
    const isInTime = isForming ? end > now || (rolling && end === now) : end <= now;
    if (!isInTime || !isKnownBy(bar, isForming ? now : end)) return undefined;
    previousEnd = end;
  }
  if (mixesContracts(bars)) return undefined;
  const lastTrade = [current.lastTrade, current.lastTime, lastTradeTime].find(Number.isFinite);
  if (lastTrade !== undefined && now - lastTrade > staleAfter) return undefined;

  const vote = bodyVote(currentOnly ? [current] : bars, typicalRange);
  if (vote === undefined) return undefined;
  const elapsed = (now - current.time) / (previousEnd! - current.time);
  return { vote, bars, share: liveCandleVoteShare * Math.min(1, elapsed), currentOnly };
}
