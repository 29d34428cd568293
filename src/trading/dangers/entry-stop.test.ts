/*
 * Runs `followEntryStops` on fake timers against a made-up broker, and counts how often a filled
 * entry without its stop rings. The helper joins it to real dangers that are looked at each
 * second, takes two entries in one contract, and returns the alarms after 4 s, the alarms after 64
 * s and the lines still shown. The cases vary the resting orders and the broker's answers.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { steadyNow } from '../../shell/steady-clock';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import type { HeldOrder } from './contract-holding';
import { createDangers } from './dangers';
import { type EntryFates, followEntryStops } from './entry-stop';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A purchase of 2 with a stop, which has filled; `orders` are those that rest, and the broker says `fates` of it. */
async function enter({ orders = [], fates }: { orders?: HeldOrder[]; fates(): EntryFates }) {
  const alarms: string[] = [];
  const dangers = createDangers(
    () => false,
    text => void alarms.push(text),
  );
  const { taken } = followEntryStops(createMemoryArea(), 'stops', dangers, {
    held: () => ({ position: { quantity: 2 }, orders }),
    // Lists count as read since whatever moment is asked, so the outcome hangs on `orders` and
    // `fates`.
    isReadSince: () => true,
    read: async () => {},
    // The async wrapper turns a throw in `fates` into a rejected promise, like a request that
    // fails.
    fates: async () => fates(),
  });
  setInterval(dangers.follow, 1000);
  // Both entries share one account and contract, hence a single alarm is expected for the two.
  for (const id of [1, 2]) taken({ account: 'A', contract: 'MNQ', about: 'A', side: 1, id, at: steadyNow() });
  await vi.advanceTimersByTimeAsync(4000);
  const early = alarms.length;
  await vi.advanceTimersByTimeAsync(60_000);
  return [early, alarms.length, dangers.warnings().length];
}

const order = { id: 3, conId: 'MNQ', symbol: 'MNQ', side: 'SELL', quantity: 2 } as const;
const bare: EntryFates = { entry: 'filled', stops: [] };
/**
 * The broker says that the stop works although the held orders don't show it, so nothing may ring.
 */
const late: EntryFates = { entry: 'filled', stops: ['works'] };

// [1, 1, 1] means one alarm within 4 s, no further one in the next minute, and one line left.
test.each<[what: string, Parameters<typeof enter>[0], expected: number[]]>([
  ['never made', { fates: () => bare }, [1, 1, 1]],
  [
    'refused beside another that was cancelled',
    { fates: () => ({ stops: ['cancelled', 'refused'] }) },
    [1, 1, 1],
  ],
  ['still at work in late lists', { fates: () => late }, [0, 0, 0]],
  [
    'filled as a Market order by and by',
    { orders: [{ ...order, type: 'MKT' }], fates: () => bare },
    [0, 0, 0],
  ],
])('two entries whose stop was %s ring so often within 4 s, and in the end', async (_, given, expected) => {
  expect(await enter(given)).toEqual(expected);
});

test('of two stops that are refused one after the other the second is followed as well', async () => {
  const alarms: string[] = [];
  // Covers 1 of the 2 contracts: `stoppedContracts` gives min(2, 1) = 1 until the list is emptied.
  const orders: HeldOrder[] = [{ ...order, type: 'STP', quantity: 1 }];
  const dangers = createDangers(
    () => false,
    text => void alarms.push(text),
  );
  const stops = followEntryStops(createMemoryArea(), 'stops', dangers, {
    held: () => ({ position: { quantity: 2 }, orders }),
    // The strict comparison means that a read counts once the clock has moved on from the moment
    // asked about.
    isReadSince: (_, moment) => steadyNow() > moment,
    read: async () => {},
    fates: async () => ({ entry: 'filled', stops: ['refused', 'refused'] }),
  });
  setInterval(dangers.follow, 1000);
  stops.taken({ account: 'A', contract: 'MNQ', about: 'A', side: 1, id: 1, at: steadyNow() });
  expect(stops.refused({ account: 'A', id: 1 })).toBe(false);
  await vi.advanceTimersByTimeAsync(3000);
  expect(alarms).toEqual([]);
  // Empties the very array that `held` hands out, so the next look finds no stop at all.
  orders.length = 0;
  await vi.advanceTimersByTimeAsync(4000);
  expect(alarms).toHaveLength(1);
});

test('a broker that has no answer is asked less and less often', async () => {
  let asked = 0;
  function fates(): EntryFates {
    asked++;
    throw new Error('HTTP 429.');
  }
  await enter({ fates });
  // Of two entries, in a minute.
  expect(asked).toBeLessThanOrEqual(12);
});

test('a broker that can’t tell at first is asked again', async () => {
  let answers = 0;
  function fates(): EntryFates {
    // The count runs over both entries: the first four questions fail, and the fifth is the first
    // to be answered.
    if (++answers < 5) throw new Error('No answer.');
    return { entry: 'filled', stops: ['refused'] };
  }
  // No alarm at 4 s, then one: a missing answer alone isn't taken for a missing stop.
  expect(await enter({ fates })).toEqual([0, 1, 1]);
});
