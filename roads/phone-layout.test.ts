import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { type Road, walk } from './open';
import { candles } from './phone-candles';

const phones = [
  { width: 360, height: 740 },
  { width: 390, height: 844 },
  { width: 412, height: 915 },
];
const begin = { at: '2026-03-06T09:40', path: '/android' };
const trader = '4101';

async function candleHeight(page: Page): Promise<number> {
  const { from, to } = await candles(page);
  return to - from;
}

/** What a finger would miss: a control that is small, or under something else. */
const outOfReach = (page: Page, selectors: readonly string[]) =>
  page.evaluate(
    selectors =>
      selectors.filter(selector => {
        const control = document.querySelector(selector)!;
        const { left, top, width, height } = control.getBoundingClientRect();
        const isFree = [2, height / 2, height - 2].every(y =>
          control.contains(document.elementFromPoint(left + width / 2, top + y)),
        );
        return width < 44 || height < 44 || !isFree;
      }),
    selectors,
  );

/** Opens a keyboard under the field that has the focus, upright and sideways. */
async function staysInSight(page: Page, field: string): Promise<void> {
  for (const [width, height] of [
    [360, 440],
    [360, 340],
    [740, 200],
  ]) {
    await page.setViewportSize({ width, height });
    // As the browser does it for a keyboard.
    await page.locator(field).scrollIntoViewIfNeeded();
    await expect
      .poll(() => outOfReach(page, [field]), { message: `${field} at ${width}x${height}` })
      .toEqual([]);
  }
}

async function turn(page: Page): Promise<void> {
  const { width, height } = page.viewportSize()!;
  await page.setViewportSize({ width: height, height: width });
}

const showNews = (page: Page, shown: boolean) =>
  page.evaluate(shown => {
    document.getElementById('chart-news-toggle')!.click();
    const box = document.getElementById('chart-news-enabled') as HTMLInputElement;
    if (box.checked !== shown) box.click();
    (document.getElementById('chart-news-options') as HTMLDialogElement).close();
  }, shown);

/** Chooses the account and buys one contract. */
async function buy({ page, desk, reads }: Road): Promise<void> {
  await reads('status', /^Flux connecté$/);
  desk.broker.hold();
  await page.selectOption('#zirivez-chart-account', trader);
  const isIn = () => desk.broker.quantity(4101) === 1;
  const isLate = async () => /ordre non envoyé/.test((await page.textContent('#zirivez-trading-status'))!);
  // What an overloaded machine would send too late isn't sent: then the trader taps again.
  while (!isIn()) {
    await page.locator('#android-order-buy:enabled').tap();
    await confirm(page);
    await expect.poll(async () => isIn() || (await isLate())).toBe(true);
  }
  await page.locator('#replay-position-line').waitFor();
}

/** Waits for the order's question, which the thumb has to reach, and says yes. */
async function confirm(page: Page): Promise<void> {
  await page.locator('#zirivez-order-confirm').waitFor();
  expect(await outOfReach(page, ['#zirivez-order-confirm', '#zirivez-order-dismiss'])).toEqual([]);
  await page.tap('#zirivez-order-confirm');
}

/** How many marks of the news lie under something else. */
const coveredNews = (page: Page) =>
  page.evaluate(() => {
    document.querySelector('.chart-canvas-viewport')!.scrollIntoView();
    return [...document.querySelectorAll('#chart-news-markers button')].filter(mark => {
      const { left, top, width, height } = mark.getBoundingClientRect();
      return !mark.contains(document.elementFromPoint(left + width / 2, top + height / 2));
    }).length;
  });

const orders = ['#replay-position-close', '#android-order-buy', '#android-order-sell'];
const headline = ['#chart-live-news > .live-news-item', '#chart-live-news [aria-label^="Masquer"]'];

