/*
 * Opens the workstation in scenes of its own, each with a new desk and browser context, and
 * collects rows for one table. The figures come from two sources: `pageTimes`, which the page
 * fills as it runs, and a trace of the main thread. `measure` sets a scene up and closes it,
 * `watch` empties the page's lists and reads them again after a while, and `note` turns values
 * into a row. The scenes run one after another: opening, trading, then dragging and memory.
 */
import { fileURLToPath } from 'node:url';
import { type BrowserContextOptions, type CDPSession, chromium, type Page } from 'playwright-core';
import type { Plugin } from 'vite';
import { buildPages } from '../desk/build';
import { newYorkTime } from '../desk/clock';
import { tradeAt } from '../desk/market/trade-rate';
import { createDesk, type Desk } from '../desk/server';
import { findChromium } from '../scripts/chromium.mjs';
import { traceMainThread } from './page/main-thread';
import { showEveryOverlay, sitDownToTrade } from './page/trading-scene';

// Measures the running page in Chromium and prints one table. PAGES names a folder that was built before, to compare.

const file = (path: string) => fileURLToPath(new URL(path, import.meta.url));
const guardFile = file('../src/shell/guard.ts');
const stopwatchFile = file('./stopwatch.ts');

/** Puts a stopwatch in the place of the product's guard. */
const stopwatch: Plugin = {
  name: 'stopwatch',
  enforce: 'pre',
  // The stopwatch's own import is passed on, so it can still reach the real guard and not itself.
  // `skipSelf` keeps this hook from being asked again by its own call.
  async resolveId(source, importer, options) {
    if (!source.endsWith('/guard') || importer === stopwatchFile) return null;
    const found = await this.resolve(source, importer, { ...options, skipSelf: true });
    // Compares the resolved file, so another module that is also called guard stays as it is.
    return found?.id === guardFile ? stopwatchFile : found;
  },
};

const desktop: BrowserContextOptions = { viewport: { width: 1440, height: 1000 } };
const phone: BrowserContextOptions = {
  viewport: { width: 360, height: 800 },
  isMobile: true,
  hasTouch: true,
};

type Row = Record<'figure' | 'median' | '95 %' | 'worst', string>;
const rows: Row[] = [];

/**
 * Formats the figures at once. Of 200 sorted values the 95 % is number 190, counted from 0. A
 * single value fills the median alone, and an empty list leaves the whole row blank.
 */
function note(figure: string, values: readonly number[], unit = 'ms'): void {
  const sorted = [...values].sort((first, second) => first - second);
  const at = (share: number) => {
    // The share 1 would point one past the end, so the index stops at the last value. An empty
    // list gives index -1 and so undefined.
    const value = sorted[Math.min(sorted.length - 1, Math.floor(share * sorted.length))];
    return value === undefined ? '' : `${value.toFixed(value < 100 ? 1 : 0)} ${unit}`;
  };
  const many = sorted.length > 1;
  rows.push({ figure, median: at(0.5), '95 %': many ? at(0.95) : '', worst: many ? at(1) : '' });
}

const browser = await chromium.launch({ executablePath: findChromium() });
const pages = process.env.PAGES ?? (await buildPages('bench', [stopwatch]));

interface Scene {
  rate?: number;
  slower?: number;
  view?: BrowserContextOptions;
  path?: string;
  /** With a position, the ladder, mini charts and all providers. */
  trading?: boolean;
  /** The played time at the start. */
  from?: number;
}

/** Opens the workstation in a world of its own, measures it and closes both. */
async function measure(
  { rate, slower = 1, view = desktop, path = '/', trading, from }: Scene,
  run: (page: Page, devtools: CDPSession, desk: Desk) => Promise<void>,
): Promise<void> {
  // Whether a proposal pops up over someone who trades depends on the bias of that second.
  const desk = await createDesk({
    port: 0,
    pages,
    at: '2026-03-06T10:31',
    demoKeys: trading,
    proposals: !trading,
  });
  // Sets the played time and the real moment it counts from together, after the desk is made, so
  // that its creation takes nothing from the time before the close.
  if (from) Object.assign(desk.clock.played, { at: from, since: Date.now() });
  if (rate) tradeAt(desk.tape, rate);
  const context = await browser.newContext(view);
  const page = await context.newPage();
  // tsx marks every function with its name, also those that run in the page.
  await page.addInitScript('globalThis.__name = value => value');
  const devtools = await context.newCDPSession(page);
  // Set before the page is opened, so that loading is slowed too.
  if (slower > 1) await devtools.send('Emulation.setCPUThrottlingRate', { rate: slower });
  await page.goto(desk.url + path);
  page.setDefaultTimeout(60_000);
  // The app's page doesn't hand its panel out.
  if (path === '/') await page.waitForFunction(() => globalThis.panel?.market?.historyLoaded);
  else
    await page.waitForFunction(() => globalThis.pageTimes?.firstCandle && pageTimes.ready, undefined, {
      polling: 500,
    });
  if (trading) await sitDownToTrade(page, desk);
  await run(page, devtools, desk);
  await context.close();
  await desk.close();
}

