/*
 * Opens a replay in a browser page and prints the median and worst times of steps back, day jumps
 * and animation frames. Playwright sends `measure` to the page as source text, so it can use page
 * globals and its own locals but not this module's imports. It swaps the loaded bars for a random
 * walk and moves through them in a fixed order, since each figure belongs to a certain point of
 * the replay.
 */
import { chromium } from 'playwright-core';
import { buildPages } from '../desk/build';
import { createDesk } from '../desk/server';
import { launchOptions } from '../scripts/chromium.mjs';

// Measures a replay with a bar in every second, in the running page. A step back should take under 200 ms.

const pages = process.env.PAGES ?? (await buildPages('bench-replay'));
const desk = await createDesk({ port: 0, pages, at: '2026-03-06T10:31' });
const browser = await chromium.launch(launchOptions);
const page = await browser.newPage({ viewport: { width: 1920, height: 1080 } });
// tsx marks every function with its name, also those that run in the page.
await page.addInitScript('globalThis.__name = value => value');
await page.goto(desk.url);
await page.waitForFunction(() => globalThis.panel?.market?.historyLoaded, undefined, { timeout: 60_000 });
await page.click('#chart-open-replay');
await page.fill('#replay-start', '2026-02-16T09:30');
await page.click('#replay-load-button');
await page.waitForFunction(() => panel.replayMarket, undefined, { timeout: 60_000 });

/** The loaded history goes on with a walk of its own: loading ten days is measured elsewhere. */
async function measure() {
  const replay = panel.replay!;
  const { data } = replay.status()!;
  const hour = 3_600_000;
  const day = data.contexts.get('1d')!;
  const bars = [];
  let c = data.bars.at(0)!.o;
  // The 241 hours must reach beyond the 226 that are played below, or playUntil could wait for a
  // clock that no longer moves.
  for (let time = data.start; time < data.start + 241 * hour; time += 1000) {
    if (time >= day.endTime(time)) continue;
    const o = c;
    // Moves by -1 to 1 in quarters: a random 0.9 gives 3.2, rounded to 3, so 0.75.
    c += Math.round(Math.random() * 8 - 4) / 4;
    bars.push({ time, o, h: Math.max(o, c) + 0.25, l: Math.min(o, c), c, v: 1 + (time % 7) });
  }
  replay.play({ ...data, bars }, '5m');

  const rows: { figure: string; median: string; worst: string }[] = [];
  function note(figure: string, times: number[]): void {
    // Sorts the caller's array in place. The median is the middle entry, index 2 of five times.
    times.sort((a, b) => a - b);
    rows.push({
      figure,
      median: `${times[times.length >> 1].toFixed(0)} ms`,
      worst: `${times.at(-1)!.toFixed(0)} ms`,
    });
  }
  // The pause lets work left over from the previous step finish. Only what `run` does before it
  // returns is counted.
  async function timed(run: () => void): Promise<number> {
    await new Promise(resolve => setTimeout(resolve, 300));
    const begin = performance.now();
    run();
    return performance.now() - begin;
  }
  // Setting a value from code fires no event, so the change is dispatched by hand.
  const choose = (id: string, value: string) =>
    Object.assign(document.getElementById(id)!, { value }).dispatchEvent(new Event('change'));
  function playUntil(hours: number): void {
    while (replay.status()!.clock < data.start + hours * hour) replay.moveReplayByBar(1, '1h');
  }
  async function stepBack(after: string): Promise<void> {
    const times = [];
    for (let step = 0; step < 5; step++) times.push(await timed(() => replay.moveReplayByBar(-1, '5m')));
    note(`one step back after ${after}, with the panel pass`, times);
  }

  playUntil(1);
  await stepBack('1 hour');
  note('jump to the next day', [await timed(() => choose('replay-date-jump', '2026-02-17'))]);
  playUntil(24);
  await stepBack('1 day');
  note('jump over 7 days', [await timed(() => choose('replay-date-jump', '2026-02-25'))]);

  choose('replay-speed', '50');
  document.getElementById('replay-play')!.click();
  const stamps: number[] = [];
  // 400 stamps make 399 intervals: slice(1) shifts the list, so stamps[index] is the frame before.
  while (stamps.length < 400) stamps.push(await new Promise<number>(requestAnimationFrame));
  replay.pause();
  note(
    'frame at 50 times the speed, ninth day',
    stamps.slice(1).map((stamp, index) => stamp - stamps[index]),
  );

  // The jump covers most of the way; 226 hours is nine days and ten hours, within the tenth day.
  choose('replay-date-jump', '2026-02-26');
  playUntil(226);
  await stepBack('10 days');
  return rows;
}

console.table(await page.evaluate(measure));
await browser.close();
await desk.close();
