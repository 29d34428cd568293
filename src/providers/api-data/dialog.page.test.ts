/*
 * Runs the real dialog in a page with storage in memory and a stubbed `chrome`, and checks both
 * what the trader reads and what ends up stored. A test picks a provider by its card, types and
 * presses buttons, then waits for the status line, since reading, saving and testing are
 * asynchronous. The vault outlives a test, unlike the storage area, so it is emptied after each
 * one. The last test leaves the dialog out and checks how old plain entries are moved.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { StorageArea } from '../../shell/host';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { createPlatformRememberedAccess } from '../../shell/storage/platform-remembered-access';
import { setupZurAzir } from './dialog';
import markup from './dom.html?raw';
import { createSavedCredentials, zurAzirCredentialsKey } from './saved-credentials';

/**
 * Opens the record that the dialog's own store writes to, so a test can read back the decrypted
 * values.
 */
const vault = createPlatformRememberedAccess({ recordKey: 'zurAzirCredentials' })!;
/**
 * Grants each permission unless a test says otherwise for one call. `mockClear` forgets the calls
 * but keeps this answer.
 */
const request = vi.fn(async (_permission: object) => true);
let area: StorageArea;

beforeEach(() => {
  area = createMemoryArea();
  request.mockClear();
  vi.stubGlobal('chrome', { storage: { local: area }, permissions: { request } });
  // The content of a `template` is not part of the document, so `querySelector` would not find the
  // dialog inside one.
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
});
// Closing comes first, so that the dialog's own handler ends a running test and drops its timer.
afterEach(async () => {
  document.querySelector('dialog')!.close();
  vi.unstubAllGlobals();
  await vault.clear();
});

const find = <Kind extends HTMLElement = HTMLElement>(selector: string) =>
  document.querySelector<Kind>(`#api-data-content ${selector}`)!;
const says = (message: RegExp) =>
  vi.waitFor(() => expect(find('[role="status"]').textContent).toMatch(message));
/**
 * Finds a card by the start of its text. The card's whole text also holds the badge, which the
 * tests look for in it.
 */
const badge = (name: string) =>
  [...document.querySelectorAll('nav button')].find(card => card.textContent?.startsWith(name))!;
function press(text: string): void {
  const buttons = [...document.querySelectorAll<HTMLButtonElement>('#api-data-content section button')];
  buttons.find(({ textContent }) => textContent === text)!.click();
}
/**
 * Setting `value` from a script fires no event, so the input event is sent by hand. It reaches the
 * first field only, which is enough for providers with a single key.
 */
function write(text: string): void {
  find<HTMLInputElement>('input').value = text;
  find('input').dispatchEvent(new Event('input', { bubbles: true }));
}

async function open(provider: string, options = {}) {
  const dialog = setupZurAzir(area, {
    existing: () => undefined,
    integration: () => undefined,
    readExistingState: () => undefined,
    ...options,
  });
  dialog.open();
  (badge(provider) as HTMLElement).click();
  await says(/./);
  return dialog;
}

test('a key is saved encrypted, never shown again and kept by an empty field', async () => {
  await open('Finnhub');
  press('Enregistrer');
  await says(/^Complète les champs requis avant/);
  write(' clé-123 ');
  press('Enregistrer');
  await says(/^Accès enregistré localement/);
  expect(find<HTMLInputElement>('input')).toMatchObject({
    value: '',
    placeholder: 'Clé enregistrée · laisser vide pour la conserver',
  });
  expect(await vault.read()).toEqual({ finnhub: { apiKey: 'clé-123' } });
  expect(JSON.stringify(await area.get())).not.toContain('clé-123');

  // The field is empty now, so the values come from the saved key alone and the same record is
  // written again.
  press('Enregistrer');
  await says(/^Accès enregistré localement/);
  expect(await vault.read()).toEqual({ finnhub: { apiKey: 'clé-123' } });
  // While one write runs, clicks for another count for nothing.
  await vi.waitFor(() => {
    press('Effacer l’accès local');
    expect(find('[role="status"]').textContent).toMatch(/^Accès local effacé/);
  });
  expect([await vault.read(), await area.get()]).toEqual([{}, { [zurAzirCredentialsKey]: {} }]);
});

