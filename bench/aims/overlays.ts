import { chromium, type Page } from 'playwright-core';
import { tradeAt } from '../../desk/market/trade-rate';
import { createDesk } from '../../desk/server';
import { launchOptions } from '../../scripts/chromium.mjs';
import { showEveryOverlay } from '../page/trading-scene';
import type { Job, Measuring } from './job';

/** The share in per cent of the display's frames that a page missed in so many seconds. */
const missedFrames = (page: Page, length: number) =>
  page.evaluate<number>(`new Promise(resolve => {
    let first, last, shown = 0;
    requestAnimationFrame(function next(time) {
      first ??= time;
      if (last !== undefined) shown++;
      last = time;
      if (time - first < ${length * 1000}) return requestAnimationFrame(next);
      const due = Math.round(((time - first) * 60) / 1000);
      resolve((100 * Math.max(0, due - shown)) / due);
    });
  })`);

const percent = (value: number) => `${value.toFixed(1)} %`;

/** Counts the missed frames at 100 trades a second, without overlays and with every one of 12 units. */
export async function measureOverlays({ pages, isSmall }: Measuring): Promise<Job[]> {
  const desk = await createDesk({ port: 0, pages, at: '2026-03-06T10:31' });
  tradeAt(desk.tape, 100);
  const browser = await chromium.launch(launchOptions);
  const page = await browser.newPage({ viewport: { width: 1440, height: 1000 } });
  // tsx marks every function with its name, also those that run in the page.
  await page.addInitScript('globalThis.__name = value => value');
  await page.goto(desk.url);
  await page.waitForFunction(() => globalThis.panel?.market?.historyLoaded, undefined, { timeout: 120_000 });
  const length = isSmall ? 2 : 20;
  await page.waitForTimeout(4000);
  const without = await missedFrames(page, length);
  await showEveryOverlay(page, 12);
  await page.waitForTimeout(4000);
  const all = await missedFrames(page, length);
  await browser.close();
  await desk.close();
  return [
    {
      job: 'Every overlay of 12 units: missed frames',
      anchor: `without overlays: ${percent(without)}`,
      now: percent(all),
      aim: 'under 2 %',
    },
  ];
}
