import { beforeAll } from 'vitest';

// Files that run side by side have a storage each, but every one inherits that of the file before it.
beforeAll(async () => {
  localStorage.clear();
  sessionStorage.clear();
  for (const { name } of await indexedDB.databases())
    await new Promise(done => {
      const request = indexedDB.deleteDatabase(name!);
      request.onsuccess = request.onerror = request.onblocked = done;
    });
});