/** What the page notes from now on, for so many seconds. */
async function watch(page: Page, seconds: number) {
  // The lists are emptied in place, as the running page goes on adding to the same ones. The two
  // single times are taken out first because they have no length to reset.
  await page.evaluate(() => {
    const { steps, firstCandle: _, ready: __, ...lists } = pageTimes;
    steps.clear();
    for (const list of Object.values(lists)) list.length = 0;
  });
  await page.waitForTimeout(seconds * 1000);
  // The map of steps becomes a plain object, so that callers can look a step up by its name.
  return page.evaluate(() => ({ ...pageTimes, steps: Object.fromEntries(pageTimes.steps) }));
}

const settle = (page: Page) => page.waitForTimeout(4000);

for (const [name, options] of [
  ['desktop', {}],
  ['phone, processor 4 times slower', { view: phone, slower: 4 }],
  ['Android app, processor 4 times slower', { view: phone, slower: 4, path: '/android' }],
] as const) {
  const starts: number[] = [];
  const readies: number[] = [];
  const tasks: number[] = [];
  // Three openings, each in a new context. A start gives one value per run, while the long tasks
  // of all three go into one list.
  for (let run = 0; run < 3; run++)
    await measure(options, async page => {
      await settle(page);
      const { firstCandle, ready, longTasks } = await page.evaluate(() => pageTimes);
      starts.push(firstCandle!);
      readies.push(ready!);
      tasks.push(...longTasks);
    });
  note(`first live candle, ${name}`, starts);
  note(`everything answers, ${name}`, readies);
  note(`tasks over 50 ms while it opens, ${name}`, tasks);
}

/** The close of the units up to one hour. */
const close = newYorkTime('2026-03-06T11:00');

