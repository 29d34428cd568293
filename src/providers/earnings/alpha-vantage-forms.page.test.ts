/*
 * Runs the Alpha Vantage forms in a page with their own markup, while storage, channel names and
 * the network are replaced before each test. A test sets `answer` where the default calendar won't
 * do, opens windows, and waits for texts, reports or stored keys. A window is one `createEarnings`
 * object; several of them in the same page act like windows that share storage and channels.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { hour } from '../../market-time/time/clock';
import { $ } from '../../shell/lookup';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { setupEarnings } from './alpha-vantage-forms';
import markup from './dom.html?raw';
import { createEarnings } from './earnings';
import { readStored, writeStored } from './earnings-database';

const health = { set: vi.fn(), failed: vi.fn() };
/**
 * Three days ahead, so that the announcement is still to come; the first ten characters of the ISO
 * text are its UTC day.
 */
const date = new Date(Date.now() + 72 * hour).toISOString().slice(0, 10);
const calendar = `symbol,name,reportDate,estimate,currency\nAAPL,Apple,${date},2.5,USD\nZZZZ,Other,${date},1,USD`;
/**
 * A function, because the body of a `Response` can be read once and a test may connect twice.
 */
let answer: () => Promise<Response> | Response;
const requests: string[] = [];

beforeEach(() => {
  // The content of a `template` element is not part of the document tree, so the tags go and the
  // forms can be found.
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
  const budget = { alphaVantageRequestBudgetV1: { last: 0, blockedUntil: 0 } };
  vi.stubGlobal('chrome', { storage: { local: createMemoryArea(budget) } });
  // The windows of the test before are still open, and a late word of theirs would end a connection.
  const world = crypto.randomUUID();
  vi.stubGlobal(
    'BroadcastChannel',
    class extends BroadcastChannel {
      constructor(name: string) {
        // Windows of one test share the prefix and still hear each other.
        super(`${world} ${name}`);
      }
    },
  );
  answer = () => new Response(calendar);
  requests.length = 0;
  vi.stubGlobal('fetch', async (url: string) => {
    if (!url.includes('/query')) return new Response('', { status: 404 });
    requests.push(url);
    return answer();
  });
  health.set.mockClear();
  health.failed.mockClear();
});
afterEach(async () => {
  vi.unstubAllGlobals();
  for (const key of ['events', 'alpha-vantage', 'alpha-config-imported'] as const) await writeStored(key);
});

const forms = () => ['alpha-vantage-login', 'offline-alpha-login'].map(id => $<HTMLFormElement>(id)!);
const part = <Kind extends HTMLElement>(name: string, form = forms()[0]) =>
  form.querySelector<Kind>(`[data-earnings="${name}"]`)!;
const says = (message: RegExp) => vi.waitFor(() => expect(part('status').textContent).toMatch(message));

function openWindow() {
  const earnings = createEarnings();
  // Each call adds listeners to the same forms, so a submit after two calls would reach both
  // windows.
  setupEarnings(earnings, health, forms());
  return earnings;
}
async function connect(key = '') {
  // A submit is ignored while a connection runs, which the disabled button shows.
  await vi.waitFor(() => expect(part<HTMLButtonElement>('refresh').disabled).toBe(false));
  part<HTMLInputElement>('key').value = key;
  forms()[0].requestSubmit();
}

