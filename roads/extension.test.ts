/*
 * Loads the android folder into a real browser as an unpacked extension, then looks at it from two
 * sides: its own panel, which must show a refusal and no workspace, and the browser's extensions
 * page, which must have no warning or error on record.
 */
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { expect, test } from 'vitest';
import { findChromium } from '../scripts/chromium.mjs';
import { pages } from './open';

/** What the browser's own page about extensions knows of one. */
interface ExtensionDetails {
  installWarnings: string[];
  manifestErrors: unknown[];
  runtimeErrors: unknown[];
}

const folder = join(pages, 'android');

test('the built folder is an extension, and its panel says that it opens only in the app', async () => {
  // An empty path gives a temporary profile. Playwright switches extensions off by default, so
  // that argument is taken away, and the two others let in this folder alone.
  const browser = await chromium.launchPersistentContext('', {
    executablePath: findChromium(),
    ignoreDefaultArgs: ['--disable-extensions'],
    args: [`--disable-extensions-except=${folder}`, `--load-extension=${folder}`],
  });
  try {
    // The worker may have started before anyone listens, in which case the event would never come;
    // so the running ones are looked at first.
    const worker = browser.serviceWorkers()[0] ?? (await browser.waitForEvent('serviceworker'));
    const id = new URL(worker.url()).host;
    const page = await browser.newPage();
    const errors: string[] = [];
    // Both listeners are in place before the panel opens, to catch what happens during its start.
    // Console messages of every kind count, not only errors.
    page.on('pageerror', error => errors.push(String(error)));
    page.on('console', message => errors.push(message.text()));
    await page.goto(`chrome-extension://${id}/panel.html`);
    const startup = page.locator('#platform-startup');
    await expect.poll(() => startup.textContent()).toBe('Impossible d’ouvrir Quorvantelis sur cet appareil.');
    expect(await page.locator('[data-platform-workspace]').isVisible()).toBe(false);
    expect(errors).toEqual([]);

    await page.goto('chrome://extensions');
    // This interface exists only on the browser's own extensions page, hence the visit there.
    const details = await page.evaluate(
      id =>
        (
          globalThis as unknown as {
            chrome: { developerPrivate: { getExtensionInfo(id: string): Promise<ExtensionDetails> } };
          }
        ).chrome.developerPrivate.getExtensionInfo(id),
      id,
    );
    expect(details).toMatchObject({ installWarnings: [], manifestErrors: [], runtimeErrors: [] });
  } finally {
    await browser.close();
  }
});
