/*
 * Checks that a contract is entered once, even by two windows that share one storage area. A fake
 * clock moves past or stays within the time that each outcome keeps the contract claimed, and a
 * counter tells how many orders really left.
 */
import { expect, test, vi } from 'vitest';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { type ActionResult, accepted, refused, unknown, unsent } from '../../trading/action-result';
import { createFlatEntries, type FlatEntry } from './flat-entry';
import { notFlat } from './source';

/**
 * Both windows share the area and the clock but have their own `createFlatEntries`. `isFlat` stays
 * true by default, like a list that hasn't caught up, so only the lock and the claim can stop a
 * second entry.
 */
function twoWindows(answer: ActionResult, more: Partial<FlatEntry> = {}) {
  const world = { now: 1000, sent: 0 };
  const area = createMemoryArea();
  const windows = [0, 1].map(() => createFlatEntries(area, () => world.now));
  const entry: FlatEntry = {
    key: 'account:NQ',
    isFlat: () => true,
    still: () => true,
    async send(active) {
      if (!active()) return unsent('Changé');
      world.sent++;
      return answer;
    },
    ...more,
  };
  return { world, windows, enter: (window: number) => windows[window].enter(entry) };
}

test('two windows enter once while the lists still show nothing, and again after the close', async () => {
  const { world, windows, enter } = twoWindows(accepted('Transmis'));
  await Promise.all([enter(0), enter(1)]);
  // Ten seconds are still within the 15 that an accepted entry keeps its claim.
  world.now += 10_000;
  expect(await enter(1)).toEqual(refused(notFlat));
  expect(world.sent).toBe(1);
  await windows[0].closed('account:NQ');
  await enter(1);
  expect(world.sent).toBe(2);
});

// A plain refusal frees the contract at once. An unknown outcome holds it for 60 s, a partly
// completed refusal and an accepted entry for 15 s, so 16 s let the second entry through.
test.each([
  [refused('Non'), 0, 2],
  [unknown('À vérifier'), 30_000, 1],
  [refused('À moitié', { completed: true }), 10_000, 1],
  [accepted('Transmis'), 16_000, 2],
])('after %o and %i ms a second entry makes %i', async (answer, wait, sent) => {
  const { world, enter } = twoWindows(answer);
  await enter(0);
  world.now += wait;
  await enter(0);
  expect(world.sent).toBe(sent);
});

test('a position that only the read inside the lock shows stops the entry', async () => {
  let reads = 0;
  // The first read answers true and later ones false: the claim is made, then `active` fails
  // inside `send`.
  const { world, enter } = twoWindows(accepted('Transmis'), { isFlat: () => !reads++ });
  expect(await enter(0)).toEqual(refused(notFlat));
  expect(world.sent).toBe(0);
});

test('an entry that waits for the trader keeps the other window out, however long he takes', async () => {
  let answer = (_result: ActionResult) => {};
  const send = vi.fn(() => new Promise<ActionResult>(resolve => (answer = resolve)));
  const { world, enter } = twoWindows(accepted('Transmis'), { send });
  const asking = enter(0);
  await vi.waitFor(() => expect(send).toHaveBeenCalled());
  // Five minutes outlast the claim of 60 s, so here it is the lock that refuses the other window.
  world.now += 300_000;
  const other = enter(1);
  answer(accepted('Transmis'));
  expect([(await asking).outcome, await other]).toEqual(['accepted', refused(notFlat)]);
  expect(send).toHaveBeenCalledOnce();
});
