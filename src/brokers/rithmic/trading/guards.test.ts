/*
 * Checks how long a guarded account may go unread before the trader is alarmed. Each test starts
 * with a position and its stop under a daily limit, while an interval hands the watched accounts
 * to the follower every second. The tests then drop the account, silence the relay or shift the
 * clock, and count the alarms.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AccountKey } from '../../../trading/accounts/account-key';
import { followLostLimits } from './guards';
import { key, openRithmic, wait } from './rithmic.fixture';

/** A window whose limits guard a position with its stop, and the accounts that it watches. */
async function open() {
  const daily = { value: 100, unit: 'usd' } as const;
  const desk = await openRithmic({ daily, dailyAction: 'liquidate' });
  const { core, order } = desk;
  const { state, dangers } = core;
  const follow = followLostLimits(core, dangers);
  const watched: AccountKey[] = [key];
  const read = state.watch;
  // Reads and follower share this one array, so a key popped or pushed by a test changes both at
  // once.
  state.watch = () => read(watched);
  setInterval(() => follow(watched), 1000);
  await order({ stopTicks: 400 });
  await wait(3000);
  return { ...desk, watched };
}

let desk: Awaited<ReturnType<typeof open>>;
beforeEach(async () => {
  desk = await open();
});
afterEach(() => {
  vi.clearAllTimers();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});
const alarm = expect.stringContaining('Limites de risque NON surveillées');

test('an account that the trader comes back to is no lost one, unless it can’t be read any more', async () => {
  const { watched, faults } = desk;
  for (const isDown of [false, true]) {
    watched.pop();
    await wait(15_000);
    faults.set({ relays: { down: isDown }, answers: [{ path: '/rithmic-snapshot', delay: 1500 }] });
    watched.push(key);
    await wait(8000);
    expect(desk.alarm).not.toHaveBeenCalled();
  }
  // The first 8 s after the return were silent; the alarm has to come within these 3 s more.
  await wait(3000);
  expect(desk.alarm.mock.calls).toEqual([[alarm]]);
});

test.each([0, 600_000])('one that stays watched is missed within 10 s, after %i ms of sleep', async sleep => {
  desk.faults.set({ relays: { down: true } });
  // This moves the wall clock without running any timer, as a computer's sleep does.
  vi.setSystemTime(Date.now() + sleep);
  await wait(10_000);
  expect(desk.alarm.mock.calls).toEqual([[alarm]]);
});
