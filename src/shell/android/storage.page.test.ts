/*
 * Checks the storage against the page's own web storage and IndexedDB, with the variable `bank`
 * holding what the bridge saves. Each `open` makes a storage that has its own profile and
 * listeners but shares those stores, so a second one shows what another profile would see. Web
 * storage and bank are emptied before each test; databases are not, so the last test deletes the
 * one it makes.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { createWorkspaceScope } from './profile';
import { createAndroidStorage } from './storage';

let bank: string | undefined;
const bridge = {
  getSavedLogin: () => bank,
  setSavedLogin(text: string) {
    bank = text;
  },
};
const open = () => createAndroidStorage(bridge, { local: localStorage, session: sessionStorage });

beforeEach(() => {
  localStorage.clear();
  sessionStorage.clear();
  bank = undefined;
});

test('the areas keep JSON values apart from each other and from other profiles', async () => {
  const { storage, useProfile } = open();
  await storage.local.set({ symbol: 'MNQ', list: [1, 2] });
  await storage.session.set({ symbol: 'NQ' });
  const defaults = { symbol: 'x', units: { a: 1 } };
  const found = await storage.local.get(defaults);
  expect(found).toEqual({ symbol: 'MNQ', units: { a: 1 } });
  expect(found.units).not.toBe(defaults.units);
  expect(await storage.session.get()).toEqual({ symbol: 'NQ' });

  useProfile('p1');
  expect(await storage.local.get(null)).toEqual({});
  await storage.local.set({ symbol: 'ES', gone: 1 });
  expect(localStorage.getItem('quorvantelis.chrome.local.profile.p1.symbol')).toBe('"ES"');
  // Without a profile the prefix also fits the names of `p1`, such as `profile.p1.symbol`; they
  // must be left out here.
  expect(await open().storage.local.get()).toEqual({ symbol: 'MNQ', list: [1, 2] });
  await storage.local.clear();
  expect(await storage.local.get()).toEqual({});
  expect(await open().storage.local.get('symbol')).toEqual({ symbol: 'MNQ' });
  await expect(storage.local.set([] as never)).rejects.toThrow('Réglages de stockage invalides.');
});

test('changes are told once, before the writer goes on, also when a listener fails', async () => {
  const { storage } = open();
  const told: unknown[] = [];
  const silent = vi.spyOn(console, 'error').mockImplementation(() => {});
  storage.onChanged.addListener(() => {
    throw new Error('listener');
  });
  storage.onChanged.addListener((changes, area) => void told.push([area, changes]));
  storage.local.onChanged.addListener(changes => void told.push(changes));

  const writing = storage.local.set({ a: 1, b: undefined });
  // The value is already written by now, but listeners are called in a microtask, queued before
  // the writer's promise settles.
  expect(told).toEqual([]);
  await writing;
  // `b` was undefined before and after, so it is no change. `splice` empties the list for the next
  // check.
  expect(told.splice(0)).toEqual([['local', { a: { newValue: 1 } }], { a: { newValue: 1 } }]);
  await storage.local.set({ a: 1 });
  await storage.local.remove('missing');
  expect(told).toEqual([]);
  await storage.local.set({ a: undefined });
  // The first entry came from the host-wide listener, this one from the area's own.
  expect(told[1]).toEqual({ a: { oldValue: 1 } });
  silent.mockRestore();
});

test('the remembered sign-in lies in the device’s bank, each profile’s by itself', async () => {
  const { storage, useProfile } = open();
  // A bank without `quorvantelisProfiles` is taken for the older form and moves whole under
  // `legacy` at the first write.
  bank = '{"old":true}';
  await expect(storage.local.set({ savedLogin: 1 })).rejects.toThrow('Profil Quorvantelis requis.');
  useProfile('p1');
  await storage.local.set({ savedLogin: { userName: 'a' } });
  const other = open();
  other.useProfile('p2');
  expect(await other.storage.local.get('savedLogin')).toEqual({});
  await other.storage.local.set({ savedLogin: { userName: 'b' } });
  expect(JSON.parse(bank)).toEqual({
    legacy: { old: true },
    quorvantelisProfiles: { p1: { userName: 'a' }, p2: { userName: 'b' } },
  });
  expect(await storage.local.get()).toEqual({ savedLogin: { userName: 'a' } });
  expect(localStorage).toHaveLength(0);

  // A bank that can't be read is not overwritten.
  bank = '{"quorvantelisProfiles":';
  // A read takes the failed parse for no value, while a write parses the bank before saving and
  // lets the error out.
  expect(await storage.local.get('savedLogin')).toEqual({});
  await expect(storage.local.set({ savedLogin: 1 })).rejects.toThrow(SyntaxError);
  expect(bank).toBe('{"quorvantelisProfiles":');
});

test('a workspace is bound to one user, and so are its databases', async () => {
  const { storage, useProfile } = open();
  // The scope makes both work under prefixed names, so the page's own functions are kept, to be
  // put back at the end.
  const { open: openDatabase, deleteDatabase } = indexedDB;
  const scope = createWorkspaceScope({ useProfile, local: storage.local });
  await expect(scope.scopeWorkspace('')).rejects.toThrow('Profil Quorvantelis non valide.');
  const first = scope.scopeWorkspace('a@b.example');
  // The first call is still running: it binds the workspace at once, and even the same user is
  // refused a second time.
  await expect(scope.scopeWorkspace('a@b.example')).rejects.toThrow('Profil Quorvantelis non valide.');
  await first;
  const profile = 'ebb18a030bf15174f5714e24d63af1a81355c951ea7389bd2a9bd18e3d0c2477';
  expect(scope.workspaceProfile).toBe(profile);
  expect(await storage.local.get()).toEqual({ wshCalendarEnabled: false });

  const request = indexedDB.open('replay', 3);
  await new Promise(done => {
    request.onsuccess = done;
  });
  expect(request.result.name).toBe(`quorvantelis-${profile}-replay`);
  expect(request.result.version).toBe(3);
  // A connection left open would block the deletion below, and its success would not come.
  request.result.close();
  await new Promise(done => {
    indexedDB.deleteDatabase('replay').onsuccess = done;
  });
  const left = (await indexedDB.databases()).map(({ name }) => name);
  expect(left).not.toContain(`quorvantelis-${profile}-replay`);
  Object.assign(indexedDB, { open: openDatabase, deleteDatabase });
});