test('a key is proved by the calendar, remembered encrypted and followed by the other windows', async () => {
  const other = createEarnings();
  await other.loadEarnings();
  const changed = vi.fn();
  other.earningsChanges.addEventListener('credentials', changed);
  const earnings = openWindow();
  await connect();
  await says(/^Saisis ta clé Alpha Vantage\.$/);
  await connect('maclé123');
  await says(/^1 annonce Nasdaq-100 chargée\.$/);
  expect(earnings.getEarnings()).toMatchObject([{ symbol: 'AAPL', consensus: 2.5, status: 'Prévu' }]);
  await vi.waitFor(async () => {
    expect(await other.alphaVantageCredential()).toBe('maclé123');
    expect(other.getEarnings()).toHaveLength(1);
    expect(changed).toHaveBeenCalled();
  });
  // The stored encryption key can be used but its bytes can't be exported.
  expect(await readStored('alpha-vantage')).toMatchObject({ key: { extractable: false } });
  await vi.waitFor(() => expect(part('key-status').textContent).toBe('Clé enregistrée sur cet appareil.'));
  expect(part<HTMLInputElement>('key').value).toBe('');

  // Without the remembered key this window still has its own; the button erases that, too.
  part<HTMLInputElement>('remember', forms()[1]).click();
  await vi.waitFor(async () => expect(await other.alphaVantageCredential()).toBeUndefined());
  // The click was in the second form; the choice is copied to the first.
  expect(part<HTMLInputElement>('remember').checked).toBe(false);
  expect(await earnings.alphaVantageCredential()).toBe('maclé123');
  part('forget').click();
  await vi.waitFor(async () => expect(await earnings.alphaVantageCredential()).toBeUndefined());
  // Unticking the box didn't report this, as the window then still had its session key.
  expect(health.set).toHaveBeenLastCalledWith('disconnected', 'Clé Alpha Vantage effacée.');
});

test('a refused key stays for other data, and a quota is over when the trader insists', async () => {
  const earnings = openWindow();
  answer = () => new Response('{"Information":"Thank you. Your rate limit is 25 requests per day."}');
  await connect('maclé123');
  await says(/^Quota Alpha Vantage atteint.* La clé reste disponible pour les autres jeux/);
  expect(health.failed).toHaveBeenCalledOnce();
  answer = () => new Response('symbol,reportDate\nZZZZ,2026-01-01');
  // Nothing is typed, so the current key is used again; a submit resets the limit even when the
  // key is the same.
  await connect();
  await says(/^Alpha Vantage n’a renvoyé aucune annonce Nasdaq-100\./);
  // 0 means not proved yet: neither answer gave an announcement to load, so no time of proof was
  // saved.
  expect(await earnings.alphaKey.readSaved()).toEqual({ apiKey: 'maclé123', fetchedAt: 0 });
});

test('another window’s new key ends a connection without a word', async () => {
  openWindow();
  // Never settles, so the connection is still running when the key changes.
  answer = () => new Promise(() => {});
  await connect('maclé123');
  await vi.waitFor(() => expect(requests).toHaveLength(1));
  await createEarnings().alphaKey.save({ apiKey: 'nouvelle', fetchedAt: 0 });
  await vi.waitFor(() => expect(part<HTMLButtonElement>('refresh').disabled).toBe(false));
  expect(part('status').textContent).toBe('');
  expect(health.failed).not.toHaveBeenCalled();
});

test('of the windows that open together, one proves a key of yesterday', async () => {
  const { alphaKey } = createEarnings();
  // 11 hours is within the 12 for which a proof counts, so no request is needed; the 13 hours
  // below are past it.
  await alphaKey.save({ apiKey: 'maclé123', fetchedAt: Date.now() - 11 * hour });
  openWindow();
  const recent = 'Dernière réponse Alpha Vantage valide mémorisée (moins de 12 h).';
  await vi.waitFor(() => expect(health.set).toHaveBeenCalledWith('stable', recent, expect.any(Number)));
  await alphaKey.save({ apiKey: 'maclé123', fetchedAt: Date.now() - 13 * hour });
  openWindow();
  // The first window holds the lock, and this one then gives up instead of waiting for its turn.
  openWindow();
  await says(/^1 annonce /);
  expect(requests).toHaveLength(1);
});

test('a typed key stays in its field when the permission is refused', async () => {
  vi.stubGlobal('chrome', {
    storage: { local: createMemoryArea() },
    permissions: { request: async () => false },
  });
  openWindow();
  await connect('maclé123');
  await says(/refusé/);
  // The field would be emptied after the connection has ended, so an earlier look at it would
  // prove nothing.
  await vi.waitFor(() => expect(part<HTMLButtonElement>('refresh').disabled).toBe(false));
  expect(part<HTMLInputElement>('key').value).toBe('maclé123');
});
