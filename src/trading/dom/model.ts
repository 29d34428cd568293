import type { VolumeProfile } from '../../feeds/order-flow/dom-session-volume';
import type { MarketDepth, MarketState } from '../../feeds/types';
import { tickPrice } from '../../market-time/levels/price-grid';
import type { Frame } from '../../market-time/types';
import { ladderLevels } from './levels';
import { domLastTick, domReferenceTick } from './prices';
import type { DomRow, NativeRows, OwnOrder } from './types';

/** Which rows the ladder shows and what fills them. */
export interface RowOptions {
  frames?: readonly Frame[];
  count?: number;
  /** The market's own tick when absent. */
  centerTick?: number;
  /** Levels outside the block get no row. */
  locked?: boolean;
  byVolume?: boolean;
  minPrice?: number;
  maxPrice?: number;
  indicator?: string;
  orders?: readonly OwnOrder[];
  profile?: VolumeProfile;
  nativeBook?: NativeRows;
  /** The volume column shows the native book's figures. */
  nativeVolume?: boolean;
  /** Exactly these rows, in this order: nothing may move while the trader aims at one. */
  heldTicks?: readonly number[];
}

/** The rows of the ladder, top row first. */
export function domRows(market: MarketState | undefined, now: number, options: RowOptions = {}): DomRow[] {
  const { count = 201, byVolume, indicator, heldTicks, profile, nativeBook, nativeVolume } = options;
  const tickSize = market?.contract?.tickSize ?? Number.NaN;
  const lower = Math.ceil((options.minPrice ?? -Infinity) / tickSize - 1e-8);
  const upper = Math.floor((options.maxPrice ?? Infinity) / tickSize + 1e-8);
  if (!market || !(Number.isFinite(tickSize) && tickSize > 0) || lower > upper) return [];

  const isInside = (tick: number) => tick >= lower && tick <= upper;
  const depth = market.replayTime === undefined ? market.depth : undefined;
  const lastTick = domLastTick(market);
  const rows = new Map<number, DomRow>();
  function addRow(tick: number): DomRow {
    const native = nativeBook?.get(tick);
    const row: DomRow = {
      tick,
      price: tickPrice(tick, tickSize),
      volume: nativeVolume ? (native?.volume ?? undefined) : profile?.volumeAtTick(tick),
      estimatedVolume: !nativeVolume && Boolean(profile?.estimatedAtTick(tick)),
      labels: [],
      last: tick === lastTick,
      bidDepth: native ? (native.bid ?? undefined) : depthAt(depth, 'bid', tick),
      askDepth: native ? (native.ask ?? undefined) : depthAt(depth, 'ask', tick),
      buy: undefined,
      sell: undefined,
      ownOrders: [],
    };
    rows.set(tick, row);
    return row;
  }

  const ticks =
    heldTicks ??
    (byVolume
      ? tradedTicks(options).filter(isInside)
      : block(options.centerTick ?? domReferenceTick(market), count, lower, upper));
  for (const tick of ticks) addRow(tick);

  const levelsMakeRows = !(heldTicks || byVolume || options.locked);
  for (const { label, price } of ladderLevels(market, options.frames ?? [], now, profile?.poc, indicator)) {
    const tick = Math.round(price / tickSize);
    if (isInside(tick)) (rows.get(tick) ?? (levelsMakeRows ? addRow(tick) : undefined))?.labels.push(label);
  }

  for (const order of options.orders ?? []) {
    if (!Number.isFinite(order.price)) continue;
    const tick = Math.round(order.price! / tickSize);
    const row = rows.get(tick) ?? (heldTicks ? undefined : addRow(tick));
    if (!row) continue;
    row[order.side] = (row[order.side] ?? 0) + order.quantity;
    row.ownOrders.push(order);
  }

  const all = [...rows.values()];
  if (heldTicks) return all;
  const kept = indicator ? all.filter(row => row.labels.length || row.ownOrders.length) : all;
  if (!byVolume) return kept.sort((a, b) => b.tick - a.tick);
  return kept
    .sort((a, b) => (b.volume ?? 0) - (a.volume ?? 0) || b.tick - a.tick)
    .filter((row, index) => index < count || row.ownOrders.length);
}

/** The ticks around a centre, highest first. The block keeps its size and slides to stay inside the bounds. */
function block(center: number | undefined, count: number, lower: number, upper: number): number[] {
  const highestFirst = upper - count + 1;
  const around = center! - Math.floor(count / 2);
  const wanted = Number.isSafeInteger(around) ? around : Number.isFinite(upper) ? highestFirst : lower;
  const first = Math.max(lower, Math.min(wanted, highestFirst));
  const final = Math.min(upper, first + count - 1);
  const ticks: number[] = [];
  if (Number.isSafeInteger(first) && Number.isSafeInteger(final))
    for (let tick = final; tick >= first; tick--) ticks.push(tick);
  return ticks;
}

function tradedTicks({ nativeVolume, nativeBook, profile }: RowOptions): number[] {
  if (!nativeVolume) return profile?.tradedTicks() ?? [];
  return [...(nativeBook ?? [])].filter(([, row]) => Number.isFinite(row.volume)).map(([tick]) => tick);
}

function depthAt(depth: MarketDepth | undefined, side: 'bid' | 'ask', tick: number): number | undefined {
  const best = depth?.best?.[side];
  return depth?.[side].get(tick) ?? (best?.tick === tick ? best.size : undefined);
}
