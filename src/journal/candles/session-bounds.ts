import { equityIntradayBounds, externalBounds } from '../../feeds/shown-bounds';
import type { MarketState } from '../../feeds/types';
import { type BarBounds, slotStart } from '../../market-time/candles/external-chart-history';
import type { BarSeries, Frame } from '../../market-time/types';

type Unit = Pick<Frame, 'key' | 'minutes'>;

interface KnownBounds {
  inputs: readonly unknown[];
  bounds: BarBounds<Unit>;
}

const known = new WeakMap<MarketState, Map<string, KnownBounds>>();

/** How far the bars of VevozudU lie off the grid of their length; the other sources keep to it. */
function anchorOf(state: MarketState, { minutes = 0 }: Unit, direct: BarSeries | undefined): number {
  if (state.feedProvider !== 'zirivez') return 0;
  const bar = direct?.closed.at(-1) ?? direct?.current;
  return bar ? bar.time % (minutes * 60_000) : 0;
}

/**
 * The bounds of the bars of an intraday unit, as the shown market cuts them. It is the same function until the hours or
 * the grid change: what was rebuilt with it stays good.
 */
export function journalTradeBounds(
  state: MarketState,
  frame: Unit,
  direct: BarSeries | undefined,
): BarBounds<Unit> {
  const isStock = state.contract?.secType === 'STK';
  const anchor = anchorOf(state, frame, direct);
  const grid = state.replayTime === undefined ? undefined : state.grids?.get(frame.key);
  if (!grid && !isStock && !anchor) return externalBounds;

  const live = state.replayTime === undefined ? state : undefined;
  const hours = {
    regularHours: state.regularHours,
    extendedHours: live?.extendedHours,
    equityExtendedHours: live?.equityExtendedHours,
  };
  const inputs = [...Object.values(hours), anchor, grid];
  let units = known.get(state);
  if (!units) known.set(state, (units = new Map()));
  const before = units.get(frame.key);
  if (before?.inputs.every((input, index) => input === inputs[index])) return before.bounds;

  const bounds: BarBounds<Unit> = grid
    ? (_, time) => ({ start: grid.bucketTime(time), end: grid.endTime(time) })
    : isStock
      ? (unit, time) => equityIntradayBounds(hours, unit, time)
      : ({ minutes = 0 }, time) => {
          const width = minutes * 60_000;
          const start = slotStart(time - anchor, width) + anchor;
          return { start, end: start + width };
        };
  units.set(frame.key, { inputs, bounds });
  return bounds;
}
