import { type StructureMark, structureLiquidity } from '../../chart/detectors/chart-zones';
import {
  activeFairValueGaps,
  activeInverseFairValueGaps,
  type FairValueZone,
} from '../../market-time/structure/fair-value-gaps';
import {
  activeOrderBlocks,
  type OrderBlockReaction,
  type OrderBlockZone,
  orderBlockReactions,
} from '../../market-time/structure/order-blocks';
import { chartStructurePivots } from '../../market-time/structure/patterns';
import type { Bar } from '../../market-time/types';

/** A close beyond a swing, and the return to its price. Indices are places among the bars read. */
export interface BreakRetestSetup {
  direction: 1 | -1;
  level: number;
  breakIndex: number;
  retestIndex?: number;
  time: number;
  retestTime?: number;
}

/** A price gap with the start of the bar that made it, or that turned it. */
export type GapZone = FairValueZone & { time: number };

interface StructureHistory {
  structure: readonly StructureMark[];
  /** The bullish and the bearish blocks. */
  orderBlocks: readonly [OrderBlockZone[], OrderBlockZone[]];
  orderBlockBars: readonly Bar[];
}

/** The price-action setups that the closed bars of a unit show. */
export interface SetupHistory extends StructureHistory {
  breakout?: BreakRetestSetup;
  fvg: readonly GapZone[];
  ifvg: readonly GapZone[];
}

interface StructureReading {
  /** The last mark of each kind. */
  structure: Partial<Record<StructureMark['kind'], StructureMark>>;
  /** The bullish and the bearish block that are closest to the price. */
  orderBlocks: readonly OrderBlockZone[];
  structureVote?: 1 | -1;
  voteKind?: StructureMark['kind'] | 'Order Block';
}

/** The setups at a price. */
export interface SetupReading extends StructureReading {
  orderBlockReactions: readonly OrderBlockReaction[];
  breakout?: BreakRetestSetup;
  fvg?: GapZone;
  ifvg?: GapZone;
}

const historyLength = 80;
const blockBars = 40;
const pivotWidth = 2;
/** Bars after which a swing can be broken, and after which its break is no longer a setup. */
const pivotDelay = 3;
const breakLife = 12;
const leastBars = 6;
/** Newest bars on which a structure event is news. */
const newsBars = 3;

/** Whether a close goes through a swing that the standing setup has not broken already. */
function breaks(
  setup: BreakRetestSetup | undefined,
  direction: 1 | -1,
  level: number | undefined,
  before: number,
  close: number,
): boolean {
  if (level === undefined || (before - level) * direction > 0 || !((close - level) * direction > 0))
    return false;
  return setup?.direction !== direction || setup.level !== level;
}

/** The last break of a swing that still holds, with its retest. */
function breakAndRetest(bars: readonly Bar[]): BreakRetestSetup | undefined {
  if (bars.length < leastBars) return undefined;
  const usable = new Map<number, { high?: number; low?: number }>();
  for (const { index, field, price } of chartStructurePivots(bars, pivotWidth, pivotWidth)) {
    const place = index + pivotDelay;
    const at = usable.get(place) ?? {};
    usable.set(place, field === 'h' ? { ...at, high: price } : { ...at, low: price });
  }
  let high: number | undefined;
  let low: number | undefined;
  let setup: BreakRetestSetup | undefined;
  for (let index = 1; index < bars.length; index++) {
    const bar = bars[index];
    const before = bars[index - 1].c;
    const pivots = usable.get(index);
    high = pivots?.high ?? high;
    low = pivots?.low ?? low;
    if (setup) {
      const { direction, level, breakIndex, retestIndex } = setup;
      const beyond = (bar.c - level) * direction;
      if (index - breakIndex > breakLife || beyond < 0) setup = undefined;
      else if (beyond > 0 && retestIndex === undefined && (direction > 0 ? bar.l <= level : bar.h >= level))
        setup = { ...setup, retestIndex: index, retestTime: bar.time };
    }
    if (breaks(setup, 1, high, before, bar.c))
      setup = { direction: 1, level: high!, breakIndex: index, time: bar.time };
    else if (breaks(setup, -1, low, before, bar.c))
      setup = { direction: -1, level: low!, breakIndex: index, time: bar.time };
  }
  return setup;
}

/** The structure events of the last bars, the levels still open and the order blocks. */
function structureSetupHistory(closed: readonly Bar[]): StructureHistory {
  const bars = closed.slice(-historyLength);
  const since = bars[Math.max(0, bars.length - newsBars)]?.time;
  return {
    structure: structureLiquidity(bars).filter(({ end }) => end === undefined || end >= since),
    orderBlocks: [activeOrderBlocks(bars, 1), activeOrderBlocks(bars, -1)],
    orderBlockBars: bars.slice(-blockBars),
  };
}

/** Reads the setups of closed bars once, for any price after them. */
export function marketSetupHistory(closed: readonly Bar[]): SetupHistory {
  const bars = closed.slice(-historyLength);
  const dated = (gap: FairValueZone): GapZone => ({ ...gap, time: bars[gap.index].time });
  return {
    breakout: breakAndRetest(bars),
    fvg: activeFairValueGaps(bars).map(dated),
    ifvg: activeInverseFairValueGaps(bars).map(dated),
    ...structureSetupHistory(bars),
  };
}

type Zone = Pick<FairValueZone, 'low' | 'high'>;

/** The zone closest to a price, the newer of equal ones; the newest without a price. */
function closestZone<Z extends Zone>(zones: readonly Z[], price: number | undefined): Z | undefined {
  if (!Number.isFinite(price)) return zones[zones.length - 1];
  let closest: Z | undefined;
  let least = Infinity;
  for (const zone of zones) {
    const distance = Math.max(zone.low - price!, price! - zone.high, 0);
    if (distance > least) continue;
    closest = zone;
    least = distance;
  }
  return closest;
}

/** The single zone that holds a price; nothing when none or several do. */
export function soleZoneAt<Z extends Zone>(zones: readonly Z[], price: number | undefined): Z | undefined {
  const holding = zones.filter(({ low, high }) => price! >= low && price! <= high);
  return holding.length === 1 ? holding[0] : undefined;
}

/** The structure events and order blocks at a price. */
function marketStructureSetups(
  history: Pick<StructureHistory, 'structure' | 'orderBlocks'>,
  price: number | undefined,
): StructureReading {
  const structure: StructureReading['structure'] = {};
  for (const mark of history.structure) structure[mark.kind] = mark;
  const orderBlocks = history.orderBlocks.flatMap(blocks => closestZone(blocks, price) ?? []);
  const signal = history.structure.findLast(({ end }) => end !== undefined);
  const voter = signal ?? soleZoneAt(orderBlocks, price);
  if (!voter) return { structure, orderBlocks };
  return {
    structure,
    orderBlocks,
    structureVote: voter.bullish ? 1 : -1,
    voteKind: signal?.kind ?? 'Order Block',
  };
}

/** The setups at a price, with what the forming bar makes of them. */
export function marketSetups(
  history: SetupHistory,
  current: Bar | undefined,
  price: number | undefined,
): SetupReading {
  const { orderBlocks, orderBlockBars, breakout, fvg, ifvg } = history;
  const open = current
    ? fvg.filter(({ low, high, bullish }) => (bullish ? current.l > low : current.h < high))
    : fvg;
  return {
    ...marketStructureSetups(history, price),
    orderBlockReactions: orderBlockReactions(orderBlockBars, orderBlocks.flat(), current, price),
    breakout,
    fvg: closestZone(open, price),
    ifvg: closestZone(ifvg, price),
  };
}
