/*
 * Runs the real session wiring against the real sign-in markup, with only storage, network and the
 * rest of the panel replaced. Each test opens one or more windows over the same two storage areas,
 * so a session stored by one reaches the others through change events, as between real windows.
 * The replies map decides what the stubbed server answers, and tests alter it midway to stage
 * failures and renewals. Windows of one test also share one document, so a click reaches the
 * handlers of each of them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { StorageArea, StorageChanges } from '../../shell/host';
import { $ } from '../../shell/lookup';
import { createSettings } from '../../shell/settings';
import markup from '../../trading/sign-in/dom.html?raw';
import type { Panel } from '../panel';
import { wireSession } from './wire-session';

/** Storage that several windows share: every one hears of every change. */
function sharedArea(): StorageArea {
  const values = new Map<string, unknown>();
  const listeners = new Set<(changes: StorageChanges) => void>();
  // All values are stored before any listener runs, so a listener that reads the area sees the new
  // state. Listeners run synchronously, which lets tests check the windows right after awaiting
  // set or remove.
  const write = (changes: Record<string, unknown>) => {
    const told: StorageChanges = {};
    for (const [key, newValue] of Object.entries(changes)) {
      // The old value must be taken before it is overwritten: a window ends its session only if
      // the old value carries its own token.
      told[key] = { oldValue: values.get(key), newValue };
      values.set(key, newValue);
    }
    for (const listener of listeners) listener(told);
  };
  return {
    // Answers for one string key per call.
    get: async key => ({ [key as string]: values.get(key as string) }),
    set: async changes => write(changes),
    // A removal is told as a change to undefined, which the wiring reads as a session taken away.
    remove: async key => write({ [key as string]: undefined }),
    // Unlike remove, this tells no listener.
    clear: async () => values.clear(),
    onChanged: {
      addListener: listener => listeners.add(listener),
      removeListener: listener => listeners.delete(listener),
    },
  };
}

let local: StorageArea;
let session: StorageArea;
/**
 * Keyed by the path after /api. The values are functions, so each request gets a fresh body and a
 * reply can replace itself.
 */
const replies = new Map<string, () => object>();

beforeEach(() => {
  // The content of a template element is inert and not found by id, so the tags are stripped to
  // leave plain elements. The wrapper carries the attribute by which followSession finds the
  // workspace.
  document.body.innerHTML = `<main data-platform-workspace>${markup.replaceAll(/<\/?template[^>]*>/g, '')}</main>`;
  local = sharedArea();
  session = sharedArea();
  vi.stubGlobal('fetch', async (url: string) => {
    // A URL ending in /api/Auth/loginKey is cut to /Auth/loginKey. A path without a reply gets a
    // plain success, and a reply may override success with false.
    const body = { success: true, ...replies.get(url.slice(url.lastIndexOf('/api') + 4))?.() };
    // A status in the reply doubles as the HTTP status, so a body with status 500 also arrives as
    // a 500.
    return Response.json(body, { status: 'status' in body ? Number(body.status) : 200 });
  });
  replies.clear();
  replies.set('/Auth/loginKey', () => ({ token: 'first' }));
  // One account is hidden, one has no name, and one has markup for a name and may not trade, so
  // two of the three should be listed.
  replies.set('/Account/search', () => ({
    accounts: [
      { id: 5, isVisible: false },
      { id: 7, balance: 50_000, canTrade: true },
      { id: 8, name: '<b>B</b>', canTrade: false },
    ],
  }));
});
afterEach(() => {
  vi.unstubAllGlobals();
});

/**
 * With isBuilt false the window does not follow the session yet, which leaves the test to call
 * followSession itself. The panel holds only what the wiring touches, so new dependencies have to
 * be added here.
 */
function openWindow(mode: object = {}, isBuilt = true) {
  const panel = {
    mode,
    local,
    settings: createSettings(local),
    session,
    zirivezAccounts: [],
    selectedChartFeed: 'zirivez',
    status: vi.fn(),
    scheduleChartRender: vi.fn(),
    onPageHide: vi.fn(),
  } as unknown as Panel;
  const loadMarket = vi.fn();
  panel.live = { loadMarket } as unknown as Panel['live'];
  wireSession(panel);
  const zirivez = panel.zirivez!;
  if (isBuilt) zirivez.followSession();
  return { panel, loadMarket, ...zirivez };
}

