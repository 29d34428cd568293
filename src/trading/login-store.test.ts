/*
 * Checks how the remembered sign-in is split between an open record and a vault, with plain
 * in-memory objects standing in for both. Each test builds a store from such objects, calls it,
 * then looks straight at what the objects hold. The third argument of the factory chooses the
 * Android behaviour, where the key stays in the record.
 */
import { expect, test, vi } from 'vitest';

// The tests all pass a vault or null, so the default argument that would call this function is not
// evaluated; the mock just replaces the module behind the import.
vi.mock('../shell/storage/platform-remembered-access', () => ({
  createPlatformRememberedAccess: () => undefined,
}));
const { createZirivezLoginStore } = await import('./login-store');

const pair = { userName: 'anna', apiKey: 'key' };
/**
 * One slot seen through two interfaces: a test takes either the area or the vault from a call, and
 * reads the slot itself through kept.
 */
const memory = (value?: unknown) => {
  const kept = { value };
  return {
    kept,
    area: {
      get: async () => ({ savedLogin: kept.value }),
      set: async (values: Record<string, unknown>) => void (kept.value = values.savedLogin),
    },
    vault: {
      read: async () => kept.value as typeof pair | undefined,
      save: async (credentials: unknown) => void (kept.value = credentials),
      clear: async () => void (kept.value = undefined),
    },
  };
};

test('on the desktop the key lies in the vault only, until it is forgotten', async () => {
  // Two separate slots, so a key that leaked into the record would show there.
  const [{ kept: record, area }, { kept: secret, vault }] = [memory(), memory()];
  const store = createZirivezLoginStore(area, vault, false);
  await store.save({ userName: 'anna', apiKey: ' key ' });
  expect(record.value).toEqual({ userName: 'anna', rememberKey: true, autoConnect: true });
  expect(secret.value).toEqual(pair);
  expect(await store.read()).toMatchObject(pair);

  // Pausing rewrites autoConnect alone; rememberKey stays true, so read still fetches the key from
  // the vault.
  await store.pause();
  expect([await store.canReconnect(), (await store.read())?.apiKey]).toEqual([false, 'key']);

  // No key is needed when none is to be remembered, and autoConnect follows rememberKey to false.
  await store.save({ userName: 'anna' }, { rememberKey: false });
  expect(secret.value).toBeUndefined();
  expect(await store.read()).toEqual({ userName: 'anna', rememberKey: false, autoConnect: false });
});

test('a key that an older installation left in the open moves to the vault', async () => {
  const [{ kept: record, area }, { kept: secret, vault }] = [
    memory({ ...pair, autoConnect: false }),
    memory(),
  ];
  // The read itself performs the move: it saves the pair again, which rewrites the record without
  // its key and carries autoConnect false over.
  expect(await createZirivezLoginStore(area, vault, false).read()).toMatchObject(pair);
  expect(record.value).toEqual({ userName: 'anna', rememberKey: true, autoConnect: false });
  expect(secret.value).toEqual(pair);
});

test('on Android the record holds the key; a key that cannot be kept is refused before anything is written', async () => {
  const { kept, area } = memory();
  await createZirivezLoginStore(area, null, true).save(pair);
  expect(kept.value).toMatchObject(pair);

  // Two ways to be refused: no vault off Android, and a key that is empty once trimmed.
  const { kept: untouched, area: open } = memory();
  for (const refused of [
    createZirivezLoginStore(open, null, false).save(pair),
    createZirivezLoginStore(open, null, true).save({ userName: 'anna', apiKey: ' ' }),
  ])
    await expect(refused).rejects.toThrow('Mémorisation locale de la clé VevozudU indisponible.');
  expect(untouched.value).toBeUndefined();
});
