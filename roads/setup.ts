import { chromium } from 'playwright-core';
import type { TestProject } from 'vitest/node';
import { buildPages } from '../desk/build';
import { launchOptions } from '../scripts/chromium.mjs';

declare module 'vitest' {
  interface ProvidedContext {
    /** The folder of the built pages. */
    pages: string;
    /** Where the browsers answer, one for each worker: one draws its windows in turn, and roads would wait for each other. */
    browsers: string[];
  }
}

/** Two runs in one checkout each need a folder of their own. */
const built = process.env.ROADS_BUILD ?? 'roads';

/** Builds the pages and starts the browsers, once for all roads. It stands apart: the roads don't load the bundler. */
export async function setup({ provide, config }: TestProject): Promise<() => Promise<void>> {
  provide('pages', await buildPages(built));
  const workers = Array.from({ length: Number(config.maxWorkers) || 1 });
  const browsers = await Promise.all(
    workers.map(() => chromium.launchServer({ ...launchOptions, host: '127.0.0.1' })),
  );
  provide(
    'browsers',
    browsers.map(browser => browser.wsEndpoint()),
  );
  return async () => void (await Promise.all(browsers.map(browser => browser.close())));
}
