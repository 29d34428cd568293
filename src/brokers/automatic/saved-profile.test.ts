/*
 * Plays two windows that share one storage area, and checks which choices survive when both save.
 */
import { expect, test, vi } from 'vitest';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { createSavedProfile } from './saved-profile';

test('a window that links its relay anew takes back nothing, and one that switches off does so for all', async () => {
  const begun = { enabled: true, mode: 'live', orders: true };
  const area = createMemoryArea({ profile: begun });
  const [here, there] = [1, 2].map(() => createSavedProfile(area, 'profile', shown => shown));
  const stored = async () => (await area.get('profile')).profile;
  await Promise.all([here.read(), there.read()]);
  // `here` changes only `orders`. `there` first saves exactly what it had read, which changes
  // nothing, then only the mode: the result joins `paper` from one with `orders: false` from the
  // other.
  here.save({ ...begun, orders: false });
  there.save(begun);
  there.save({ ...begun, mode: 'paper' });
  await vi.waitFor(async () =>
    expect(await stored()).toEqual({ enabled: true, mode: 'paper', orders: false }),
  );
  const shown = { ...begun, mode: 'paper', orders: false };
  here.save({ ...shown, enabled: false });
  there.save(shown);
  await vi.waitFor(async () => expect(await stored()).toEqual({ ...shown, enabled: false }));
  // The trader sees there that it is off.
  there.save(shown);
  await vi.waitFor(async () => expect(await stored()).toEqual(shown));
});
