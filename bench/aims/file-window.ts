import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { createDesk } from '../../desk/server';
import { launchOptions } from '../../scripts/chromium.mjs';
import { timed } from './job';

/** The workstation beside a folder for the files that it reads. */
export interface FileWindow {
  page: Page;
  folder: string;
  /** Times some work, and prints how long it kept the page from answering. */
  measure(name: string, work: () => Promise<unknown>): Promise<number>;
  /** How long reading a file takes by itself. */
  readAlone(path: string): Promise<number>;
}

const patience = 1_800_000;

/** Opens the workstation for files of any size. */
export async function withFileWindow<Result>(
  pages: string,
  run: (window: FileWindow) => Promise<Result>,
): Promise<Result> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  const desk = await createDesk({ port: 0, pages, at: '2026-03-06T10:31', signedIn: false });
  // A profile on disk, as a trader has one: a private window's store would refuse the file.
  const browser = await chromium.launchPersistentContext(join(folder, 'profile'), launchOptions);
  try {
    const page = await browser.newPage();
    page.setDefaultTimeout(patience);
    await page.goto(desk.url);
    await page.waitForFunction('globalThis.panel && !panel.isBuilding');
    await page.keyboard.press('Escape');
    await page.evaluate(`globalThis.tasks = [];
      new PerformanceObserver(list => tasks.push(...list.getEntries())).observe({ type: 'longtask' });
      document.body.append(Object.assign(document.createElement('input'), { type: 'file', id: 'bench-file' }));`);
    return await run({
      page,
      folder,
      async measure(name, work) {
        await page.evaluate('tasks.length = 0');
        const ms = await timed(work);
        const tasks = await page.evaluate<number[]>('tasks.map(task => Math.round(task.duration))');
        const held = tasks.join(', ') || 'none';
        console.log(`${name}: ${(ms / 1000).toFixed(1)} s, tasks over 50 ms: ${held}`);
        return ms;
      },
      async readAlone(path) {
        await page.setInputFiles('#bench-file', path);
        return page.evaluate<number>(`(async () => {
          const begun = performance.now();
          const reader = document.getElementById('bench-file').files[0].stream().getReader();
          while (!(await reader.read()).done);
          return performance.now() - begun;
        })()`);
      },
    });
  } finally {
    await browser.close();
    await desk.close();
    rmSync(folder, { recursive: true });
  }
}