test('a test counts for the key that it used, and typing ends it', async () => {
  // Holds the resolver of the latest request; each new `fetch` replaces it.
  let answer = (_response: Response) => {};
  vi.stubGlobal('fetch', () => new Promise<Response>(resolve => (answer = resolve)));
  const profile = () => new Response('{"ticker":"AAPL","name":"Apple"}');
  const dialog = await open('Finnhub');
  write('clé-123');
  press('Tester la connexion');
  // Checked with no await after the click: the browser accepts a permission request only while the
  // click is being handled.
  expect(request).toHaveBeenCalledWith({ origins: ['https://finnhub.io/*'] });
  await says(/^Vérification d’un accès/);
  write('clé-1234');
  await says(/^Accès modifié/);
  // Comes too late: typing has ended this test, and its outcome is dropped.
  answer(profile());

  press('Tester la connexion');
  await vi.waitFor(() => {
    // Repeated on each try, because the new request starts only after the permission and the plan
    // are through. Resolving a settled promise again does nothing.
    answer(profile());
    expect(badge('Finnhub').textContent).toContain('Test validé');
  });
  // The tested key was never saved: once its text is gone, the test proves nothing.
  document.querySelector('dialog')!.close();
  await vi.waitFor(() => expect(find('input')).toBeNull());
  // Nothing was saved, so the fresh read finds no change and keeps the outcome. Its signature was
  // made with 'clé-1234' and no longer matches the empty values.
  dialog.open();
  await says(/^Vérification expirée ou clé modifiée/);
  expect(badge('Finnhub').textContent).toContain('À configurer');

  request.mockResolvedValueOnce(false);
  write('clé-123');
  press('Tester la connexion');
  await says(/^Autorisation de lecture de ce fournisseur refusée/);
});

test('EODHD leads to its views once the key is saved, and tells how they stand', async () => {
  const showMarket = vi.fn();
  await open('EODHD', {
    integration: (action: string) => (action === 'market' ? showMarket : undefined),
    readExistingState: (id: string) =>
      id === 'eodhd' ? { state: 'limited', message: 'Quota atteint', label: 'En pause' } : undefined,
  });
  write('clé-123');
  press('News / sentiments / économie');
  await says(/^Enregistre d’abord ta clé EODHD/);
  press('Enregistrer');
  await says(/^Accès enregistré/);
  press('News / sentiments / économie');
  expect(showMarket).toHaveBeenCalledOnce();
  // The dialog hears a little later that it was closed, and empties itself then.
  await vi.waitFor(() => expect(find('input')).toBeNull());
  // A second dialog starts with no outcome and no typed text, and the key is saved by now. Only
  // under these conditions does the state of the other feature speak for EODHD.
  await open('EODHD', { readExistingState: () => ({ state: 'limited', message: 'Quota atteint' }) });
  await says(/^Quota atteint/);
});

test('keys that an earlier version kept in the open move into the vault', async () => {
  const open = { finnhub: { apiKey: 'clé-123' }, finviz: { apiKey: 'étrangère' } };
  await area.set({ [zurAzirCredentialsKey]: open });
  const saved = createSavedCredentials(area);
  expect(await saved.read()).toEqual({ finnhub: { apiKey: 'clé-123' } });
  expect(await vault.read()).toEqual({ finnhub: { apiKey: 'clé-123' } });
  // The open area keeps just the time of saving for each provider. The Finviz entry is gone, as
  // that provider has no fields in this dialog.
  const index = await area.get(zurAzirCredentialsKey);
  expect(index).toEqual({ [zurAzirCredentialsKey]: { finnhub: { savedAt: expect.any(Number) } } });
  await saved.save('fmp', { apiKey: 'autre' });
  expect(Object.keys(await saved.read())).toEqual(['finnhub', 'fmp']);
});
