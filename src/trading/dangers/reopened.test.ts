/*
 * Plays whole page lives under fake timers and checks which alarms ring for positions that
 * left-over orders may have opened. openPages gives an opener; each call of it starts a page with
 * its own dangers and alarms over the same storage area, so a second call stands for a restart. A
 * read hands over a position with its orders and lets 2 s pass before the alarms are compared.
 * Alarms pile up over a page's life, so an unchanged list after another read means that nothing
 * rang again.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { pause } from '../../shell/abortable';
import type { StorageArea } from '../../shell/host';
import { steadyNow } from '../../shell/steady-clock';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import type { HeldOrder, HeldPosition } from './contract-holding';
import { createDangers } from './dangers';
import { createReopenings, type FollowedAccount } from './reopened';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const account = 'ibkr:DU1';
const sale = { conId: 1, symbol: 'MNQH6', side: 'SELL', quantity: 1 } as const;
const target: HeldOrder = { ...sale, id: 1, type: 'LMT' };
const stop: HeldOrder = { ...sale, id: 2, type: 'STP' };
const bracket = [target, stop].map(order => ({ ...order, protection: true }));

/**
 * The quantity is signed: -1 is one contract short, and 0 makes a read without a position.
 */
type Read = [quantity: number, orders?: HeldOrder[], entryPrice?: number];

/** Gives what opens a page of an account at which the orders of these ids have filled; it knows of no other. */
function openPages(
  filled: readonly number[],
  area = createMemoryArea(),
  broker: Partial<FollowedAccount> = {},
) {
  return () => {
    const alarms: string[] = [];
    const dangers = createDangers(
      () => false,
      text => void alarms.push(text),
    );
    // The storage test below fills the area under this same key, so the two must match.
    const { take } = createReopenings(dangers, () => {}, area, 'seen');
    let positions: HeldPosition[] = [];
    /** Gives what has rung up to 2 s after a read. */
    async function read(...[quantity, orders = [], entryPrice = 20_000]: Read): Promise<string[]> {
      positions = quantity ? [{ ...sale, quantity, entryPrice }] : [];
      const followed = {
        account,
        about: 'DU1',
        // Looks the variable up when called, so a judgement that ends after a later read sees the
        // newer position.
        read: () => ({ positions }),
        knows: ({ id }: HeldOrder) => filled.includes(Number(id)),
        // With no entries of his own, a held contract can't be put down to the trader: judge
        // compares 1 held with 0 entered and goes on to tell.
        entered: () => 0,
        mayHaveFilled: async () => true,
        ...broker,
      };
      take(followed, { begun: steadyNow(), positions, orders });
      dangers.follow();
      await vi.advanceTimersByTimeAsync(2000);
      return alarms;
    }
    return { read, warnings: dangers.warnings };
  };
}

/**
 * The firm wording comes from a page that followed the order itself, the one with "peut-être" from
 * what an earlier page left. Neither phrase contains the other, and one element means exactly one
 * alarm.
 */
const seen = [expect.stringContaining('Position ouverte par')];
const found = [expect.stringContaining('Position peut-être ouverte par')];

test.each<[string, Read[], string[]]>([
  ['the target and then the stop that was left', [[1, [target, stop]]], found],
  [
    'a stop that was left before',
    [
      [1, [target, stop]],
      [0, [stop]],
    ],
    found,
  ],
  ['the stop that was left, or the trader elsewhere', [[1, bracket]], found],
  ['an entry that rested', [[0, [stop]]], []],
])('the next start knows of a position opened by %s', async (_, before, told) => {
  const open = openPages([1, 2]);
  const first = open();
  for (const read of before) await first.read(...read);
  // An hour is far more than the 15 s of fillShows. The orders still count because resume dates
  // them from the new page's first read.
  await vi.advanceTimersByTimeAsync(3_600_000);

  // Every start tells, until the trader has put the line away.
  const next = open();
  expect(await next.read(-1)).toEqual(told);
  expect(await next.read(-1)).toEqual(told);
  const last = open();
  expect(await last.read(-1)).toEqual(told);
  // The line's ended callback stores isNews as false, so the start after this one has nothing to
  // repeat.
  for (const { actions } of last.warnings()) actions[0].run();
  expect(await open().read(-1)).toEqual([]);
});

