/*
 * Drives the page at `/android` as a finger would, against a simulated market that `walk` opens
 * from the settings in `busy`. Steps tap controls and `reads` holds the text of an element against
 * a pattern, so the French wording is part of what is checked. Failures come from two sides: the
 * desk's `faults` take the network and the notifications away, and replaced methods of the page's
 * own `ZirivezAndroid` object make the device refuse. The tests differ in speed where a real
 * duration matters.
 */
import { expect, test } from 'vitest';
import type { AndroidBridge } from '../src/shell/android/bridge';
import { walk } from './open';

// The world's speed also shortens the 15 s after which a page counts as having slept: a slow machine must stay below.
const busy = { at: '2026-03-06T10:31', speed: 4, path: '/android' };
/**
 * Matches a whole text such as "25 012,25": two digits, a space, three digits, a comma and two
 * decimals. `\s` also takes the no-break spaces that French number formats put between thousands.
 */
const price = /^\d{2}\s\d{3},\d\d$/;
const menu = '#android-mobile-nav button:last-child';

test('on his phone the trader signs in, sees chart and tables, and gets an alert', () =>
  walk(busy, async ({ page, reads }) => {
    // A price on screen shows that the session runs. Without this wait the dash expected below
    // could be the empty state of a page that has not started yet.
    await reads('price', price);
    await page.tap(menu);
    await page.tap('#disconnect');
    await page.tap('#android-mobile-menu header button');
    await reads('contract', /^—$/);

    await page.tap('#open-zirivez-accounts');
    // This key makes the simulated sign-in fail. The dialog must stay usable afterwards, as the
    // next key goes into the same field; `fill` replaces the old text.
    await page.fill('#api-key', 'refuse');
    await page.tap('#connect');
    await reads('zirivez-login-status', /^Connexion refusée/);
    await page.fill('#api-key', 'demo');
    await page.tap('#connect');
    await reads('contract', /^MNQH6$/);
    await reads('price', price);
    await reads('status', /^Flux connecté$/);
    // No step closes this dialog, so a sign-in that works has to do it, and the preferences button
    // tapped next must not be covered.
    await page.locator('#open-zirivez-accounts').waitFor({ state: 'hidden' });
    await expect.poll(() => page.getAttribute('#live-chart', 'aria-label')).toMatch(/^Chandeliers 5 min/);

    await page.tap('#android-mobile-preferences');
    await page.tap('#chart-open-candles');
    // The sixth row, as `nth` counts from zero. The pattern has no anchors here because the text
    // of a row joins several cells.
    await expect.poll(() => page.locator('#candles tr').nth(5).textContent()).toMatch(/\d\d\s\d{3},\d\d/);
    await page.tap('#open-options');
    await page.tap('#signal-android');
    await reads('android-notification-status', /^Notifications Android autorisées\.$/);
    // At speed 4 a minute of the market passes in 15 real seconds. With both New High and New Low
    // chosen, a move in either direction can raise the alert awaited below.
    await page.selectOption('#alert-timeframe', '1 min');
    await page.tap('text=New High');
    await page.tap('text=New Low');
    await page.tap('#close-options');
    await reads('desk-notifications', /^MNQH6 · 1 min/);
    await expect.poll(() => page.locator('#alert-log').textContent()).toMatch(/MNQH6/);
    // Leaving the app is the last moment at which it can say that it may fall asleep.
    const told = await page.evaluate(() => {
      // `hidden` is a read-only getter of the prototype, so a property on the document itself has
      // to shadow it. `dispatchEvent` runs the listeners before it returns: the text read right
      // after it is there only if the page writes it at once, without waiting for a timer or an
      // answer.
      Object.defineProperty(document, 'hidden', { value: true });
      document.dispatchEvent(new Event('visibilitychange'));
      return document.getElementById('desk-notifications')!.textContent;
    });
    expect(told).toContain('En arrière-plan, Android peut arrêter la surveillance.');
    // Nothing makes the page wider than the screen, which would move the footer away.
    expect(await page.evaluate(() => document.documentElement.scrollWidth)).toBe(360);
  }));

test('the next start finds the workspace and the remembered sign-in of its user', () =>
  walk(busy, async ({ page, reads, reload }) => {
    await reads('price', price);
    // A card leads to its horizon in the journal, which is folded away at first.
    await page.locator('#quote-summary .quote-summary-horizon').last().tap();
    // The selector matches only while the element has the focus, so this proves that the tap led
    // there. `attached` asks for no visibility.
    await page.locator('#market-outlook-horizon:focus').waitFor({ state: 'attached' });
    await page.selectOption('#symbol', 'NQ');
    await reads('contract', /^NQH6$/);
    // Emptied before the reload, so that the contract and the sign-in can only come back from
    // storage that outlives a session.
    await page.evaluate(() => sessionStorage.clear());
    await reload();
    await reads('contract', /^NQH6$/);
    await reads('price', price);
    const names = await page.evaluate(async () => ({
      databases: (await indexedDB.databases()).map(({ name }) => name),
      stored: Object.keys(localStorage).filter(key => !key.startsWith('android.')),
    }));
    // A name must carry 64 lowercase hex digits right behind its prefix. A database or key that is
    // stored without them, and so would be shared between users, fails here; keys starting with
    // `android.` were filtered out above.
    for (const name of names.databases) expect(name).toMatch(/^quorvantelis-[0-9a-f]{64}-/);
    for (const name of names.stored)
      expect(name).toMatch(/^quorvantelis\.chrome\.local\.profile\.[0-9a-f]{64}\./);
  }));

