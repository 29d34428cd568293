import { chromium } from 'playwright-core';
import { buildPages } from '../desk/build';
import { tradeAt } from '../desk/market/trade-rate';
import { createDesk } from '../desk/server';
import { launchOptions } from '../scripts/chromium.mjs';
import { traceMainThread } from './page/main-thread';

// Measures the ladder's redraws in the running page, with a position open. The aim is a median under 4 ms.

const pages = process.env.PAGES ?? (await buildPages('bench-ladder'));
const desk = await createDesk({ port: 0, pages, at: '2026-03-06T10:31' });
tradeAt(desk.tape, 100);
const browser = await chromium.launch(launchOptions);
const page = await browser.newPage({ viewport: { width: 1920, height: 1080 } });
// tsx marks every function with its name, also those that run in the page.
await page.addInitScript('globalThis.__name = value => value');
await page.goto(desk.url);
await page.waitForFunction(() => globalThis.panel?.market?.historyLoaded, undefined, { timeout: 60_000 });
desk.broker.place(4102, {});
await page.selectOption('#zirivez-chart-account', '4102');
await page.locator('#dom-content.dom-in-position').waitFor();

/** Stamps the redraws of eight seconds, and the layout after each. Gives the number of rows that each wrote to. */
async function watchRedraws() {
  const { ladder } = panel.trading!;
  const { drawLadder } = ladder;
  const body = document.getElementById('dom-rows')!;
  const rows: number[] = [];
  const observer = new MutationObserver(() => {});
  observer.observe(body, { subtree: true, childList: true, characterData: true, attributes: true });
  ladder.drawLadder = () => {
    // What the rest of the page has changed is not the ladder's to pay for.
    body.getBoundingClientRect();
    console.timeStamp('begun');
    drawLadder();
    console.timeStamp('drawn');
    body.getBoundingClientRect();
    console.timeStamp('laid out');
    const touched = observer
      .takeRecords()
      .map(({ target }) => target.parentElement?.closest('#dom-rows > tr'));
    rows.push(new Set(touched).size);
  };
  await new Promise(resolve => setTimeout(resolve, 8000));
  ladder.drawLadder = drawLadder;
  observer.disconnect();
  return rows;
}

const table = [];
for (const count of ['201', '1001']) {
  await page.selectOption('#dom-price-count', count);
  await page.waitForTimeout(4000);
  let rows: number[] = [];
  const { events } = await traceMainThread(page, async () => {
    rows = await page.evaluate(watchRedraws);
  });
  const stamps = (name: string) =>
    events.filter(({ args }) => args?.data?.message === name).map(({ tts }) => tts! / 1000);
  const begun = stamps('begun');
  const [own, laidOut] = ['drawn', 'laid out'].map(name =>
    stamps(name).map((time, index) => time - begun[index]),
  );
  for (const [name, values] of Object.entries({
    'redraw, ms': own,
    'with its layout, ms': laidOut,
    'rows touched': rows,
  })) {
    const sorted = values.toSorted((a, b) => a - b);
    const at = (share: number) => Number(sorted[Math.floor(share * (sorted.length - 1))].toFixed(1));
    table.push({
      figure: `ladder of ${count} rows, 100 trades a second: ${name}`,
      median: at(0.5),
      '95 %': at(0.95),
      worst: at(1),
    });
  }
}
await browser.close();
await desk.close();
console.table(table);
