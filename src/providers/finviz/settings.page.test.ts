/*
 * Runs the mounted Finviz form against memory storage, a stubbed chrome object and a stubbed
 * fetch, and checks what the trader reads, what is stored and what the snapshot holds. Tests open
 * windows through open(), act on storage or on the page's controls, and poll the status text,
 * because the form's handlers start work without handing back a promise. The stubs read `allowed`
 * and `answer` at each call, so a test can change either reply after a window has opened.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { HostPermissions, StorageArea } from '../../shell/host';
import { $ } from '../../shell/lookup';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import markup from './dom.html?raw';
import { type FinvizSettings, finvizAccessKey, mountFinvizSettings } from './settings';

const token = 'abcdef-012345';
const csv = 'Ticker,P/E,Price,Change,Volume,Earnings Date\nAAPL,31,200,1%,5,2026-03-05';

let local: StorageArea;
let session: StorageArea;
let allowed: (origins: string[]) => boolean;
let answer: (address: string) => Response | Promise<Response>;
let opened: FinvizSettings[];

beforeEach(() => {
  // Markup inside a template element stays inert, so the tags are dropped to put the form itself
  // into the document.
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
  // The stored false keeps the public pages off although the permission stub says yes, so an
  // access is what opens the way to the data.
  local = createMemoryArea({ finvizPublicCalendarV1: false });
  session = createMemoryArea();
  allowed = () => true;
  answer = () => new Response(csv);
  opened = [];
  const ask = async ({ origins = [] }: HostPermissions) => allowed(origins);
  vi.stubGlobal('chrome', {
    storage: { local, session },
    permissions: { contains: ask, request: ask },
  });
  vi.stubGlobal(
    'fetch',
    vi.fn(async (address: string) => answer(address)),
  );
});
afterEach(() => {
  for (const settings of opened) settings.dispose();
  vi.unstubAllGlobals();
});

async function open(): Promise<FinvizSettings> {
  const settings = mountFinvizSettings({
    local,
    session,
    quoteSymbols: () => ['AAPL'],
    eventSymbols: () => [],
    changed: () => {},
  });
  opened.push(settings);
  // Until this ends the settings are blocked and drop a submit, so connect() must come after
  // open().
  await settings.ready;
  return settings;
}

function connect(access: string): void {
  $<HTMLInputElement>('finviz-access')!.value = access;
  // Unlike submit(), requestSubmit() fires the submit event that the form listens to.
  $<HTMLFormElement>('finviz-login')!.requestSubmit();
}

const status = () => expect.poll(() => $('finviz-status')!.textContent);
const stored = async () => (await session.get(finvizAccessKey))[finvizAccessKey];

test('an access that works is kept for the session, and forgotten with all data', async () => {
  const settings = await open();
  connect(token);
  await status().toBe('Finviz connecté · données chargées.');
  expect(settings.snapshot()).toMatchObject({ via: 'api', rows: [{ symbol: 'AAPL' }] });
  expect($<HTMLInputElement>('finviz-access')!.value).toBe('');
  expect(await stored()).toBe(token);
  // Reading with null returns the whole area, so the token is looked for under every key and not
  // just its own.
  expect(JSON.stringify(await local.get(null))).not.toContain(token);

  $('finviz-clear')!.click();
  await status().toBe('Accès et relevé Finviz effacés.');
  expect(await stored()).toBeUndefined();
  expect(settings.snapshot()).toBeUndefined();
  expect($('finviz-corporate-status')!.textContent).toBe('Événements du graphique · En attente de connexion');
});

test('an access that the trader keeps to himself stays in this window', async () => {
  await open();
  $<HTMLInputElement>('finviz-remember')!.checked = false;
  connect(token);
  await status().toBe('Finviz connecté · données chargées.');
  // The access lives in a variable of the mounted settings only; the button's label below shows
  // that it is still in use.
  expect(await stored()).toBeUndefined();
  expect($('finviz-connect')!.textContent).toBe('Actualiser Finviz');
});

test.each([
  ['court', () => new Response(csv), /^Colle un jeton/],
  [token, () => new Response('<html>Login</html>'), /^Finviz a refusé l’accès/],
  [token, () => new Response('', { status: 500 }), /^Connexion à Finviz indisponible/],
  [token, () => new Response('Ticker,P/E'), /^Le Screener n’a renvoyé aucun relevé/],
])('the access %s with answer %# is explained', async (access, reply, text) => {
  const settings = await open();
  // Replaced after opening, so the reply under test meets the submitted access.
  answer = reply;
  connect(access);
  await status().toMatch(text);
  expect(settings.snapshot()).toBeUndefined();
  expect(await stored()).toBeUndefined();
});

test('without the permission of the browser nothing is asked', async () => {
  await open();
  allowed = () => false;
  connect(token);
  await status().toBe('Chrome n’a pas autorisé l’accès à Finviz Elite.');
  // This covers the opening too: with no access and the public pages turned down, it sends no
  // request either.
  expect(fetch).not.toHaveBeenCalled();
});

test('a window that opens with a remembered access loads by itself', async () => {
  // Must precede open(), which hands the area held by this variable to the settings.
  session = createMemoryArea({ [finvizAccessKey]: token });
  const settings = await open();
  await status().toBe('Finviz connecté · données chargées.');
  expect(settings.hasAccess()).toBe(true);
  // Another window forgets it.
  await session.remove(finvizAccessKey);
  // The removal reaches the window through onChanged; its access equals the remembered one, so it
  // is dropped there as well.
  await expect.poll(() => $('finviz-connect')!.textContent).toBe('Connecter et charger');
});

test('a damaged list of headlines is not taken over', async () => {
  // The time is fresh, so age can't be why the second list is turned down.
  const kept = { source: 'Finviz', fetchedAt: Date.now() };
  const headline = { id: '1', headline: 'Apple rises', provider: 'finviz' };
  await local.set({ finvizNewsSnapshotV1: { ...kept, headlines: [headline] } });
  expect((await open()).read('news').snapshot?.headlines).toHaveLength(1);
  await local.set({ finvizNewsSnapshotV1: { ...kept, headlines: [headline, null] } });
  // One null entry costs the whole list, the valid headline included.
  expect((await open()).read('news').snapshot).toBeUndefined();
});

test('a file of the trader takes the place of an export', async () => {
  const settings = await open();
  const file = $<HTMLInputElement>('finviz-file')!;
  const choose = (text: string) => {
    // A file input takes a FileList, which has no constructor; DataTransfer supplies one. Setting
    // it fires no event, hence the dispatch.
    const chosen = new DataTransfer();
    chosen.items.add(new File([text], 'export.csv'));
    file.files = chosen.files;
    file.dispatchEvent(new Event('change'));
  };
  choose('no export');
  await status().toMatch(/^Impossible de lire cet export/);
  choose(csv);
  await status().toBe('Export Finviz importé.');
  expect(settings.snapshot()?.via).toBe('csv');
  expect($('finviz-snapshot')!.textContent).toMatch(/^Dernier relevé importé le .* · 1 titre\.$/);
});
