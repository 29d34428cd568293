/*
 * Drives the extension in several windows and checks what only a real browser can settle: a
 * session shared through extension storage, an order that queues for a lock held elsewhere,
 * permissions granted on demand, and pages in windows of their own. The helpers run inside a page
 * and read the browser's records, which the tests set against the panel's state and the broker's
 * list of what was sent. The steps of a walk build on each other: an account is chosen before an
 * order is sent, and the position opened in one window is closed from the other.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { ExtensionHost, HostPermissions } from '../src/shell/host';
import { guardsKey } from '../src/trading/risk/limits/profiles';
import { started } from './open';
import { walkExtension } from './open-extension';
import { canSend, chooseAccount, sendSurely } from './steps';

/** The browser's own host, for code that runs in the extension. */
declare const chrome: Required<ExtensionHost> & {
  sidePanel: { open(where: { windowId?: number }): Promise<void> };
  /**
   * The views are the windows of the extension's own pages; they share one origin, so a test can
   * read another's globals directly.
   */
  extension: { getViews(): (Window & typeof globalThis)[] };
};

const at = '2026-03-06T09:40';
const account = 4101;

/**
 * True only when the whole set is granted. The set goes in as an argument, because the callback
 * runs in the page and can't see this module's variables.
 */
const isGranted = (page: Page, wanted: HostPermissions) =>
  page.evaluate(wanted => chrome.permissions.contains(wanted), wanted);

/**
 * The whole area as one text, so that a test finds a field name or a token wherever it is stored.
 */
const storedText = (page: Page, area: 'local' | 'session') =>
  page.evaluate(async area => JSON.stringify(await chrome.storage[area].get()), area);

/** Takes a lock in a window, which keeps it until `release` is called. */
const holdLock = (page: Page, name: string) =>
  page.evaluateHandle(
    name =>
      new Promise<{ release(): void }>(taken =>
        navigator.locks.request(name, () => new Promise<void>(release => taken({ release }))),
      ),
    name,
  );

/** Waits until an order that was just clicked queues for a lock, or is over without it. */
const queuesOrEnds = (page: Page, name: string) =>
  page.waitForFunction(async name => {
    // A lock that another window holds is listed under `held`; `pending` has only the requests
    // that still wait.
    const { pending } = await navigator.locks.query();
    // The second condition ends the wait for an order that never queued, so that the test fails at
    // its look at the broker's list and not at a time limit.
    return pending!.some(request => request.name === name) || !panel.trading!.zirivez.view()?.pending;
  }, name);

test('one sign-in serves every window, and an order waits for the account’s lock in another', () =>
  walkExtension({ at, signedIn: false }, async ({ desk: { broker }, page, openWindow, press, reload }) => {
    // This window is open before the sign-in, so the token has to reach a page that started
    // without one.
    const second = await openWindow(page.url());
    await started(second);
    await press('open-accounts-menu');
    await page.click('#open-zirivez-accounts');
    await page.fill('#username', 'demo');
    await page.fill('#api-key', 'demo');
    await page.click('#connect');
    await chooseAccount(second, account);
    const token = await page.evaluate(() => panel.token);
    expect(await second.evaluate(() => panel.token)).toBe(token);
    expect(await storedText(page, 'session')).toContain(token);
    await expect.poll(() => storedText(page, 'local')).toContain('"rememberKey":true');
    // The pattern is built from the token itself: neither it nor a field named apiKey may be in
    // the area that outlasts the browser.
    expect(await storedText(page, 'local')).not.toMatch(new RegExp(`apiKey|${token}`));

    await reload();
    await chooseAccount(page, account);
    // The same token after a reload means that the session was taken from storage: a new sign-in
    // gives another, as the end of this test shows.
    expect(await page.evaluate(() => panel.token)).toBe(token);

    const lock = guardsKey(String(account));
    await sendSurely(page, async () => {
      // The lock must be taken before the click, or the order could pass before anything stands in
      // its way.
      const held = await holdLock(second, lock);
      await canSend(page);
      await page.click('#dom-zirivez-buy-market');
      await page.click('#zirivez-order-confirm');
      await queuesOrEnds(page, lock);
      // An order that only asks for the lock, and doesn't wait for it, would arrive by now.
      await page.waitForTimeout(500);
      expect(broker.sent).toEqual([]);
      // The handle keeps the release function in the page, as a function can't be handed to the
      // test's process. Calling it settles the promise that the lock lasts for, and the queued
      // order goes on.
      await held.evaluate(held => held.release());
    });
    await expect.poll(() => broker.quantity(account)).toBe(1);

    // The second window has to know of the first one's position before it can close it.
    await second.locator('#dom-zirivez-status', { hasText: 'Long 1 @' }).waitFor({ state: 'attached' });
    await sendSurely(second, async () => {
      await canSend(second);
      await second.click('#dom-zirivez-close');
      await second.click('#zirivez-order-confirm');
    });
    await expect.poll(() => broker.quantity(account)).toBe(0);
    // The exact list shows that neither window sent an order twice: one opening, then one close.
    expect(broker.sent.map(({ path }) => path)).toEqual(['/Order/place', '/Position/closeContract']);
    await second.close();

    // A browser that starts anew has an empty session area: the remembered key signs in.
    const address = page.url();
    // Another page of the extension still has `chrome.storage`, but the panel isn't open in it.
    // The session area is emptied there, so the panel meets it empty when it starts.
    await page.goto(new URL('calendar-window.html', address).href);
    await page.evaluate(() => chrome.storage.session.clear());
    await page.goto(address);
    await started(page);
    await chooseAccount(page, account);
    expect(await page.evaluate(() => panel.token)).not.toBe(token);
  }));

