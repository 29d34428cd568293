import { createRequire } from 'node:module';
import type axeCore from 'axe-core';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { walk } from './open';
import { canSend, chooseAccount, loadReplay } from './steps';

declare const axe: typeof axeCore;

const at = '2026-03-06T09:40';
const connected = /^Flux connecté/;

/** Where the controls stand that are always on the screen. */
const places = (page: Page) =>
  page.evaluate(() =>
    [
      ...document.querySelectorAll(
        ':is(.top, .chart-plot-header, .tab-row) :is(button, select, summary):not(.menu-panel *), #dom-zirivez-buy-market',
      ),
    ]
      .filter(control => control.checkVisibility())
      .map(control => {
        const { x, y } = control.getBoundingClientRect();
        return `${control.id || control.textContent} ${x} ${y}`;
      }),
  );

/** True when nothing lies over the middle of this element. */
const isFree = (page: Page, id: string) =>
  page.locator(`#${id}`).evaluate(element => {
    const { x, y, width, height } = element.getBoundingClientRect();
    return element.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  });

/** Runs in the page: where a buy button and the prices stand, then with the blocks around them gone, and far too high. */
function placesUnderStress(buy: string): number[][] {
  const targets = [...document.querySelectorAll(`#${buy}, .dom-scroll`)];
  const blocks = [...document.querySelectorAll<HTMLElement>(':is(.dock-room, .dock-tail) > *')];
  return ['', 'display: none', 'min-height: 400px', ''].map(style => {
    for (const block of blocks) block.style.cssText = style;
    return targets.map(target => target.getBoundingClientRect()).flatMap(({ x, y }) => [x, y]);
  });
}

async function graveFaults(page: Page): Promise<string[]> {
  await page.addScriptTag({ path: createRequire(import.meta.url).resolve('axe-core') });
  const { violations } = await page.evaluate(() =>
    axe.run({ resultTypes: ['violations'], rules: { 'label-content-name-mismatch': { enabled: true } } }),
  );
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .map(({ id, nodes }) => `${id}: ${nodes[0].html}`);
}

/** What prices get of the window, in per cent, and how many of them the ladder shows. */
const roomForPrices = (page: Page) =>
  page.evaluate(() => {
    const heightOf = (selector: string) => document.querySelector(selector)!.getBoundingClientRect().height;
    const { y, width, height } = document.getElementById('live-chart')!.getBoundingClientRect();
    const position = document.getElementById('replay-position-line')!.getBoundingClientRect();
    const { candleWidth, left, right, top, bottom } = panel.chart!.view.plot!;
    const share = (area: number) => (100 * area) / (innerWidth * innerHeight);
    return {
      canvas: share(width * height),
      candles: share(candleWidth * (bottom - top)),
      hasForecast: right - left - candleWidth > 100,
      isUncovered: position.bottom <= y + top,
      rows: (heightOf('.dom-scroll') - heightOf('.dom-scroll thead')) / heightOf('#dom-rows tr'),
    };
  });

test('with a position, the ladder and a forecast the screen belongs to prices, and a confirmation is at hand', () =>
  walk({ at, sampleArchive: true }, async ({ page }) => {
    await page.setViewportSize({ width: 1920, height: 1080 });
    await chooseAccount(page, 4102);
    await canSend(page);
    const buy = page.locator('#dom-zirivez-buy-market');
    await buy.click();
    const confirm = page.locator('#zirivez-order-confirm');
    const [asked, offered] = [(await buy.boundingBox())!, (await confirm.boundingBox())!];
    const middle = ({ x, y, width, height }: typeof asked) => [x + width / 2, y + height / 2];
    const [[x, y], [toX, toY]] = [middle(asked), middle(offered)];
    expect(Math.hypot(toX - x, toY - y)).toBeLessThan(110);
    await page.keyboard.press('Tab');
    await page.keyboard.press('Enter');
    await page.locator('#replay-position-line').waitFor();

    for (const [width, height, canvas, candles, rows] of [
      [1920, 1080, 58, 32, 36],
      [1440, 900, 50, 20, 26],
      [1280, 800, 47, 20, 19],
    ]) {
      await page.setViewportSize({ width, height });
      await expect.poll(async () => (await roomForPrices(page)).hasForecast).toBe(true);
      const found = await roomForPrices(page);
      expect(found.canvas, `canvas at ${width}`).toBeGreaterThanOrEqual(canvas);
      expect(found.candles, `candles at ${width}`).toBeGreaterThanOrEqual(candles);
      expect(found.rows, `rows at ${width}`).toBeGreaterThanOrEqual(rows);
      expect(found.isUncovered, `plot under the position at ${width}`).toBe(true);
    }
    expect(await graveFaults(page)).toEqual([]);
  }));

test('what the first paint shows stays in its place', () =>
  walk({ at }, async ({ page, reads, reload }) => {
    await page.addInitScript(() => {
      const moved: string[] = [];
      Object.assign(globalThis, { moved });
      new PerformanceObserver(list => {
        for (const entry of list.getEntries() as (PerformanceEntry & {
          value: number;
          sources: { node?: Element }[];
        })[])
          if (entry.value > 0.0005)
            moved.push(...entry.sources.map(({ node }) => node?.id || `${node?.className}`));
      }).observe({ type: 'layout-shift', buffered: true });
    });
    await reload();
    await reads('status', connected);
    await page.locator('#chart-bias-log-entries button').first().waitFor();
    expect(await page.evaluate(() => (globalThis as unknown as { moved: string[] }).moved)).toEqual([]);
  }));

