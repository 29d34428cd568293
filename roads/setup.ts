import { chromium } from 'playwright-core';
import type { TestProject } from 'vitest/node';
import { buildPages } from '../desk/build';
import { launchOptions } from '../scripts/chromium.mjs';

declare module 'vitest' {
  interface ProvidedContext {
    /** The folder of the built pages. */
    pages: string;
    /** Where the browser of all roads answers. */
    browser: string;
  }
}

/** Two runs in one checkout each need a folder of their own. */
const built = process.env.ROADS_BUILD ?? 'roads';

/** Builds the pages and starts a browser, once for all roads. It stands apart: the roads don't load the bundler. */
export async function setup({ provide }: TestProject): Promise<() => Promise<void>> {
  provide('pages', await buildPages(built));
  const browser = await chromium.launchServer({ ...launchOptions, host: '127.0.0.1' });
  provide('browser', browser.wsEndpoint());
  return () => browser.close();
}
