import { applyPrice } from '../candles/bars';
import type { Bar } from '../types';

/** Names of the two order-block overlays. */
export const bullishOrderBlock = 'Bullish Order Block';
export const bearishOrderBlock = 'Bearish Order Block';

const lookback = 40;
/** Bars before an impulse whose range it has to break, and among which its base is looked for. */
const rangeBars = 6;
/** Bars that a touch waits for the candle that reclaims the zone. */
const touchLife = 2;

/** The last opposite candle before an impulse: a zone of demand below the price or of supply above it. */
export interface OrderBlockZone {
  /** Start of the base candle: the zone's identity. */
  time: number;
  /** Start of the impulse that confirmed the zone. */
  confirmed: number;
  low: number;
  high: number;
  bullish: boolean;
}

/** What the price does on its return into a zone. */
export interface OrderBlockReaction {
  zone: OrderBlockZone;
  side: 1 | -1;
  /** Inside the zone; reclaimed by the candle that still forms; reclaimed by a closed one. */
  state: 'testing' | 'forming' | 'confirmed';
  time: number;
  bar: Bar;
  /** Start of the bar that began the touch. */
  touchTime: number;
}

/** Whether the bar at `index` moves towards `side` and closes beyond the range of the bars before it. */
function isImpulse(bars: readonly Bar[], index: number, side: 1 | -1): boolean {
  const { o, c } = bars[index];
  for (let other = index - rangeBars; other < index; other++)
    if (!(side > 0 ? c > bars[other].h : c < bars[other].l)) return false;
  return (c - o) * side > 0;
}

/**
 * The zones of one direction that no later close went through, oldest impulse first. Prices are read times the
 * direction, so that a bearish zone is a bullish one upside down.
 */
export function activeOrderBlocks(bars: readonly Bar[], direction: number): OrderBlockZone[] {
  const recent = bars.slice(-lookback);
  const side = direction > 0 ? 1 : -1;
  const farEdge = side > 0 ? 'l' : 'h';
  const blocks: OrderBlockZone[] = [];
  let worstClose = Infinity;
  for (let index = recent.length - 1; index >= rangeBars; index--) {
    const impulse = recent[index];
    if (isImpulse(recent, index, side)) {
      const base = recent.slice(index - rangeBars, index).findLast(({ o, c }) => (c - o) * side < 0);
      if (base && worstClose >= base[farEdge] * side && !blocks.some(({ time }) => time === base.time))
        blocks.push({
          time: base.time,
          confirmed: impulse.time,
          low: base.l,
          high: base.h,
          bullish: side > 0,
        });
    }
    worstClose = Math.min(worstClose, impulse.c * side);
  }
  return blocks.reverse();
}

function isValidBar({ time, o, h, l, c }: Bar): boolean {
  return [time, o, h, l, c].every(Number.isFinite) && h >= Math.max(o, c) && l <= Math.min(o, c);
}

function isValidZone({ time, confirmed, low, high, bullish }: OrderBlockZone): boolean {
  return [time, confirmed, low, high].every(Number.isFinite) && typeof bullish === 'boolean' && low <= high;
}

/**
 * The returns into the given zones that matter now, newest first. `current` is the forming bar and `price` the live
 * price. One unsound bar leaves no reaction: a hole in the history could hide that a zone was broken.
 */
export function orderBlockReactions(
  closed: readonly Bar[] | undefined,
  zones: readonly OrderBlockZone[] | undefined,
  current?: Bar,
  price?: number,
): OrderBlockReaction[] {
  if (!closed || !zones) return [];
  const bars = closed.slice(-lookback).filter(({ time }) => !current || !(time >= current.time));
  const live = current && applyPrice(current, price);
  if (live) bars.push(live);
  if (!bars.length || !bars.every(isValidBar)) return [];
  const reference = Number.isFinite(price) ? price! : bars.at(-1)!.c;
  return zones
    .filter(isValidZone)
    .flatMap(zone => {
      const reaction = lastReaction(zone, bars, live);
      return reaction && isStanding(reaction, reference) ? [reaction] : [];
    })
    .sort((a, b) => b.time - a.time || +(b.state === 'confirmed') - +(a.state === 'confirmed'));
}

/** The edge that a candle has to win back, and the one beyond which the zone is lost. */
function edges({ bullish, low, high }: OrderBlockZone) {
  return bullish
    ? { side: 1 as const, edge: high, limit: low }
    : { side: -1 as const, edge: low, limit: high };
}

function lastReaction(
  zone: OrderBlockZone,
  bars: readonly Bar[],
  live: Bar | undefined,
): OrderBlockReaction | undefined {
  const { side, edge, limit } = edges(zone);
  let touch: number | undefined;
  let reaction: OrderBlockReaction | undefined;
  let reactionIndex = -1;
  for (let index = 1; index < bars.length; index++) {
    const bar = bars[index];
    if (bar.time <= zone.confirmed) continue;
    if ((bar.c - limit) * side < 0) return undefined;
    if (touch !== undefined && index - touch > touchLife) touch = undefined;

    const overlaps = bar.l <= zone.high && bar.h >= zone.low;
    const touches = overlaps && (touch !== undefined || (bars[index - 1].c - edge) * side > 0);
    if (touches) touch ??= index;
    if (touch === undefined) continue;
    const reclaims = (bar.c - edge) * side > 0 && (bar.c - bar.o) * side > 0;
    if (!touches && !reclaims) continue;

    const reclaimed = bar === live ? 'forming' : 'confirmed';
    reactionIndex = index;
    reaction = {
      zone,
      side,
      state: reclaims ? reclaimed : 'testing',
      time: bar.time,
      bar,
      touchTime: bars[touch].time,
    };
    if (reclaims) touch = undefined;
  }
  return reactionIndex >= bars.length - 2 ? reaction : undefined;
}

/** Whether the price now still agrees with what the reaction says. */
function isStanding({ zone, state }: OrderBlockReaction, price: number): boolean {
  const { side, edge, limit } = edges(zone);
  if ((price - limit) * side < 0) return false;
  const reclaimed = (price - edge) * side > 0;
  return state === 'forming' || reclaimed === (state === 'confirmed');
}