test('the window never scrolls, and the chart has half of it in any size', () =>
  walk({ at }, async ({ page, reads, reload }) => {
    for (const [width, height] of [
      [1920, 1080],
      [1280, 800],
      [400, 900],
    ]) {
      await page.setViewportSize({ width, height });
      await reload();
      await reads('status', connected);
      await page.locator('#live-chart').waitFor();
      const canvas = (await page.locator('#live-chart').boundingBox())!;
      expect((canvas.width * canvas.height) / (width * height), `${width}`).toBeGreaterThanOrEqual(0.5);
      expect(canvas.y).toBeLessThan(200);
      expect(await page.locator('#drawer').isVisible()).toBe(false);
      const overflow = await page.evaluate(() =>
        [document.documentElement, ...document.querySelectorAll('main, .top, .chart-plot-header')].map(
          ({ scrollWidth, clientWidth }) => scrollWidth - clientWidth,
        ),
      );
      expect(Math.max(...overflow), `${width}`).toBe(0);
      expect(await page.evaluate(() => document.documentElement.scrollHeight)).toBe(height);
    }
  }));

test('no control moves for another, menus obey the keyboard, and a full screen keeps price and status', () =>
  walk({ at }, async ({ page, reads, press }) => {
    await page.setViewportSize({ width: 1280, height: 800 });
    await reads('status', connected);
    await page.selectOption('#zirivez-chart-account', { index: 1 });
    await page.locator('#dom-zirivez-buy-market').waitFor();
    const before = await places(page);
    await press('chart-journal-arguments-toggle');
    await press('chart-consensus-log-toggle');
    await press('market-flip');
    await page.selectOption('#chart-frame', '1m');
    await page.selectOption('#symbol', 'NQ');
    await reads('chart-title', /· NQH6$/);
    await page.evaluate(() => panel.status('Un très long avertissement. '.repeat(20), 'warn'));
    const after = await places(page);
    expect(after).toEqual(expect.arrayContaining(before));

    const title = page.locator('summary', { hasText: /^Affichage$/ });
    await title.press('ArrowDown');
    await page.keyboard.press('Enter');
    await expect.poll(() => page.locator(':focus').textContent()).toBe('Volume sur le graphique');
    await page.keyboard.press('Escape');
    await expect.poll(() => page.locator(':focus').textContent()).toBe('Affichage');
    await page.keyboard.press('Enter');
    await page.keyboard.press('Escape');
    expect(await page.locator('.menu[open]').count()).toBe(0);

    for (const mode of ['chart-fullscreen-page', 'chart-fullscreen']) {
      await press(mode);
      await page.locator(mode === 'chart-fullscreen' ? '#chart-only-exit' : '[data-expanded]').waitFor();
      for (const id of ['price', 'chart-title', 'status'])
        await expect.poll(() => isFree(page, id), { message: id }).toBe(true);
    }
  }));

test('no line that comes, goes or grows in the dock moves an order button or the ladder’s prices', () =>
  walk({ at, demoKeys: 'relays' }, async ({ page, reads, press }) => {
    await page.setViewportSize({ width: 1280, height: 800 });
    const staysPut = async (cards: string, buy: string) => {
      await page.locator(`#${cards}`).waitFor();
      await page.evaluate(() => panel.trading!.ladder.openDockedLadder());
      await page.locator(`#${buy}`).waitFor();
      const [usual, ...disturbed] = await page.evaluate(placesUnderStress, buy);
      for (const found of disturbed) expect(found, cards).toEqual(usual);
      const risk = page.locator(`#${cards} .account-risk > button`);
      for (const id of [buy, (await risk.getAttribute('id'))!]) expect(await isFree(page, id), id).toBe(true);
    };
    await chooseAccount(page, 4102);
    await staysPut('zirivez-pnl', 'dom-zirivez-buy-market');
    await chooseAccount(page, 'ibkr:DU4100112');
    await staysPut('ibkr-pnl', 'dom-ibkr-buy');
    await chooseAccount(page, 'rithmic:LucidTrading:LT-50K-7781');
    await staysPut('rithmic-pnl', 'dom-ibkr-buy');
    await press('chart-open-replay');
    await loadReplay({ page, reads });
    await staysPut('replay-pnl', 'dom-buy-market');
  }));

test('a trader who is signed out finds the way back on the chart', () =>
  walk({ at }, async ({ page, reads, press }) => {
    await reads('status', connected);
    await press('open-accounts-menu');
    await press('disconnect');
    await page.keyboard.press('Escape');
    await press('chart-sign-in');
    await page.locator('#username').waitFor();
  }));

test.each([
  ['desktop', '/'],
  ['phone', '/android'],
])('axe finds nothing grave on the %s', (_, path) =>
  walk({ at, path }, async ({ page, reads, press }) => {
    await reads('status', connected);
    await page.locator('#economic-calendar-session-events button').first().waitFor();
    if (path === '/') await page.locator('#candles').dispatchEvent('reveal');
    else {
      await press('android-mobile-preferences');
      await press('chart-open-alerts');
      await expect.poll(() => isFree(page, 'alert-log-title')).toBe(true);
    }
    expect(await graveFaults(page)).toEqual([]);
  }),
);
