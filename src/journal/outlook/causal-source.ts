import { firstBarFrom, hasAllTrades, isWholeBar, tradesPerTickBar } from '../../market-time/candles/bars';
import { barEnd, minute } from '../../market-time/time/clock';
import { historyLimit } from '../../market-time/time/frames';
import type { Bar, Frame } from '../../market-time/types';
import { hasSoundPrices } from '../readings/observed-bar';
import type { JournalSource } from '../types';
import { candleFrameWindow, unitFrame } from '../unit-window';
import type { CausalSource } from './types';

/** From this age on, a bar of 100 trades no longer speaks for the market. */
const tickLife = 90_000;

const isTickUnit = ({ key }: Pick<Frame, 'key'>) => key === 'tick';

function hasClosed(bar: Bar, end: number, time: number, isTick: boolean): boolean {
  return end <= time && isWholeBar(bar) && (!isTick || bar.count === tradesPerTickBar);
}

function isForming(bar: Bar, end: number, time: number, isTick: boolean): boolean {
  if (bar.closed) return false;
  if (!isTick) return end > time;
  const { count = 0 } = bar;
  return end <= time && Number.isInteger(count) && count > 0 && count < tradesPerTickBar;
}

/** Whether a closed bar, or the forming one, is sound and was known in full at a time. */
export function causalConsensusBar(
  bar: Bar | undefined,
  frame: Pick<Frame, 'key' | 'minutes'>,
  time: number,
  forming = false,
): boolean {
  if (!bar || !hasAllTrades(bar) || !hasSoundPrices(bar)) return false;
  const { time: start, v = 0 } = bar;
  if (!(start > 0 && start <= time && v >= 0 && v < Infinity)) return false;

  const isTick = isTickUnit(frame);
  const end = isTick ? (bar.endTime ?? Number.NaN) : barEnd(frame, bar);
  if (!Number.isFinite(end) || !(isTick ? end >= start : end > start)) return false;
  if (!(forming ? isForming : hasClosed)(bar, end, time, isTick)) return false;
  const latest = Math.min(end, time);
  return [bar.lastTime, bar.firstTrade, bar.lastTrade, bar.hTime, bar.lTime].every(
    stamp => stamp === undefined || (stamp >= start && stamp <= latest),
  );
}

interface KnownBars {
  inputs: readonly unknown[];
  bars: readonly Bar[];
}

const known = new WeakMap<readonly Bar[], KnownBars>();

/**
 * The newest sound bars that had closed by a time, oldest first. It is the same list until another one has closed:
 * analyses are remembered by it.
 */
function closedBars(
  { closed, revision }: JournalSource,
  frame: Pick<Frame, 'key' | 'minutes'>,
  time: number,
): readonly Bar[] {
  let count = firstBarFrom(closed, time + 1);
  while (count > 0 && barEnd(frame, closed[count - 1]) > time) count--;
  const inputs = [frame.key, revision, closed.length, count, closed[count - 1]];
  const before = known.get(closed);
  if (before?.inputs.every((input, index) => input === inputs[index])) return before.bars;

  const bars: Bar[] = [];
  let nextStart = Infinity;
  for (let index = count - 1; index >= 0 && bars.length < historyLimit; index--) {
    const bar = closed[index];
    if (!causalConsensusBar(bar, frame, time) || barEnd(frame, bar) > nextStart) continue;
    bars.push(bar);
    nextStart = bar.time;
  }
  bars.reverse();
  known.set(closed, { inputs, bars });
  return bars;
}

/**
 * The bars of a unit as they were known at a time, even where the list already holds later ones. Nothing once the unit
 * has fallen silent: an old bar must not speak for the market.
 */
export function causalConsensusSource(
  source: JournalSource | undefined,
  frame: Pick<Frame, 'key' | 'minutes'>,
  time: number,
  allowForming: boolean,
  allowFormingTicks = false,
): CausalSource | undefined {
  if (!source?.closed || source.incomplete || source.rollingWindow) return undefined;
  const closed = closedBars(source, frame, time);
  const last = closed.at(-1);
  if (!last) return undefined;
  const lastEnd = barEnd(frame, last);

  const isTick = isTickUnit(frame);
  const { current } = source;
  // A bar that a reconnection has cut changes nothing in the last confirmed reading.
  const isFollowed = allowForming && !source.partial && source.inProgress !== false;
  const isNew =
    isFollowed &&
    current !== undefined &&
    causalConsensusBar(current, frame, time, true) &&
    current.time >= lastEnd &&
    (!isTick || (allowFormingTicks && time - current.endTime! < tickLife));
  if (isNew) return { closed, current };
  const life = isTick ? tickLife : 2 * minute * (frame.minutes ?? Number.NaN);
  return time - lastEnd < life ? { closed } : undefined;
}

/** The bars of a unit for the log of its bias, the forming one included. */
export function chartBiasLogSource(
  key: string,
  source: JournalSource | undefined,
  time: number,
): CausalSource | undefined {
  if (!source || !Number.isFinite(time)) return undefined;
  const frame = unitFrame(key) ?? { key, minutes: candleFrameWindow(key, source).intervalMs / minute };
  return causalConsensusSource(source, frame, time, true, true);
}
