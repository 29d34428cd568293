/*
 * Tests the vaults against the browser's own database and cryptography. `inStore` goes round them
 * to look at a stored record or alter it. Both vaults share one object store under different keys,
 * so both are cleared after each test.
 */
import { openDB } from 'idb';
import { afterEach, expect, test } from 'vitest';
import { createPlatformRememberedAccess } from './platform-remembered-access';

interface StoredRecord {
  key: CryptoKey;
  iv: Uint8Array;
  ciphertext: ArrayBuffer;
}

async function inStore<Value>(run: (store: IDBObjectStore) => IDBRequest<Value>): Promise<Value> {
  // There is no upgrade step here, so a vault must have opened the database first: created here at
  // version 1, it would lack the store, and later opens at that version would not add it.
  const database = await openDB('quorvantelis-platform-access', 1);
  const store = (
    database.transaction('remembered-access', 'readwrite') as unknown as IDBTransaction
  ).objectStore('remembered-access');
  // `idb` wraps the store, so the call gives a promise of the result, whatever the cast type says.
  const value = await run(store);
  database.close();
  return value as Value;
}

const vault = createPlatformRememberedAccess({ recordKey: 'zirivez-login' })!;
const other = createPlatformRememberedAccess()!;

afterEach(async () => {
  await vault.clear();
  await other.clear();
});

test('credentials are kept per record until they are cleared', async () => {
  expect(await vault.read()).toBeUndefined();
  await vault.save({ apiKey: 'première' });
  await other.save({ apiKey: 'autre' });
  await vault.save({ apiKey: 'clé é' });
  expect([await vault.read(), await other.read()]).toEqual([{ apiKey: 'clé é' }, { apiKey: 'autre' }]);
  await vault.clear();
  expect([await vault.read(), await other.read()]).toEqual([undefined, { apiKey: 'autre' }]);
});

test('each save is encrypted anew, with a key that cannot be taken out', async () => {
  const saved: StoredRecord[] = [];
  // The same text twice, so a difference between the records comes from the sealing.
  for (const apiKey of ['secret', 'secret']) {
    await vault.save({ apiKey });
    saved.push(await inStore<StoredRecord>(store => store.get('zirivez-login')));
  }
  expect(saved[0].iv).not.toEqual(saved[1].iv);
  expect(new TextDecoder().decode(saved[0].ciphertext)).not.toContain('secret');
  await expect(crypto.subtle.exportKey('raw', saved[0].key)).rejects.toThrow();
});

test('an altered record reads as none', async () => {
  await vault.save({ apiKey: 'secret' });
  const record = await inStore<StoredRecord>(store => store.get('zirivez-login'));
  // AES-GCM authenticates the ciphertext: one flipped bit makes decryption fail, which `unseal`
  // turns into undefined.
  new Uint8Array(record.ciphertext)[0] ^= 1;
  await inStore(store => store.put(record, 'zirivez-login'));
  expect(await vault.read()).toBeUndefined();
});
