import { type BrowserContext, chromium, type FrameLocator, type Page } from 'playwright-core';
import { expect, inject } from 'vitest';
import { createDesk, type Desk, type DeskOptions } from '../desk/server';
import type { Panel } from '../src/panel/panel';

declare global {
  /** The panel of a desk page, for code that runs there. */
  var panel: Panel;
}

/** The folder of the built pages. */
export const pages = inject('pages');

const desktop = { viewport: { width: 1440, height: 1000 } };
const phone = { viewport: { width: 360, height: 800 }, isMobile: true, hasTouch: true };

/** Some services answer under this machine's other names. */
const isLoopback = (url: string) =>
  /^((http|ws):\/\/(127\.0\.0\.1|([\w.-]+\.)?localhost):|blob:|data:|chrome-extension:)/.test(url);

/** How long in ms a step may take on the slowest machine. */
const patience = 90_000;

/** Waits until the panel of a window or a frame takes clicks: all its features are connected then. */
export async function started(view: Page | FrameLocator): Promise<void> {
  await view.locator('#market:not([inert], [hidden])').waitFor({ state: 'attached' });
  // The desk's own page hands its panel out a little later, after the first connection.
  if ('url' in view && !view.url().includes('/android')) await view.waitForFunction(() => globalThis.panel);
}

/**
 * Where a road starts. Unless it asks, the press is empty (`news`), and no proposal pops up over whatever it was about to
 * click (`proposals`): that depends on the bias of that second.
 */
export interface RoadOptions extends DeskOptions {
  path?: string;
  /** The price stands still from the very moment `at` on: the chart is the same however long the start took. */
  held?: boolean;
  /** Sets the world up before the page opens. */
  prepare?(desk: Desk): void;
}

/** A simulated world with a browser window on it. */
export interface Road {
  desk: Desk;
  page: Page;
  /** Waits until the element with this id reads so. */
  reads(id: string, text: RegExp): Promise<void>;
  /** Clicks the control with this id, after opening the menu or the tab that holds it. */
  press(id: string): Promise<void>;
  /** Loads the page again, and waits for its start. */
  reload(): Promise<void>;
  /** Opens an address of this world, or a path of the desk, in a window of its own. */
  openWindow(address: string): Promise<Page>;
}

/** The road that begins in a window. */
export const roadOf = (desk: Desk, page: Page): Road => ({
  desk,
  page,
  async press(id) {
    const control = page.locator(`#${id}`);
    await page.locator('#market').waitFor();
    // As under a trader's pointer: what keeps the focus may pass it on, and that would close the menu again.
    await page.evaluate(() => (document.activeElement as HTMLElement | null)?.blur());
    await control.dispatchEvent('reveal');
    await control.click();
  },
  async reload() {
    await page.reload();
    await started(page);
  },
  // Not by a script of the page: that would wait for the new window, and callbacks that fall into the wait are lost. Nor
  // as a tab: of a window's tabs the browser draws only the foremost, and a click waits for the frames of its page.
  async openWindow(address) {
    const context = page.context();
    const session = await context.newCDPSession(page);
    const { targetInfo } = await session.send('Target.getTargetInfo');
    const { browserContextId } = targetInfo;
    const opened = context.waitForEvent('page');
    await session.send('Target.createTarget', { url: 'about:blank', newWindow: true, browserContextId });
    const opening = await opened;
    await opening.goto(new URL(address, desk.url).href);
    return opening;
  },
  async reads(id, text) {
    await expect.poll(() => page.locator(`#${id}`).textContent()).toMatch(text);
  },
});

/** Notes what a window reports of its own errors, and the sockets that it opens to other machines. */
export function watchWindow(page: Page, errors: string[]): void {
  page.on('websocket', socket => {
    if (!isLoopback(socket.url())) errors.push(`Opened ${socket.url()}`);
  });
  page.on('pageerror', error => errors.push(String(error.stack)));
  page.on('console', message => {
    const isNetwork = /^(Failed to load resource|WebSocket connection)/.test(message.text());
    if (message.type() === 'error' && !isNetwork) errors.push(message.text());
  });
}

/** Makes a browser patient, and gives the list in which it notes each request to another machine. */
export function watchBrowser(context: BrowserContext): string[] {
  const errors: string[] = [];
  context.setDefaultTimeout(patience);
  context.on('request', request => {
    if (!isLoopback(request.url())) errors.push(`Asked ${request.url()}`);
  });
  return errors;
}

/**
 * Starts a world, opens the workstation in it and walks the road.
 * A road fails when the page reports an error of its own; those of the network are part of the game. It also
 * fails when the page asks any address but this machine's.
 */
export async function walk(options: RoadOptions, road: (road: Road) => Promise<void>): Promise<void> {
  const desk = await createDesk({ port: 0, pages, news: false, proposals: false, ...options });
  if (options.held) desk.tape.steer(desk.clock.played.at, 0, true);
  options.prepare?.(desk);
  const browsers = inject('browsers');
  const browser = await chromium.connect(browsers[Number(process.env.VITEST_POOL_ID) % browsers.length]);
  try {
    const context = await browser.newContext(options.path === '/android' ? phone : desktop);
    const errors = watchBrowser(context);
    const page = await context.newPage();
    watchWindow(page, errors);
    await page.goto(desk.url + (options.path ?? '/'));
    await started(page);
    await road(roadOf(desk, page));
    expect(errors).toEqual([]);
  } finally {
    await browser.close();
    await desk.close();
  }
}
