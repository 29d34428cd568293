/*
 * Replays successive starts of a page over one shared storage area, to check that a position
 * opened by a leftover order is told of again after a restart. Each opened page gets its own
 * dangers and its own follower, so only what the area holds passes from one to the next. A case
 * first feeds its earlier reads, then lets an hour go by and shows a short position to new pages.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { steadyNow } from '../../shell/steady-clock';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import type { VenueOrder } from '../venue/types';
import { createDangers } from './dangers';
import { createReopenings } from './reopened';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const account = 'ibkr:DU1';
const sale = { account, conId: 1, symbol: 'MNQH6', side: 'SELL', status: 'Submitted', quantity: 1 } as const;
const target: VenueOrder = { ...sale, id: 1, type: 'LMT' };
const stop: VenueOrder = { ...sale, id: 2, type: 'STP' };
/**
 * With the mark, the two sells of 1 count as one exit. Going from 1 to -1 takes 2, so they can't
 * explain it and nothing is told.
 */
const bracket = [target, stop].map(order => ({ ...order, protection: true }));

type Read = [quantity: number, orders: VenueOrder[]];

/** Gives what opens a page of an account at which the orders of these ids have filled. */
function openPages(filled: readonly number[]) {
  const area = createMemoryArea();
  return () => {
    const alarms: string[] = [];
    const dangers = createDangers(
      () => false,
      () => false,
      text => void alarms.push(text),
    );
    const take = createReopenings(dangers, area, 'seen');
    async function read(quantity: number, orders: VenueOrder[] = []): Promise<number> {
      const positions = quantity ? [{ ...sale, quantity }] : [];
      const followed = {
        account,
        about: 'DU1',
        read: () => ({ positions }),
        mayHaveFilled: async ({ id }: VenueOrder) => filled.includes(Number(id)),
      } as const;
      // Not awaited: moving the fake clock is what lets the promises and timers behind a read run
      // before the alarms are counted.
      void take(followed, { begun: steadyNow(), positions, orders });
      await vi.advanceTimersByTimeAsync(2000);
      return alarms.length;
    }
    return { read, warnings: dangers.warnings };
  };
}

test.each<[string, Read[], number[], number]>([
  ['the target and then the stop that was left', [[1, [target, stop]]], [1, 2], 1],
  [
    'a stop that was left before',
    [
      [1, [target, stop]],
      [0, [stop]],
    ],
    [1, 2],
    1,
  ],
  ['the trader elsewhere, after his stop', [[1, bracket]], [2], 0],
  ['an entry that rested', [[0, [stop]]], [2], 0],
])('the next start knows of a position opened by %s', async (_, before, filled, told) => {
  const open = openPages(filled);
  const first = open();
  for (const read of before) await first.read(...read);
  await vi.advanceTimersByTimeAsync(3_600_000);

  // Every start tells, until the trader has put the line away.
  const next = open();
  // The count adds up over a page, so an equal second number means that the next read has not rung
  // again.
  expect([await next.read(-1), await next.read(-1)]).toEqual([told, told]);
  const last = open();
  expect(await last.read(-1)).toBe(told);
  // One more read has to follow, since the area is written only while a read is taken.
  for (const { actions } of last.warnings()) actions[0].run();
  await last.read(-1);
  expect(await open().read(-1)).toBe(0);
});