function sendForm() {
  $('open-zirivez-accounts')!.click();
  $<HTMLInputElement>('username')!.value = ' anna ';
  $<HTMLInputElement>('api-key')!.value = 'key';
  $('connect')!.click();
}

/**
 * The disconnect button shows that the session has started. The accounts load afterwards without
 * being awaited, so tests wait for them separately.
 */
async function signIn() {
  sendForm();
  await vi.waitFor(() => expect($('disconnect')!.hidden).toBe(false));
}

test('the trader signs in, sees the accounts and signs out for good', async () => {
  const { panel, loadMarket, firstConnection } = openWindow();
  await firstConnection(undefined);
  await signIn();
  await vi.waitFor(() => expect(panel.zirivezAccounts).toHaveLength(2));
  // The market loads twice: once without a session in firstConnection, and once more after the
  // sign-in.
  expect([panel.token, loadMarket.mock.calls.length]).toEqual(['first', 2]);
  expect($<HTMLDialogElement>('zirivez-login-dialog')!.open).toBe(false);

  $('open-zirivez-accounts')!.click();
  const picker = $<HTMLSelectElement>('zirivez-account-picker')!;
  await vi.waitFor(() => expect($('zirivez-account-details')!.hidden).toBe(false));
  // Account 5 is left out, account 7 gets a name made from its id, and the markup in the third
  // name is shown as text.
  expect([...picker.options].map(({ text }) => text)).toEqual(['Compte #7', '<b>B</b>']);
  // The first dot in the pattern matches whichever space the number format uses between thousands.
  expect($('zirivez-account-balance')!.textContent).toMatch(/^50.000,00 \$ US$/);

  // The next time it shows the account that the chart trades by then.
  $<HTMLDialogElement>('zirivez-accounts-dialog')!.close();
  // Stands in for the chart's own account list. With 8 chosen there, the dialog must open on the
  // account that may not trade.
  document.body.insertAdjacentHTML(
    'beforeend',
    '<select id="zirivez-chart-account"><option>8</option></select>',
  );
  $('open-zirivez-accounts')!.click();
  await vi.waitFor(() => expect($('zirivez-account-details')!.hidden).toBe(false));
  expect($('zirivez-account-permission')!.textContent).toBe('Ordres bloqués par VevozudU');

  $('disconnect')!.click();
  await vi.waitFor(() => expect($<HTMLInputElement>('api-key')!.value).toBe('key'));
  expect([panel.token, panel.zirivezAccounts.length, picker.options.length]).toEqual([undefined, 0, 0]);
  expect(panel.status).toHaveBeenLastCalledWith(expect.stringMatching(/^VevozudU déconnecté/), '');

  // A window opened after the sign-out gets whatever session is still stored. The pause gives an
  // automatic sign-in time to happen, and the server would still grant one, so a missing token
  // shows that the sign-out lasts.
  const next = openWindow();
  await next.firstConnection((await session.get('zirivezSession')).zirivezSession);
  await new Promise(done => setTimeout(done, 50));
  expect(next.panel.token).toBeUndefined();
});

test('accounts that can’t be read at first come without the trader', async () => {
  const listed = replies.get('/Account/search')!;
  // The first request puts the normal reply back before it fails, so exactly one request gets the
  // 500.
  replies.set('/Account/search', () => {
    replies.set('/Account/search', listed);
    return { status: 500 };
  });
  const { panel, firstConnection } = openWindow();
  await firstConnection(undefined);
  await signIn();
  // The longer limit leaves room for the automatic retry; nothing is clicked in between.
  await vi.waitFor(() => expect(panel.zirivezAccounts).toHaveLength(2), 5000);
});

test('a remembered sign-in connects by itself; a refused session is renewed, a late refusal ignored', async () => {
  const first = openWindow();
  await signIn();
  // Only the session goes; the saved sign-in stays and is what the next window connects with.
  await session.remove('zirivezSession');
  expect(first.panel.token).toBeUndefined();

  replies.set('/Auth/loginKey', () => ({ token: 'second' }));
  const { panel, firstConnection, rejectZirivezSession } = openWindow();
  // Expired by one millisecond, so it can't be started and the window has to renew it.
  await firstConnection({ token: 'first', expiresAt: Date.now() - 1 });
  await vi.waitFor(() => expect(panel.token).toBe('second'));
  // The refused token is no longer the current one, so the new session must survive.
  rejectZirivezSession('first');
  expect(panel.token).toBe('second');
});