test.each<[string, Read[], Read[]]>([
  [
    'a left order has ended overnight',
    [
      [1, [stop]],
      [0, [stop]],
    ],
    [[0], [-1]],
  ],
  ['another page was told of one before', [[1, [stop]], [0, [stop]], [-1]], [[-1, [], 20_100]]],
  ['that one ended while a page ran', [[1, [stop]], [0, [stop]], [-1], [0]], [[-1]]],
])('a position of the trader’s own is no news where %s', async (_, before, after) => {
  // The broker knows none of these orders. In the first case the new page starts flat, so resume
  // drops the stored stop and the later short has no suspect.
  const open = openPages([]);
  const first = open();
  for (const read of before) await first.read(...read);
  const next = open();
  // In the second case the size is the same but the entry price is 20,100 instead of 20,000, so
  // isSamePosition fails and the old news isn't told again.
  for (const read of after) expect(await next.read(...read)).toEqual([]);
});

/** A storage whose first reads go wrong. */
function spoiled(area: StorageArea, reads: number, spoil: () => Promise<unknown>): StorageArea {
  let count = 0;
  return {
    ...area,
    async get(request: Parameters<StorageArea['get']>[0]) {
      // The count is compared before it grows, so reads = 1 hits just the first call. A spoil that
      // rejects fails that read; one that waits only delays it.
      if (count++ < reads) await spoil();
      return area.get(request);
    },
  };
}

test.each([
  ['slow', 1, () => pause(9000)],
  ['busy', 4, () => Promise.reject(new Error('The storage is busy.'))],
])('what was seen before is found in a storage that is %s at first', async (_, reads, spoil) => {
  // Beside the account under test lie a null contract, one without orders and an account that is a
  // mere string. None of them may keep contract 1 from being found.
  const area = createMemoryArea({ seen: { [account]: { 5: null, 6: { quantity: 1 } }, other: 'broken' } });
  await openPages([2], area)().read(1, [stop]);
  const next = openPages([2], spoiled(area, reads, spoil))();
  // Five reads take 10 s, longer than the 9 s of the slow storage.
  for (let read = 0; read < 5; read++) await next.read(-1);
  expect(await next.read(-1)).toEqual(found);
  // keep writes nothing before resume is through, so the waiting page can't have replaced the
  // earlier record with less.
  expect(await openPages([2], area)().read(-1)).toEqual(found);
});

test('what the page sees itself doesn’t wait for the storage', async () => {
  const area = createMemoryArea();
  const page = openPages(
    [2],
    spoiled(area, 1, () => pause(9000)),
  )();
  await page.read(1, [stop]);
  await page.read(0, [stop]);
  expect(await page.read(-1)).toEqual(seen);
  // The alarm above came after 6 s, before the storage had answered. Three more reads make 12 s,
  // so resume can end and keep can write for the next page.
  for (let read = 0; read < 3; read++) await page.read(-1);
  expect(await openPages([2], area)().read(-1)).toEqual(found);
});

test('a page that ends before the broker has told of an order leaves the question to the next', async () => {
  const area = createMemoryArea();
  // This promise never settles, so the row stays awaited and keep leaves the contract out. The
  // storage still holds the state before the short, from which the next page asks again.
  const first = openPages([2], area, { mayHaveFilled: () => new Promise(() => {}) })();
  for (const read of [[1, [stop]], [0, [stop]], [-1]] as Read[])
    expect(await first.read(...read)).toEqual([]);
  expect(await openPages([2], area)().read(-1)).toEqual(found);
});

test.each([
  ['the Market order that was to turn it is no news', 2, []],
  ['a Market order that was to close it is', 1, seen],
])('a position turned by %s', async (_, quantity, told) => {
  const page = openPages([])();
  // leftBy keeps a Market order only if it is no larger than the ended position: 2 against 1 is
  // dropped as a turn, 1 against 1 stays a suspect.
  await page.read(1, [{ ...target, type: 'MKT', quantity }]);
  expect(await page.read(-1)).toEqual(told);
});

test('a read may be too late to show an entry that left before it', async () => {
  let enteredAt = Number.POSITIVE_INFINITY;
  const entered = (_contract: string, _side: number, moment: number) => Number(enteredAt >= moment);
  const page = openPages([], createMemoryArea(), { entered })();
  await page.read(1, [stop]);
  // The entry left 1 s before a read that still shows flat. judge looks back 2 s from that read
  // (fillLag), counts 1 entered against 1 held and stays silent.
  enteredAt = steadyNow() - 1000;
  await page.read(0, [stop]);
  expect(await page.read(-1)).toEqual([]);
});