// The main case. Its times are the thread's own processor time, unless they are of a pass or a delay.
await measure({ rate: 100, trading: true, from: close - 18_000 }, async (page, _, desk) => {
  // Never a negative wait: a moment that has passed returns at once. The difference in played time
  // is used as real milliseconds.
  const waitUntil = (time: number) => page.waitForTimeout(Math.max(0, time - desk.clock.now()));
  async function noteScene(scene: string, seconds: number) {
    // Filled inside the traced work, because `traceMainThread` gives back its own figures and not
    // the result of the work. Both thus cover the same seconds.
    let times!: Awaited<ReturnType<typeof watch>>;
    const { perSecond, frames, tasks } = await traceMainThread(page, async () => {
      times = await watch(page, seconds);
    });
    note(`${scene}: main thread, each second`, [perSecond]);
    note(`${scene}: frames a second`, [frames.length / seconds], '');
    note(`${scene}: frame`, frames);
    note(
      `${scene}: frames under 16 ms`,
      [(100 * frames.filter(time => time < 16).length) / frames.length],
      '%',
    );
    note(`${scene}: longest task`, [Math.max(...tasks)]);
    note(`${scene}: chart pass`, times.passes);
    note(`${scene}: panel pass`, times.steps['panel pass']);
    note(`${scene}: its journal`, times.steps['panel pass, journal']);
    return times;
  }
  // The extra second lets the new rate take hold before anything is measured.
  async function changeRate(rate: number): Promise<void> {
    tradeAt(desk.tape, rate);
    await page.waitForTimeout(1000);
  }

  // The scene starts 18 s before the close, which leaves 16.5 s to open the page and sit down. The
  // trace then runs from 1.5 s before the close to 6 s after it.
  await waitUntil(close - 1500);
  // A machine too busy to open the page before the close gives no figure.
  const wasInTime = desk.clock.now() < close;
  const { tasks } = await traceMainThread(page, () => waitUntil(close + 6000));
  // The empty list leaves the row blank, where a number would describe a stretch without the
  // close.
  note('trading: longest task across the close of 11:00', wasInTime ? [Math.max(...tasks)] : []);
  await noteScene('trading, 100 trades a second', 10);

  await changeRate(10);
  const { chartDelays, headerDelays } = await watch(page, 5);
  note('from a trade to the chart', chartDelays);
  note('from a trade to the price in the header', headerDelays);
  await changeRate(1000);
  await noteScene('trading, 1,000 trades a second', 4);

  // Trades have to stop reaching the page, and those on their way need the second to arrive, or
  // the passes below would have news to draw.
  desk.faults.set({ hubs: { loseTrades: true } });
  await page.waitForTimeout(1000);
  const written = await page.evaluate(() => {
    const observer = new MutationObserver(() => {});
    const everything = { subtree: true, childList: true, characterData: true, attributes: true };
    // Writes what is still pending before the observer starts, so that it isn't counted with the
    // first pass.
    panel.renderNow();
    observer.observe(document, everything);
    // Several passes: in some a clock turns, or a row out of sight catches up.
    return Array.from({ length: 9 }, () => {
      panel.renderNow();
      // Empties the observer's queue, so each number belongs to one pass. The loop never yields,
      // so the observer's callback can't take the records first.
      return observer.takeRecords().length;
    });
  });
  note('page mutations of a panel pass without news', written, '');
  // The overlays below are measured with trades arriving again.
  desk.faults.clear();

  await changeRate(100);
  await showEveryOverlay(page);
  await settle(page);
  const { steps, passes } = await noteScene('every overlay of 25 units, 100 trades a second', 6);
  // Divides by the passes and not by the layer's own draws: 3 draws of 2 ms in 60 passes give 0.1
  // ms. The means of the layers can therefore be added up.
  for (const [step, each] of Object.entries(steps))
    if (step.startsWith('chart layer '))
      note(`${step}, mean of a pass`, [each.reduce((sum, time) => sum + time, 0) / passes.length]);
});

await measure({}, async (page, devtools) => {
  await settle(page);
  await page.locator('#chart-history-max').click();
  await page.waitForFunction(() => panel.market!.series.get('5m')!.chartArchive);
  // Not awaited yet: the watch has to run during the drag. At 60 frames a second the 200 steps
  // take about 3.3 s, which fits into its 4 s.
  const dragged = watch(page, 4);
  await page.evaluate(async () => {
    const slider = document.querySelector<HTMLInputElement>('#chart-history')!;
    for (let step = 1; step <= 200; step++) {
      // Goes from just under the maximum down to 0: with a maximum of 20,000 the first step gives
      // 19,900 and the last gives 0.
      slider.value = String(Math.round((Number(slider.max) * (200 - step)) / 200));
      // Setting the value from a script fires no event, so the page has to be told.
      slider.dispatchEvent(new Event('input', { bubbles: true }));
      // One step for each display frame, as a hand on the slider would give at most.
      await new Promise(requestAnimationFrame);
    }
  });
  note('chart pass while 20,000 archive bars are dragged through', (await dragged).passes);

  // Collects the garbage first, so that the figure in MB holds what is still referenced.
  const usedMemory = async () => {
    await devtools.send('HeapProfiler.collectGarbage');
    return (await devtools.send('Runtime.getHeapUsage')).usedSize / 1e6;
  };
  const changeContract = async (times: number) => {
    for (let change = 0; change < times; change++) {
      // Alternates between the first two contracts. Both calls below make an even number of
      // changes, so each measurement is taken on the second contract.
      await page.evaluate(change => panel.live!.selectMainContract(panel.contracts[change % 2].id), change);
      // Waits for candles before the next change, so that no contract is left before it has some.
      await page.waitForFunction(() => panel.market?.series.get('5m')?.closed.length);
    }
    await page.waitForFunction(() => panel.market?.historyLoaded);
    await settle(page);
  };
  // Each contract has been opened once by the first figure, so growth up to the second comes from
  // the repetition.
  await changeContract(2);
  note('memory after 2 changes of contract', [await usedMemory()], 'MB');
  await changeContract(50);
  note('memory after 50 more', [await usedMemory()], 'MB');
});

await browser.close();
console.table(rows);
