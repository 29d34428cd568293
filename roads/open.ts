import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { chromium, type Page } from 'playwright-core';
import { expect } from 'vitest';
import { buildPages } from '../desk/build';
import { createDesk, type Desk, type DeskOptions } from '../desk/server';
import { launchOptions } from '../scripts/chromium.mjs';
import type { Panel } from '../src/panel/panel';

declare global {
  /** The panel of a desk page, for code that runs there. */
  var panel: Panel;
}

/** Two runs in one checkout each need a folder of their own. */
const built = process.env.ROADS_BUILD ?? 'roads';

/** The folder of the built pages. */
export const pages = join(fileURLToPath(new URL('../dist', import.meta.url)), built);

const desktop = { viewport: { width: 1440, height: 1000 } };
const phone = { viewport: { width: 360, height: 800 }, isMobile: true, hasTouch: true };

/** Builds the pages, once for all roads. */
export async function setup(): Promise<void> {
  await buildPages(built);
}

/** A simulated world with a browser window on it. */
export interface Road {
  desk: Desk;
  page: Page;
  /** Waits until the element with this id reads so. */
  reads(id: string, text: RegExp): Promise<void>;
  /** Clicks the control with this id, after opening the menu or the tab that holds it. */
  press(id: string): Promise<void>;
}

/**
 * Starts a world, opens the workstation in it and walks the road. `prepare` sets the world up before the page opens.
 * A road fails when the page reports an error of its own; those of the network are part of the game. It also
 * fails when the page asks any address but this machine's.
 */
export async function walk(
  options: DeskOptions & { path?: string; prepare?: (desk: Desk) => void },
  road: (road: Road) => Promise<void>,
): Promise<void> {
  const desk = await createDesk({ port: 0, pages, ...options });
  options.prepare?.(desk);
  const browser = await chromium.launch(launchOptions);
  try {
    const page = await browser.newPage(options.path === '/android' ? phone : desktop);
    const errors: string[] = [];
    page.context().on('request', request => {
      if (!/^(http:\/\/127\.0\.0\.1:|blob:|data:)/.test(request.url())) errors.push(`Asked ${request.url()}`);
    });
    page.on('websocket', socket => {
      if (!socket.url().startsWith('ws://127.0.0.1:')) errors.push(`Opened ${socket.url()}`);
    });
    page.on('pageerror', error => errors.push(String(error.stack)));
    page.on('console', message => {
      const isNetwork = /^(Failed to load resource|WebSocket connection)/.test(message.text());
      if (message.type() === 'error' && !isNetwork) errors.push(message.text());
    });
    await page.goto(desk.url + (options.path ?? '/'));
    await page.locator('#market:not([inert], [hidden])').waitFor({ state: 'attached' });
    await road({
      desk,
      page,
      async press(id) {
        const control = page.locator(`#${id}`);
        await page.locator('#market').waitFor();
        await control.dispatchEvent('reveal');
        await control.click();
      },
      async reads(id, text) {
        await expect.poll(() => page.locator(`#${id}`).textContent(), { timeout: 15_000 }).toMatch(text);
      },
    });
    expect(errors).toEqual([]);
  } finally {
    await browser.close();
    await desk.close();
  }
}