const dashboard = { origins: ['http://dashboard.zirivez.example.localhost/*'] };
const relays = { origins: ['http://127.0.0.1/*'] };
const sec = { origins: ['http://www.sec.gov.localhost/*', 'http://data.sec.gov.localhost/*'] };
const downloads = { permissions: ['downloads'] };
/**
 * All that the clicks of the walk may ask for, in one set: 1 + 1 + 2 = 4 origins and the
 * downloads.
 */
const agrees = { origins: [dashboard, relays, sec].flatMap(({ origins }) => origins), ...downloads };

test('the broker’s pages, a relay, the SEC and the downloads are reached once a click has asked for them', () =>
  walkExtension({ at, agrees }, async ({ desk, page, addresses, openWindow, press, reads }) => {
    // Nothing is granted at first, so whatever is reached later was allowed along the way.
    for (const wanted of [dashboard, relays, sec, downloads])
      expect(await isGranted(page, wanted)).toBe(false);
    await chooseAccount(page, account);
    const trade = await openWindow(`${addresses.vevozuduWeb}/trade`);
    await reads('zirivez-mll', /49\s240,50/);
    await expect.poll(() => page.evaluate(() => panel.market?.nativeOrderBook?.rows.size)).toBe(20);
    await trade.close();

    // A limit other than the 49 240,50 read above, so that 49 300,00 can only come from the
    // dashboard and not from the earlier reading.
    desk.broker.setAccount(account, { mll: 49_300 });
    const tab = await openWindow(`${addresses.zirivezDashboard}/dashboard/default?accountId=${account}`);
    await page.click('#zirivez-mll-card summary');
    await page.click('#zirivez-link-dashboard');
    await page.fill('#zirivez-dashboard-link-url', tab.url());
    await page.keyboard.press('Enter');
    await reads('zirivez-mll', /49\s300,00/);
    await tab.close();

    await page.selectOption('#chart-data-feed', 'ibkr');
    await reads('status', /autoriser l’accès au relais local/);
    await press('open-accounts-menu');
    await page.click('#open-ibkr-ticket');
    await page.click('#ibkr-ticket-dialog button[type=submit]:text("Connexion automatique IBKR")');
    await reads('chart-data-feed-status', /^IBKR · connecté et stable$/);
    await page.keyboard.press('Escape');

    await press('chart-open-nasdaq100');
    await page.click('#journal-fundamental-sources summary');
    await page.selectOption('[data-ndx=source-provider]', 'sec');
    await page.fill('[data-ndx=source-contact]', 'trader@example.com');
    await page.keyboard.press('Tab');
    await page.locator('[data-ndx=source-status]', { hasText: 'Contact SEC modifié' }).waitFor();
    // The wait starts together with the click; begun after it, it could miss a quick answer.
    const [facts] = await Promise.all([
      page.waitForResponse(/companyfacts/),
      page.click('[data-ndx=source-load]'),
    ]);
    // The contact typed above has to arrive in the request's own header, which is why the request
    // is read and not the form.
    expect(await facts.request().headerValue('user-agent')).toMatch(
      /^Quorvantelis\/\S+ trader@example\.com$/,
    );
    await page.keyboard.press('Escape');

    // The browser vouches for the ZIP; only its path, which is on no Windows drive, ends the update here.
    await press('open-extension-update');
    await reads('extension-update-status', /^Le fichier enregistré ne correspond pas au ZIP/);
    const saved = await page.evaluate(() => chrome.downloads.search({}));
    expect(saved).toMatchObject([{ state: 'complete', danger: 'safe' }]);
  }));

test('the workers study the archive, and tables, the Nasdaq-100 and the side panel get windows of their own', () =>
  walkExtension({ at, sampleArchive: true }, async ({ page, opened, press }) => {
    await page
      .getByText(/fenêtres admissibles parcourues/)
      .first()
      .waitFor({ state: 'attached' });

    const table = await opened(() => press('chart-open-averages'));
    await table.waitForURL(/tableau=moyennes/);
    // Matches a price such as 24 512,75: `\s` also takes the no-break spaces that French numbers
    // are grouped with. A filled cell shows that the table has data and not just its frame.
    await table
      .locator('td:visible', { hasText: /2\d\s\d{3},\d\d/ })
      .first()
      .waitFor();
    await table.close();

    await press('chart-open-nasdaq100');
    const index = await opened(() => page.click('[data-ndx=detach]'));
    await index.locator('[data-heatmap-symbol=AAPL]').waitFor({ state: 'attached' });
    await index.close();

    // No test can drive a side panel, but the pages of one extension see each other.
    await page.evaluate(async () =>
      chrome.sidePanel.open({ windowId: (await chrome.tabs.getCurrent!())?.windowId }),
    );
    // The list includes the window that asks, so that one is left out. Loaded history shows that
    // the side panel's market is running, not merely that its page has opened.
    await page.waitForFunction(() =>
      chrome.extension.getViews().some(view => view !== window && view.panel?.market?.historyLoaded),
    );
  }));