test.each(phones)('a trade by touch on $width x $height, upright and sideways', size =>
  walk({ ...begin, news: true, demoKeys: true }, async road => {
    const { page, desk } = road;
    await page.setViewportSize(size);
    await buy(road);
    await page.locator('#chart-live-news').waitFor();
    await expect.poll(() => candleHeight(page)).toBeGreaterThanOrEqual(200);
    // However many dangers are told.
    const content = '#zirivez-warnings { display: block !important; height: 600px }';
    const warnings = await page.addStyleTag({ content });
    expect(await outOfReach(page, orders)).toEqual([]);
    await warnings.evaluate(style => style.parentNode!.removeChild(style));

    // The price is at the day's low: the chart makes room for a stop below it.
    await page.tap('#entry-place-sl');
    await page.locator('#live-chart.entry-target-ready').waitFor();
    const { from, to } = await candles(page);
    await page.touchscreen.tap(60, to - (to - from) * 0.08);
    const cancel = '#replay-line-orders .order-line-cancel';
    await page.locator(cancel).waitFor();

    await turn(page);
    await expect.poll(() => outOfReach(page, [cancel])).toEqual([]);
    await expect.poll(() => coveredNews(page)).toBe(0);
    await expect.poll(() => outOfReach(page, headline)).toEqual([]);
    await showNews(page, false);
    await expect.poll(() => candleHeight(page)).toBeGreaterThanOrEqual(100);
    expect(await outOfReach(page, orders)).toEqual([]);

    const ordinary = await candleHeight(page);
    await page.tap('#android-mobile-preferences');
    await page.tap('#chart-fullscreen');
    await expect.poll(() => candleHeight(page)).toBeGreaterThan(ordinary);
    expect(await outOfReach(page, ['#replay-position-close'])).toEqual([]);
    await page.tap('#chart-only-exit');
    await page.tap('#replay-position-close');
    await confirm(page);
    await expect.poll(() => desk.broker.quantity(4101)).toBe(0);
    await page.locator('#replay-position-line').waitFor({ state: 'hidden' });
  }),
);

test('a finger that rests on the chart opens the orders, and chooses none by lifting', () =>
  walk(begin, async ({ page, desk, reads }) => {
    await reads('status', /^Flux connecté$/);
    await page.selectOption('#zirivez-chart-account', trader);
    await page.locator('#android-order-buy:enabled').waitFor();
    const hand = await page.context().newCDPSession(page);
    const { from, to } = await candles(page);
    for (const part of [0.2, 0.5, 0.8]) {
      const touchPoints = [{ x: 100, y: from + (to - from) * part }];
      await hand.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints });
      await page.locator('#replay-context-menu').waitFor();
      await hand.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
      // A tap that the lift made would have arrived by the next answer.
      await page.evaluate(() => new Promise(done => setTimeout(done, 400)));
      expect(await page.isVisible('#replay-context-options')).toBe(false);
      if (part < 0.8) await page.tap('#status');
    }
    await page.locator('#replay-context-types button', { hasText: /^Limit/ }).tap();
    const offered = page.locator('#replay-context-quantities button');
    expect((await offered.first().boundingBox())!.height).toBeGreaterThanOrEqual(44);
    // No field has the focus, which would bring the keyboard up.
    expect(await page.locator('#replay-context-menu input:focus').count()).toBe(0);
    const price = '#replay-context-order-price';
    await page.tap(price);
    await staysInSight(page, price);
    expect(desk.broker.sent).toEqual([]);
  }));

test('a keyboard leaves the typed size in sight, in the ladder and in the strategy’s dialog', () =>
  walk(begin, async ({ page, reads }) => {
    await reads('status', /^Flux connecté$/);
    await page.selectOption('#zirivez-chart-account', trader);
    await page.tap('#android-mobile-nav >> text=Carnet');
    await page.tap('#dom-zirivez-quantity');
    await staysInSight(page, '#dom-zirivez-quantity');

    await page.setViewportSize({ width: 360, height: 640 });
    await page.evaluate(() => document.getElementById('chart-strategy-enabled')!.click());
    const contracts = '#strategy-form [name="quantity"]';
    await page.tap(contracts);
    await staysInSight(page, contracts);
    // Without a keyboard the way to disarm is in sight, also sideways.
    await page.setViewportSize({ width: 640, height: 336 });
    await expect.poll(() => outOfReach(page, ['#strategy-save'])).toEqual([]);
  }));

