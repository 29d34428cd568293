import { beforeAll } from 'vitest';

// What an earlier file kept in the browser must not answer here.
beforeAll(async () => {
  for (const { name } of await indexedDB.databases())
    await new Promise(done => {
      const request = indexedDB.deleteDatabase(name!);
      request.onsuccess = request.onerror = request.onblocked = done;
    });
});
