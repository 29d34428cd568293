import { type Browser, type BrowserContextOptions, chromium } from 'playwright-core';
import { createDesk } from '../../desk/server';
import { launchOptions } from '../../scripts/chromium.mjs';
import { type Job, type Measuring, median, seconds } from './job';

/** When a page could first be read and used, in ms since it was asked for. */
interface Opening {
  candle?: number;
  controls?: number;
}

declare global {
  var opening: Opening;
}

/** Runs in the page before all else: notes its first candles with a price, and the moment at which every control answers. */
function watchOpening(): void {
  globalThis.opening = {};
  const element = (id: string) => document.getElementById(id);
  function look(): void {
    const hasCandles = element('live-chart')?.getAttribute('aria-label')?.startsWith('Chandeliers');
    if (hasCandles && /\d/.test(element('price')?.textContent ?? '')) opening.candle ??= performance.now();
    const market = element('market');
    if (opening.candle && market && !market.inert) opening.controls ??= performance.now();
    if (opening.controls) console.log('opened');
    else requestAnimationFrame(look);
  }
  requestAnimationFrame(look);
}

/** The least that a first candle takes: an empty page that signs in, asks for the same candles and draws them. */
const emptyPage = `<!doctype html><canvas id="chart" width="1000" height="600"></canvas><script type="module">
  const post = async (path, body, token) => {
    const headers = { 'Content-Type': 'application/json', ...(token && { Authorization: 'Bearer ' + token }) };
    return (await fetch('/api' + path, { method: 'POST', headers, body: JSON.stringify(body) })).json();
  };
  const { token } = await post('/Auth/loginKey', { userName: 'demo', apiKey: 'demo' });
  const { contracts } = await post('/Contract/available', { live: false }, token);
  const { id } = contracts.find(({ activeContract, symbolId }) => activeContract && symbolId === 'F.US.MNQ');
  const endTime = new Date().toISOString();
  const startTime = new Date(Date.now() - 20 * 86400000).toISOString();
  const request = { startTime, endTime, unit: 2, unitNumber: 5, limit: 2000, includePartialBar: true };
  const { bars } = await post('/History/retrieveBars', { contractId: id, live: false, ...request }, token);
  const shown = bars.slice(0, 60);
  const [top, bottom] = [Math.max(...shown.map(({ h }) => h)), Math.min(...shown.map(({ l }) => l))];
  const context = document.getElementById('chart').getContext('2d');
  const y = price => (600 * (top - price)) / (top - bottom);
  requestAnimationFrame(() => {
    shown.forEach(({ o, h, l, c }, index) => {
      const x = 1000 - 16 * index;
      context.fillRect(x - 1, y(h), 2, y(l) - y(h));
      context.fillRect(x - 6, y(Math.max(o, c)), 12, Math.max(1, Math.abs(y(o) - y(c))));
    });
    globalThis.opening = { candle: performance.now(), controls: performance.now() };
    console.log('opened');
  });
</script>`;

interface Scene {
  name: string;
  path: string;
  slower: number;
  view: BrowserContextOptions;
  aims: [candle: string, controls: string];
}

const scenes: Scene[] = [
  {
    name: 'Desktop',
    path: '/',
    slower: 1,
    view: { viewport: { width: 1440, height: 1000 } },
    aims: ['0.5 s', '1.0 s'],
  },
  {
    name: '/android, processor 4 times slower',
    path: '/android',
    slower: 4,
    view: { viewport: { width: 360, height: 800 }, isMobile: true, hasTouch: true },
    aims: ['1.3 s', '2.2 s'],
  },
];

async function open(browser: Browser, pages: string, { path, slower, view }: Scene, isEmpty: boolean) {
  const desk = await createDesk({ port: 0, pages, at: '2026-03-06T10:31' });
  const context = await browser.newContext(view);
  try {
    const page = await context.newPage();
    const devtools = await context.newCDPSession(page);
    if (slower > 1) await devtools.send('Emulation.setCPUThrottlingRate', { rate: slower });
    if (isEmpty)
      await page.route('**/empty', route => route.fulfill({ contentType: 'text/html', body: emptyPage }));
    // tsx marks every function with its name, also those that run in the page.
    else await page.addInitScript(`globalThis.__name = value => value; (${watchOpening})()`);
    // To wait for a value, the test driver would put a script as large as the page's own into it.
    const opened = page.waitForEvent('console', {
      predicate: said => said.text() === 'opened',
      timeout: 120_000,
    });
    await page.goto(desk.url + (isEmpty ? '/empty' : path));
    await opened;
    return (await page.evaluate('opening')) as Required<Opening>;
  } finally {
    await context.close();
    await desk.close();
  }
}

/** Opens the workstation again and again, each time in a new browser window and beside an empty page. */
export async function measureStart({ pages, isSmall }: Measuring): Promise<Job[]> {
  const browser = await chromium.launch(launchOptions);
  const jobs: Job[] = [];
  for (const scene of scenes) {
    const empty: number[] = [];
    const openings: Required<Opening>[] = [];
    for (let run = 0; run < (isSmall ? 1 : 5); run++) {
      empty.push((await open(browser, pages, scene, true)).candle);
      openings.push(await open(browser, pages, scene, false));
    }
    const anchor = `an empty page with the same candles: ${seconds(median(empty))}`;
    const row = (what: keyof Opening) => seconds(median(openings.map(one => one[what])));
    jobs.push(
      { job: `${scene.name}: first candle`, anchor, now: row('candle'), aim: scene.aims[0] },
      { job: `${scene.name}: every control answers`, anchor, now: row('controls'), aim: scene.aims[1] },
    );
  }
  await browser.close();
  return jobs;
}
