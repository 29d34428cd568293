/*
 * Builds short bar lists around a zone from 98 to 102 and checks first which blocks survive, then
 * which reaction a return into a given zone leaves. Demand cases are also run upside down to cover
 * supply, with the same helper turning the bars over.
 */
import { expect, test } from 'vitest';
import type { Bar } from '../types';
import { activeOrderBlocks, type OrderBlockZone, orderBlockReactions } from './order-blocks';

/**
 * The position in the list serves as the time, so expected times are indexes.
 */
const bars = (...prices: [o: number, h: number, l: number, c: number][]): Bar[] =>
  prices.map(([o, h, l, c], time) => ({ time, o, h, l, c }));

/**
 * Reflects prices about 100, which swaps high and low. A zone from 98 to 102 keeps its bounds, so
 * only its direction flips.
 */
const mirror = (list: Bar[]): Bar[] =>
  list.map(({ time, o, h, l, c }) => ({ time, o: 200 - o, h: 200 - l, l: 200 - h, c: 200 - c }));

const rise = [100, 102, 99, 101] as [number, number, number, number];
const fall = [101, 102, 98, 100] as [number, number, number, number];

test('the base of the newest impulse is a block until a close goes through it', () => {
  const base = [rise, rise, rise, rise, fall, rise];
  const impulse = [101, 104, 101, 103] as [number, number, number, number];
  const higher = [103, 106, 103, 105] as [number, number, number, number];
  // Bars 6 and 7 are both impulses with the fall at index 4 as their base. The search starts at
  // the newest bar, so 7 confirms the block and 6 adds no second one.
  const block = { time: 4, confirmed: 7, low: 98, high: 102, bullish: true };
  expect(activeOrderBlocks(bars(...base, impulse, higher), 1)).toEqual([block]);
  expect(activeOrderBlocks(mirror(bars(...base, impulse, higher)), -1)).toEqual([
    { ...block, bullish: false },
  ]);

  const none = {
    'a close at the top of the range': [...base, [101, 104, 101, 102]],
    'no falling candle before': [rise, rise, rise, rise, rise, rise, impulse],
    'a later close below the block': [...base, impulse, [103, 103, 97, 97.5]],
  } as Record<string, [number, number, number, number][]>;
  for (const [name, list] of Object.entries(none))
    expect(activeOrderBlocks(bars(...list), 1), name).toEqual([]);
  // A close of 98 equals the block's low and still holds it; the wick to 97 doesn't count.
  expect(activeOrderBlocks(bars(...base, impulse, [103, 103, 97, 98]), 1)).toHaveLength(1);
});

const zone: OrderBlockZone = { time: -2, confirmed: -1, low: 98, high: 102, bullish: true };
const above: [number, number, number, number] = [104, 105, 103, 104];
const inside: [number, number, number, number] = [103, 103, 100, 101];
const reclaim: [number, number, number, number] = [101, 104, 101, 103];
/**
 * Time 99 is later than the listed bars; those at or after the forming bar's time would be
 * dropped.
 */
const forming = (o: number, h: number, l: number, c: number): Bar => ({ time: 99, o, h, l, c });

test.each<{
  name: string;
  closed: [number, number, number, number][];
  current?: Bar;
  price?: number;
  state?: string;
}>([
  { name: 'a touch', closed: [above, inside], state: 'testing' },
  { name: 'a touch that the price has left again', closed: [above, inside], price: 102.5 },
  { name: 'a reclaim', closed: [above, inside, reclaim], state: 'confirmed' },
  { name: 'a reclaim that the price gave back', closed: [above, inside, reclaim], price: 102 },
  {
    name: 'a reclaim still forming',
    closed: [above, inside],
    current: forming(101, 104, 101, 103),
    state: 'forming',
  },
  {
    name: 'a forming bar at the live price',
    closed: [above, inside],
    current: forming(101, 101, 101, 101),
    price: 103,
    state: 'forming',
  },
  { name: 'a touch and reclaim in one bar', closed: [above, [101, 104, 100, 103]], state: 'confirmed' },
  {
    name: 'a reclaim three bars after the touch',
    closed: [above, inside, [101, 101, 100, 100], [90, 97, 90, 99], reclaim],
  },
  { name: 'a reclaim two bars ago', closed: [above, inside, reclaim, above, above] },
  { name: 'a close through the zone', closed: [above, inside, [101, 101, 97, 97]] },
  { name: 'an unsound bar', closed: [[104, 103, 103, 104], above, inside] },
  { name: 'no bar at all', closed: [] },
])('reaction to a zone: $name', ({ closed, current, price, state }) => {
  const reactions = orderBlockReactions(bars(...closed), [zone], current, price);
  expect(reactions.map(reaction => reaction.state)).toEqual(state ? [state] : []);
  // The mirrored run passes neither a forming bar nor a price, so cases with either stop here.
  if (current || price) return;
  const supply = { ...zone, bullish: false };
  expect(orderBlockReactions(mirror(bars(...closed)), [supply]).map(({ side }) => side)).toEqual(
    state ? [-1] : [],
  );
});
