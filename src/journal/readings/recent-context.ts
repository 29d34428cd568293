import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import type { BiasWeights } from '../types';
import { unitFrame } from '../unit-window';
import { type ReversalContext, reversalContext } from './reversal-context';
import type { SetupReading } from './setups';

const leastBars = 10;

/** The change of character or the sweep that ended on a bar and goes with its body. */
function structuralMark({ structure }: Pick<SetupReading, 'structure'>, bar: Bar): string | undefined {
  const side = Math.sign(bar.c - bar.o);
  return [structure.CHoCH, structure['Liquidity Sweeps']].find(
    mark => mark?.end === bar.time && (mark.bullish ? 1 : -1) === side,
  )?.kind;
}

/**
 * What the newest bar makes of the trend before it: the forming bar when one is given, else the last closed one. A
 * reversal counts only in its own time and while the price has not come back.
 */
export function recentContext(
  key: string,
  closed: readonly Bar[],
  { reversal: settings }: Pick<BiasWeights, 'reversal'>,
  setups: Pick<SetupReading, 'structure'>,
  time?: number,
  price?: number,
  current?: Bar,
): ReversalContext | undefined {
  const bar = current ?? closed[closed.length - 1];
  const frame = unitFrame(key);
  const minutes = frame?.minutes ?? 0;
  if (!bar || closed.length < leastBars || !(minutes > 0 && minutes < 1440)) return undefined;
  const duration = minutes * minute;

  const bars = current ? [...closed.slice(-leastBars), current] : closed;
  const context = reversalContext(bars, bars.length - 1, {
    enabled: settings.enabled && minutes <= settings.maxMinutes,
    bodyPercent: settings.bodyPercent,
    rangeRatio: settings.rangeRatio,
    volumeRatio: settings.volumeRatio,
    interval: frame!.rolling ? 0 : duration,
    forming: current !== undefined,
    structural: structuralMark(setups, bar),
  });
  if (context?.kind !== 'reversal') return current ? undefined : context;

  const end = bar.endTime ?? bar.time + duration;
  const [from, until] = current ? [bar.time, end] : [end, end + duration];
  if (time !== undefined && !(time >= from && time < until)) return undefined;
  const isBack = (price! - context.level!) * context.reversal! < -0.25 * context.range;
  return isBack ? undefined : { ...context, multiplier: settings.multiplier };
}