test('a sign-in begins before there is a market, but its session only with it, and not after a sign-out', async () => {
  // This first window is there to save a sign-in, which connectAhead needs in order to work
  // without the trader.
  openWindow();
  await signIn();
  for (const isSignedOut of [false, true]) {
    // Each round starts without a stored session. Otherwise connectAhead would find a valid one
    // and not sign in.
    await session.remove('zirivezSession');
    replies.set('/Auth/loginKey', () => ({ token: 'ahead' }));
    const { panel, loadMarket, connectAhead, followSession, firstConnection } = openWindow({}, false);
    await connectAhead();
    // The sign-in has succeeded but the window holds no token and has loaded nothing; the session
    // waits in the shared storage.
    expect([panel.token, loadMarket.mock.calls.length]).toEqual([undefined, 0]);
    expect(await session.get('zirivezSession')).toMatchObject({ zirivezSession: { token: 'ahead' } });
    // Imitates a sign-out in another window before this one is built. Automatic connection is
    // turned off as well, or firstConnection would simply sign in again.
    if (isSignedOut) {
      await session.remove('zirivezSession');
      const { savedLogin } = await local.get('savedLogin');
      await local.set({ savedLogin: { ...(savedLogin as object), autoConnect: false } });
    }
    followSession();
    // Nothing is passed in, so the token can only come from storage, which firstConnection reads
    // again after a sign-in ahead.
    await firstConnection(undefined);
    await new Promise(done => setTimeout(done, 50));
    expect(panel.token).toBe(isSignedOut ? undefined : 'ahead');
  }
});

test('all windows follow the session; an embedded one offers no controls', async () => {
  // The embedded window is opened second and so hears each change after the main one, in the order
  // the listeners were added.
  const main = openWindow();
  const embedded = openWindow({ embedded: true });
  const stored = { token: 'shared', expiresAt: Date.now() + 60_000 };
  await session.set({ zirivezSession: stored });
  expect([main.panel.token, embedded.panel.token]).toEqual(['shared', 'shared']);
  expect([$('open-zirivez-accounts')!.hidden, $('disconnect')!.hidden]).toEqual([true, true]);

  await session.remove('zirivezSession');
  expect([main.panel.token, embedded.panel.token]).toEqual([undefined, undefined]);
  // An end that comes through storage is reported as an expiry, with a warning.
  expect(embedded.panel.status).toHaveBeenLastCalledWith(expect.stringContaining('expirée'), 'warn');
});

test('a session that ends leaves the trader’s choice about his key in the form', async () => {
  await local.set({ savedLogin: { userName: 'anna', rememberKey: false, autoConnect: false } });
  const { panel, firstConnection, rejectZirivezSession } = openWindow();
  // Valid for another hour, so it starts at once without a sign-in.
  await firstConnection({ token: 'stored', expiresAt: Date.now() + 3_600_000 });
  expect(panel.token).toBe('stored');
  // The saved choice forbids reconnecting, so the refusal ends the session and the form is filled
  // from the store.
  rejectZirivezSession('stored');
  await vi.waitFor(() => expect($<HTMLInputElement>('username')!.value).toBe('anna'));
  expect([panel.token, $<HTMLInputElement>('remember-key')!.checked]).toEqual([undefined, false]);
  $<HTMLInputElement>('api-key')!.value = 'key';
  $('connect')!.click();
  await vi.waitFor(() => expect(panel.token).toBe('first'));
  // Signing in stores the choice again from the form, so a box that had been ticked by the refill
  // would show up here as true.
  expect(await local.get('savedLogin')).toMatchObject({ savedLogin: { rememberKey: false } });
});

test('a failed sign-in says why and keeps the form', async () => {
  // Overrides the default success while the HTTP status stays 200, so the refusal has to be read
  // from the body.
  replies.set('/Auth/loginKey', () => ({ success: false, errorCode: 3 }));
  openWindow();
  $('open-zirivez-accounts')!.hidden = false;
  sendForm();
  await vi.waitFor(() => expect($('zirivez-login-status')!.textContent).toMatch(/^Connexion refusée/));
  // The key is still there and the button works again, so the trader can retry without typing
  // everything anew.
  expect($<HTMLInputElement>('api-key')!.value).toBe('key');
  expect($<HTMLButtonElement>('connect')!.disabled).toBe(false);
});