test('a phone without network says so, and goes on once it is back', () =>
  walk(
    { ...busy, prepare: ({ faults }) => faults.set({ android: { offline: true, denyNotifications: true } }) },
    async ({ desk, page, reads }) => {
      await reads('status', /^Connexion réseau impossible\.|^Connexion VevozudU interrompue/);
      // A click from script reaches the button even if it is hidden or covered, where `page.tap`
      // would wait until it can be pressed.
      await page.evaluate(() => document.getElementById('open-options')!.click());
      await page.tap('#android-test');
      await reads(
        'android-notification-status',
        /^Autorise les notifications dans les paramètres Android\.$/,
      );
      expect(await page.isChecked('#signal-android')).toBe(false);
      await page.tap('#close-options');
      // Nothing is pressed after the network returns: the page has to find its way back to the
      // feed by itself.
      desk.faults.set({ android: { offline: false, late: 400 } });
      await reads('status', /^Flux connecté$/);
    },
  ));

test('an app that slept says from when to when nothing was watched', () =>
  walk(busy, async ({ page, reads }) => {
    await reads('status', /^Flux connecté$/);
    // The chart that fills the screen must not hide it.
    await page.tap('#android-mobile-preferences');
    await page.tap('#chart-fullscreen');
    // As long as the page runs nothing else it is as good as asleep.
    await page.evaluate(() => {
      // The loop blocks the page's only thread, so no timer or message is handled meanwhile. At
      // speed 4 the 15 s limit shrinks to 3.75 real seconds; 4.5 s of blocking are 18 s of the
      // world and pass it. A slower world would need a longer loop.
      const end = performance.now() + 4500;
      while (performance.now() < end);
    });
    await reads('android-pause-text', /^L’application était en veille de 10:\d\d:\d\d à 10:\d\d:\d\d/);
    // `tap` waits until the button can really be hit, so a full-screen chart lying over the notice
    // would fail here.
    await page.tap('#android-pause-read');
    await page.locator('#android-pause').waitFor({ state: 'hidden' });
  }));

test('a file that the device could not save is told in the dialog, until one is saved', () =>
  walk(busy, async ({ page, reads }) => {
    await reads('status', /^Flux connecté$/);
    await page.evaluate(() => {
      const { ZirivezAndroid: bridge } = globalThis as unknown as { ZirivezAndroid: AndroidBridge };
      const { saveFile } = bridge;
      bridge.saveFile = () => {
        // The original method is put back before the error is thrown, so exactly one export fails
        // and the next one saves a file.
        bridge.saveFile = saveFile;
        throw new Error('No space left');
      };
    });
    await page.tap(menu);
    await page.tap('#android-mobile-menu :text("Statistiques")');
    await page.tap('#chart-open-breakout');
    const exportPdf = () => page.tap('#breakout-dialog .dashboard-pdf-export');
    await exportPdf();
    await reads('android-boot-status', /^Export impossible\./);
    // Only what nothing covers can be pressed.
    await page.tap('#android-boot-status');
    // The wait for the download starts before the tap; the other way round a quick download could
    // be missed.
    const [file] = await Promise.all([page.waitForEvent('download'), exportPdf()]);
    expect(file.suggestedFilename()).toBe('Breakout-Stat-2026-03-06.pdf');
    await reads('android-boot-status', /^$/);
  }));

// Slower than `busy`: ten seconds of the world last about 33 real seconds at speed 0.3, but only
// 2.5 at speed 4, too short to rely on for reading a passing message.
test('a device that can neither speak nor notify says so beside the button', () =>
  walk({ ...busy, speed: 0.3 }, async ({ page, reads }) => {
    await reads('status', /^Flux connecté$/);
    await page.evaluate(() => {
      const { ZirivezAndroid: bridge } = globalThis as unknown as { ZirivezAndroid: AndroidBridge };
      bridge.speak = bridge.requestNotifications = () => {
        throw new Error('No such service');
      };
    });
    await page.tap('#android-mobile-preferences');
    // The chart says it for ten seconds of the world's time.
    await Promise.all([
      page.locator('#chart-reading-status', { hasText: /^Synthèse vocale indisponible\./ }).waitFor(),
      page.tap('#chart-journal-audio-toggle'),
    ]);
    await page.tap('#open-options');
    await page.tap('#android-test');
    await reads('android-notification-status', /^Autorise les notifications/);
    // The box must not stay ticked when the request for permission throws, or the trader would
    // count on notifications that cannot come.
    expect(await page.isChecked('#signal-android')).toBe(false);
  }));
