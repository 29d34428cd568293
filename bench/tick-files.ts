/*
 * Writes a large random tick file, imports it through the page's own file field and then loads
 * three lengths of it as a replay. Each stage goes through `measure`, which reports its duration,
 * the memory still held afterwards and the long tasks noted meanwhile. The loads depend on the
 * import, because they read the ticks it stored in the browser profile.
 */
import { closeSync, mkdtempSync, openSync, rmSync, statSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { buildPages } from '../desk/build';
import { createDesk } from '../desk/server';
import { launchOptions } from '../scripts/chromium.mjs';
import { globexSession, minute } from '../src/market-time/time/clock';
import { nyInputTime } from '../src/market-time/time/wall-time';
import { fileLeadRange } from '../src/replay/data/replay-contract';

// Imports a tick file of 1 GB, a whole contract with trades in every second, and loads 1, 10 and 65 days of it. The
// aim is no task over 50 ms on the page while a file is read.

function writeContract(path: string): void {
  const { start, end } = fileLeadRange('NQ2025Z')!;
  const file = openSync(path, 'w');
  // Prices are counted in quarter points, so 100,000 stands for 25000.00 and the walk never leaves
  // the quarter grid.
  let ticks = 100_000;
  for (let time = start; time < end; time += minute) {
    if (!globexSession(time).open) continue;
    const stamp = nyInputTime(time).replace('T', ' ');
    let lines = '';
    // One trade every 180 ms makes 334 lines a minute. At 1260 the seconds become 1.260, padded to
    // 01.260.
    for (let at = 0; at < 60_000; at += 180) {
      ticks += Math.round(Math.random() * 2 - 1);
      lines += `${stamp}:${(at / 1000).toFixed(3).padStart(6, '0')},${(ticks / 4).toFixed(2)},1\n`;
    }
    // Writing minute by minute means that the whole text is never held in memory.
    writeSync(file, lines);
  }
  closeSync(file);
}

const folder = mkdtempSync(join(tmpdir(), 'ticks-'));
const path = join(folder, 'ENQ_2025Z.txt');
const pages = process.env.PAGES ?? (await buildPages('bench-ticks'));
const desk = await createDesk({ port: 0, pages, at: '2026-03-06T10:31', signedIn: false });
// A profile on disk, as a trader has one: a private window's store would refuse the file.
const browser = await chromium.launchPersistentContext(join(folder, 'profile'), launchOptions);
try {
  writeContract(path);
  const page = await browser.newPage();
  page.setDefaultTimeout(300_000);
  const tools = await browser.newCDPSession(page);
  await page.goto(desk.url);
  await page.waitForFunction('globalThis.panel?.replayLoading !== undefined', undefined, { timeout: 30_000 });
  await page.keyboard.press('Escape');
  await page.evaluate(`globalThis.tasks = [];
    new PerformanceObserver(list => tasks.push(...list.getEntries())).observe({ type: 'longtask' });`);

  async function measure(name: string, run: () => Promise<unknown>): Promise<void> {
    await page.evaluate('tasks.length = 0');
    const begun = performance.now();
    await run();
    const seconds = (performance.now() - begun) / 1000;
    // Read before the forced collection, so that its pause can't show up among the tasks.
    const tasks = await page.evaluate<number[]>('tasks.map(task => Math.round(task.duration))');
    // Without a collection first, the heap figure would include garbage that the stage left
    // behind.
    await tools.send('HeapProfiler.collectGarbage');
    const { usedSize, backingStorageSize } = await tools.send('Runtime.getHeapUsage');
    // Backing storage is the memory of array buffers, which lies outside the JavaScript heap and
    // has to be added.
    const megabytes = Math.round((usedSize + backingStorageSize) / 1e6);
    console.log(
      `${name}: ${seconds.toFixed(1)} s, ${megabytes} MB, tasks over 50 ms: ${tasks.join(', ') || 'none'}`,
    );
  }

  // A dispatched click doesn't wait for the button to be visible or uncovered, as an ordinary
  // Playwright click would.
  const open = () => page.locator('#open-local-replay').dispatchEvent('click');
  await open();
  await page.getByText('Importe un fichier TXT').waitFor({ timeout: 30_000 });
  await measure(`Import of ${(statSync(path).size / 1e9).toFixed(2)} GB`, async () => {
    await page.setInputFiles('#replay-tick-files', path);
    await page.getByText('Ticks détectés').waitFor();
  });
  console.log(await page.textContent('#replay-tick-storage'));
  // The first two durations are minutes: 1440 is one day and 14400 is ten.
  for (const [days, duration] of Object.entries({ 1: '1440', 10: '14400', 65: 'roll' })) {
    await open();
    await page.selectOption('#replay-duration', duration);
    // The stage counts as finished when the dialog has gone.
    await measure(`Load and start of ${days} day(s)`, async () => {
      await page.click('#replay-load-button');
      await page.locator('#replay-dialog').waitFor({ state: 'hidden' });
    });
  }
} finally {
  await browser.close();
  await desk.close();
  rmSync(folder, { recursive: true });
}
