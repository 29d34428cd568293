import { mkdir } from 'node:fs/promises';
import { chromium } from 'playwright-core';
import { buildPages } from '../desk/build';
import { createDesk } from '../desk/server';
import { launchOptions } from '../scripts/chromium.mjs';
import { readOptions } from '../scripts/read-options';
import { installLeaps, pageScript } from './day/leaping-clock';
import { judgeMemory } from './day/memory';
import { type HourFigures, play } from './day/play';
import { storageQuota, storedKeys, tellRefusedWrites } from './day/web-storage';

// Plays a trading day, 18:00 to 17:00 in New York, with everything on and faults that come and go.
// The clock leaps, and the page gets a turn every `--turn` minutes; around orders and checks, every second or two.
// Every trade of the tape is told, but in bursts. What repeats (passes, frames, polls) runs once a turn, so a leak
// that comes with each of them is far smaller here than in a real day.

const usage = `npm run day -- [options]

  --phone          the day of the phone
  --seed 2         another day
  --hours 3        only so many hours of it
  --turn 20        the page gets a turn every so many minutes
  --minutes 40     how long it may take
  --traces folder  keeps the traces of slow moments there
  --help           prints this`;

const values = readOptions(
  {
    phone: { type: 'boolean', default: false },
    seed: { type: 'string', default: '1' },
    hours: { type: 'string', default: '23' },
    turn: { type: 'string', default: '20' },
    minutes: { type: 'string', default: '40' },
    traces: { type: 'string' },
  },
  usage,
);
const { phone, traces } = values;
const mostCharacters = 1_000_000;

// Playwright ends its browser when this process ends.
setTimeout(() => {
  console.error(`The day did not end within ${values.minutes} minutes.`);
  process.exit(1);
}, Number(values.minutes) * 60_000);

const pages = process.env.PAGES ?? (await buildPages('bench-day'));
if (traces) await mkdir(traces, { recursive: true });
const browser = await chromium.launch(launchOptions);
installLeaps(0);
const world = { at: '2026-03-11T18:00', scene: true, demoKeys: true, sampleArchive: true };
const desk = await createDesk({ port: 0, pages, ...world });
const time = () => new Date(desk.clock.now()).toLocaleTimeString('en-GB', { timeZone: 'America/New_York' });

const failures = new Set<string>();
function fail(message: string): void {
  if (!failures.has(message)) console.log(`${time()} FAILED ${message}`);
  failures.add(message);
}

const page = await browser.newPage(
  phone
    ? { viewport: { width: 360, height: 800 }, isMobile: true, hasTouch: true }
    : { viewport: { width: 1440, height: 1000 } },
);
page.setDefaultTimeout(120_000);
page.on('pageerror', error => fail(`page error: ${error.stack}`));
page.on('console', message => {
  const isNetwork = /^(Failed to load resource|WebSocket connection)/.test(message.text());
  // The scripts of this bench are also put into the news widget's frame, which forbids them.
  const isOurs = message.text().startsWith("Blocked script execution in 'about:blank'");
  if (message.type() === 'error' && !isNetwork && !isOurs) fail(`page error: ${message.text()}`);
});
page.on('dialog', dialog => dialog.accept());
await page.addInitScript(pageScript);
await page.addInitScript(tellRefusedWrites);
await page.goto(desk.url + (phone ? '/android' : '/'));

const hours: HourFigures[] = [];
const began = performance.now();
const seconds = () => Math.round((performance.now() - began) / 1000);
const day = {
  desk,
  page,
  phone,
  traces,
  fail,
  seed: Number(values.seed),
  hours: Number(values.hours),
  turn: Number(values.turn) * 60_000,
};
for await (const figures of play(day)) {
  hours.push(figures);
  const cells = Object.entries(figures).map(([name, value]) => `${name} ${value}`);
  console.log([time(), `${seconds()} s`, ...cells].join(' · '));
}

const memory = judgeMemory(hours);
console.table(memory);
for (const { figure, flat } of memory)
  if (!flat) fail(`${figure}: still growing in the second half of the day`);

if (phone) {
  const quota = await storageQuota(page);
  for (const area of ['localStorage', 'sessionStorage'] as const) {
    const most = Math.max(...hours.map(hour => hour[area]!));
    console.log(`${area}: at most ${most} characters, of a quota of ${quota}`);
    console.table((await storedKeys(page, area)).slice(0, 5));
    if (most >= Math.min(quota / 2, mostCharacters)) fail(`${area} holds ${most} characters`);
  }
}

const books = [desk.broker.book, desk.relayBrokers.ibkr.book];
const [orders, fills] = (['orders', 'executions'] as const).map(
  list => books.flatMap(book => [...book[list]]).length,
);
console.log(
  `${hours.length} hours in ${seconds()} s, ${orders} orders, ${fills} fills: ${failures.size} failures.`,
);
await browser.close();
await desk.close();
process.exit(failures.size ? 1 : 0);
