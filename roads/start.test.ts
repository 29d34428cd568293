/*
 * Measures what the phone's page has loaded and built at the instant its chart first shows
 * candles, then checks that the rest arrives. A script injected before the page's own code leaves
 * one snapshot in the global `firstCandles`, and the road compares it with fixed limits after a
 * reload.
 */
import { expect, test } from 'vitest';
import { walk } from './open';

/** What a page has asked for and built at the moment when its chart first shows candles. */
interface FirstCandles {
  scriptSizes: number[];
  dialogs: number;
  takesClicks: boolean;
}

declare global {
  var firstCandles: FirstCandles;
}

/**
 * Playwright sends this function to the page as source text, so it can't use variables or imports
 * from outside its body.
 */
function noteFirstCandles(): void {
  // On a busy machine the panel would stop waiting for its market.
  const post = Worker.prototype.postMessage;
  Worker.prototype.postMessage = function (this: Worker, message, ...rest: []) {
    if (globalThis.firstCandles || message?.start !== 1500) post.call(this, message, ...rest);
  };
  // The chart's label serves as the signal. The observer stops at the first match, so later
  // loading can't change the snapshot.
  new MutationObserver((_, observer) => {
    if (!document.getElementById('live-chart')?.ariaLabel?.startsWith('Chandeliers')) return;
    observer.disconnect();
    const loaded = performance.getEntriesByType('resource') as PerformanceResourceTiming[];
    // Preloaded scripts count from the moment they are asked for, and the Set merges them with the
    // loaded ones. One that hasn't arrived gets the size Infinity and so breaks the limits below.
    const asked = [...document.querySelectorAll<HTMLLinkElement>('link[rel=modulepreload]')].map(
      ({ href }) => href,
    );
    globalThis.firstCandles = {
      scriptSizes: [...new Set([...asked, ...loaded.map(({ name }) => name)])]
        .filter(address => /\/assets\/.*\.js$/.test(address))
        .map(address => loaded.find(({ name }) => name === address)?.decodedBodySize ?? Infinity),
      dialogs: document.querySelectorAll('dialog').length,
      takesClicks: !document.getElementById('market')!.inert,
    };
  }).observe(document, { subtree: true, attributeFilter: ['aria-label'] });
}

test('the phone shows its first candles with a few small scripts, and takes no click before the rest is there', () =>
  walk({ at: '2026-03-06T09:40', path: '/android' }, async ({ page, reload, reads }) => {
    await page.addInitScript(noteFirstCandles);
    await reload();
    const { scriptSizes, dialogs, takesClicks } = await page.evaluate(() => firstCandles);
    expect(scriptSizes.length).toBeLessThan(10);
    expect(Math.max(...scriptSizes)).toBeLessThan(500_000);
    expect(scriptSizes.reduce((sum, size) => sum + size)).toBeLessThan(550_000);
    expect(dialogs).toBeLessThan(10);
    expect(takesClicks).toBe(false);

    // The app's own script has found what it sets in the dialogs.
    expect(await page.locator('#android-notification-settings').getAttribute('hidden')).toBeNull();
    for (const id of ['wsh-status', 'calendar-wsh-status']) await reads(id, /indisponible sur Android/);
  }));