test('a finger scrolls from a stop’s line, and moves the stop by its grip alone', () =>
  walk(begin, async road => {
    const { page, desk } = road;
    await buy(road);
    desk.broker.moveBy(100);
    await page.tap('#entry-place-sl');
    await page.locator('#live-chart.entry-target-ready').waitFor();
    const { from, to } = await candles(page);
    const level = to - (to - from) * 0.08;
    await page.touchscreen.tap(220, level);
    const row = page.locator('[data-line="local:SL1"]');
    await row.locator('.order-line-cancel').waitFor();
    const stop = await row.textContent();

    const hand = await page.context().newCDPSession(page);
    const swipeUp = async (x: number, y: number, by: number) => {
      await hand.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [{ x, y }] });
      for (const part of [0.1, 0.2, 0.4, 0.6, 0.8, 1]) {
        const touchPoints = [{ x, y: y - by * part }];
        await hand.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints });
      }
      // Else the page rolls on, and the next tap only stops it.
      await new Promise(done => setTimeout(done, 300));
      await hand.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
    };
    const across = (to - from) * 0.6;
    await swipeUp(220, level, across);
    await expect.poll(() => page.evaluate(() => scrollY)).toBeGreaterThan(40);
    expect(await row.textContent()).toBe(stop);

    // Dropped above the price it would sell at once.
    const grip = (await row.locator('.order-line-grip').boundingBox())!;
    await swipeUp(grip.x + 15, grip.y + 15, across);
    const close = page.locator('#replay-line-buy', { hasText: 'Fermer au marché + annuler' });
    await close.waitFor();
    expect(desk.broker.quantity(4101)).toBe(1);
    await close.tap();
    await expect.poll(() => desk.broker.quantity(4101)).toBe(0);
  }));

/** A sum that takes this page's processor 25 ms when nothing else runs: the share of a 4 times slower one's 100 ms. */
const quarter = () => {
  let sum = 0;
  for (let step = 0; step < 16_500_000; step++) sum += Math.sqrt(step);
  return sum;
};

test('a tap answers within 100 ms on a processor 4 times slower', () =>
  walk(begin, async ({ page, desk, reads }) => {
    await reads('status', /^Flux connecté$/);
    desk.broker.hold();
    await page.selectOption('#zirivez-chart-account', trader);
    await page.locator('#android-order-buy:enabled').waitFor();
    const browser = await page.context().newCDPSession(page);
    // The processor's own time, without what a tap waits on a busy machine.
    await browser.send('Performance.enable', { timeDomain: 'threadTicks' });
    const spent = async (work: () => Promise<unknown>) => {
      const read = async () => {
        const { metrics } = await browser.send('Performance.getMetrics');
        return metrics.find(({ name }) => name === 'TaskDuration')!.value;
      };
      const before = await read();
      await work();
      return (await read()) - before;
    };
    const tap = async (selector: string) => {
      const { x, y, width, height } = (await page.locator(selector).boundingBox())!;
      // What each trade sets off would count the more, the longer the tap waits on a busy machine.
      desk.faults.set({ hubs: { silent: true } });
      await page.evaluate(() => new Promise(done => setTimeout(done, 500)));
      const time = await spent(async () => {
        await page.touchscreen.tap(x + width / 2, y + height / 2);
        await page.evaluate(() => new Promise(done => requestAnimationFrame(() => setTimeout(done))));
      });
      desk.faults.set({ hubs: { silent: false } });
      return time;
    };
    const best = new Map<string, number>();
    const round = async () => {
      for (const control of [
        '[data-order-size="2"]',
        '#android-order-buy',
        '#zirivez-order-dismiss',
        '#android-mobile-nav button:last-child',
        '#android-mobile-menu header button',
      ]) {
        const share = (await tap(control)) / (await spent(() => page.evaluate(quarter)));
        best.set(control, Math.min(share, best.get(control) ?? Infinity));
      }
      return [...best].filter(([, share]) => share >= 1);
    };
    // Other work on the machine makes a tap dearer, more so than the sum: each control needs one quiet moment, however late.
    await expect.poll(round, { timeout: 300_000 }).toEqual([]);
  }));
