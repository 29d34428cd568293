/*
 * Follows one value from the local area into the database, while the setting beside it stays put.
 */
import { expect, it } from 'vitest';
import { bulkArea } from './bulk-area';
import { createMemoryArea } from './memory-area.fixture';

it('reads an archive from the local area until it is written, then frees its room there', async () => {
  const local = createMemoryArea();
  await local.set({ archive: ['old'], setting: true });
  expect(await bulkArea(local).get(['archive', 'absent'])).toEqual({ archive: ['old'] });

  // `bulkArea` keeps no values itself, so the next reads show what the two stores hold.
  await bulkArea(local).set({ archive: ['old', 'new'] });
  expect(await local.get(null)).toEqual({ setting: true });
  expect(await bulkArea(local).get('archive')).toEqual({ archive: ['old', 'new'] });
});
