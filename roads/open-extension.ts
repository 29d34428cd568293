import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { expect, onTestFinished } from 'vitest';
import { extensionAddresses } from '../desk/extension/addresses';
import { packExtension } from '../desk/extension/pack';
import { extensionIdOf, installConnector } from '../desk/extension/profile';
import { createDesk, type DeskOptions } from '../desk/server';
import { launchOptions } from '../scripts/chromium.mjs';
import type { ServiceName } from '../src/shell/endpoints';
import type { HostPermissions } from '../src/shell/host';
import { pages, type Road, roadOf, started, watchBrowser, watchWindow } from './open';

/** Where a road through the real extension starts. */
export interface ExtensionOptions extends DeskOptions {
  /** What the trader says yes to when the browser would ask him. */
  agrees?: HostPermissions;
}

/** A simulated world with the panel of a real extension on it. */
export interface ExtensionRoad extends Road {
  /** Where this extension finds each service. */
  addresses: Record<ServiceName, string>;
  /** The window that the browser opens for an action. */
  opened(action: () => Promise<unknown>): Promise<Page>;
}

/**
 * No test can press the browser's own question. But a browser remembers a yes after the right was given back, and asks
 * no more: in such a profile the right is missing until the extension asks for it, from a click, as its manifest allows.
 */
async function rememberYes(profile: string, id: string, { origins, permissions }: HostPermissions) {
  const granted = { api: permissions, explicit_host: origins };
  const settings = { [id]: { granted_permissions: granted, runtime_granted_permissions: granted } };
  await mkdir(join(profile, 'Default'));
  await writeFile(join(profile, 'Default/Preferences'), JSON.stringify({ extensions: { settings } }));
}

/** As `walk` with a held price, in the desk's desktop entry packed as an extension. The errors of every window count. */
export async function walkExtension(
  { agrees = {}, ...options }: ExtensionOptions,
  road: (road: ExtensionRoad) => Promise<void>,
): Promise<void> {
  const home = await mkdtemp(join(tmpdir(), 'quorvantelis-'));
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 5 }));
  const desk = await createDesk({ port: 0, pages, news: false, proposals: false, ...options });
  onTestFinished(desk.close);
  desk.tape.steer(desk.clock.played.at, 0, true);
  const [folder, profile] = [join(home, 'extension'), join(home, 'profile')];
  const port = Number(new URL(desk.url).port);
  await packExtension(pages, folder, port);
  const id = await extensionIdOf(folder);
  await installConnector(profile, id, desk.url);
  await rememberYes(profile, id, agrees);

  const browser = await chromium.launchPersistentContext(profile, {
    ...launchOptions,
    viewport: { width: 1440, height: 1000 },
    ignoreDefaultArgs: ['--disable-extensions'],
    args: [...launchOptions.args, `--disable-extensions-except=${folder}`, `--load-extension=${folder}`],
  });
  onTestFinished(() => browser.close());
  const errors = watchBrowser(browser);
  browser.on('page', page => watchWindow(page, errors));
  if (!browser.serviceWorkers().length) await browser.waitForEvent('serviceworker');

  const page = await browser.newPage();
  await page.goto(`chrome-extension://${id}/panel.html`);
  await started(page);
  await road({
    ...roadOf(desk, page),
    addresses: extensionAddresses(port),
    opened: async action => (await Promise.all([browser.waitForEvent('page'), action()]))[0],
  });
  expect(errors).toEqual([]);
}
