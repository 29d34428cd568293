import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { tradeAt } from '../desk/market/trade-rate';
import { walk } from './open';
import { chooseAccount } from './steps';

const at = '2026-03-06T10:31';
const account = 4102;

const button = (page: Page, price: number, side: string) =>
  page.locator(`#dom-rows [data-price="${price}"] [data-dom-limit="${side}"]`);

async function openLadder(page: Page): Promise<void> {
  await chooseAccount(page, account);
  await page.locator('#dom-zirivez-buy-market:enabled').waitFor();
}

test('a click’s price reaches the broker’s book, from the dock and from the ladder’s own window', () =>
  walk({ at }, async ({ desk: { broker }, page, reads }) => {
    const working = () =>
      broker.openOrders(account).map(({ side, size, limit, stop }) => [side, size, limit ?? stop]);
    const price = broker.hold();
    await openLadder(page);
    await page.locator(`#dom-rows .dom-last-price[data-price="${price}"]`).waitFor();

    await page.locator('#dom-zirivez-presets [data-quantity="2"]').click();
    await button(page, price + 0.5, 'buy').click({ button: 'right' });
    await reads('zirivez-order-confirmation', /Stop Market/);
    expect(broker.sent).toEqual([]);
    await page.click('#zirivez-order-confirm');
    await expect.poll(working).toEqual([['buy', 2, price + 0.5]]);
    await page.locator(`#dom-rows [data-price="${price + 0.5}"] [data-dom-cancel]`).click();
    await expect.poll(working).toEqual([]);

    // A window that stays in front has no page that a test could drive.
    await page.evaluate(() =>
      Object.defineProperty(window, 'documentPictureInPicture', { value: undefined }),
    );
    const [own] = await Promise.all([page.waitForEvent('popup'), page.click('#detach-docked-dom')]);
    await button(own, price - 0.5, 'buy').click();
    const question = await own.locator('#zirivez-order-confirmation').boundingBox();
    expect(question!.y).toBeGreaterThan(0);
    await own.click('#zirivez-order-confirm');
    await expect.poll(working).toEqual([['buy', 2, price - 0.5]]);
    broker.moveTo(price - 0.5);
    const position = own.locator('#dom-zirivez-status', { hasText: /Long 2 @/ });
    const cut = await position.evaluate(line => [
      line.scrollWidth - line.clientWidth,
      line.scrollHeight - line.clientHeight,
    ]);
    expect(cut).toEqual([0, 0]);
    await own.click('#dom-zirivez-buy-market');
    await own.locator('#zirivez-order-confirm').waitFor();
    await own.close({ runBeforeUnload: true });

    await page.locator('#replay-dom-dock #dom-rows').waitFor();
    expect(await page.isVisible('#zirivez-order-confirm')).toBe(false);
    await reads('dom-zirivez-status', /Long 2 @/);
    await page.check('#dom-zirivez-direct-orders');
    await page.click('#dom-zirivez-flatten');
    await expect.poll(() => broker.quantity(account)).toBe(0);
  }));

declare global {
  /** The price that each press has met, and the one that its click then asked for. */
  var clicks: { met: number; asked?: number }[];
}

test('at 100 trades a second and in a moving market every click asks for the price under the pointer', () =>
  walk({ at, prepare: desk => tradeAt(desk.tape, 100) }, async ({ desk: { broker }, page }) => {
    broker.hold();
    await openLadder(page);
    await page.selectOption('#dom-price-count', '1001');
    await page.locator('.dom-scroll').scrollIntoViewIfNeeded();
    await page.evaluate(() => {
      globalThis.clicks = [];
      const met = ({ clientX, clientY }: PointerEvent) =>
        Number(document.elementFromPoint(clientX, clientY)!.closest('tr')!.dataset.price);
      addEventListener('pointerdown', event => clicks.push({ met: met(event) }), true);
      panel.trading!.desk.placeZirivezFromDom = ({ limit }) => {
        clicks.at(-1)!.asked = limit;
      };
    });

    const box = (await page.locator('.dom-scroll').boundingBox())!;
    const seen: number[] = [];
    const priceAt = ([x, y]: readonly [number, number]) =>
      page.evaluate(([x, y]) => Number(document.elementFromPoint(x, y)!.closest('tr')!.dataset.price), [
        x,
        y,
      ] as const);
    let tries = 0;
    for (; seen.length < 20; tries++) {
      const click = seen.length;
      const point = [box.x + 12 + (tries % 3), box.y + 50 + (click % 7) * 20] as const;
      await page.mouse.move(...point);
      const price = await priceAt(point);
      // The market moves between the look and the press, and again before the release.
      const move = async () => {
        broker.moveBy(click % 2 ? 3 : -2);
        await page.waitForFunction(price => Math.abs(panel.market!.last!.price - price) < 1, broker.price());
        await page.evaluate(() => panel.trading!.ladder.drawLadder());
      };
      await move();
      // Rows that would lose the last price go on with it: the trader sees that, and aims again.
      if ((await priceAt(point)) !== price) continue;
      seen.push(price);
      await page.mouse.down();
      await move();
      await page.mouse.up();
    }
    const clicks = await page.evaluate(() => globalThis.clicks);
    expect(clicks.map(({ asked }) => asked)).toEqual(clicks.map(({ met }) => met));
    // A busy machine leaves the rows more time to follow the price between the look and the press.
    const moved = clicks.filter(({ met }, click) => met !== seen[click]).length;
    expect(tries + moved).toBeLessThan(30);
  }));

test('a chosen account opens the ladder before its contract has come, but none over a stock, where IBKR trades', () =>
  walk(
    { at, prepare: desk => desk.faults.set({ answers: [{ path: '/Contract/available', status: 500 }] }) },
    async ({ page, reads }) => {
      await page.selectOption('#zirivez-chart-account', String(account));
      await page.click('#replay-dom-dock #hide-replay-dom');
      await page.selectOption('#chart-data-feed', 'ibkr');
      await page.selectOption('#symbol', 'IBKR.STK.AAPL');
      await reads('chart-title', /AAPL$/);
      await page.selectOption('#zirivez-chart-account', '4101');
      await reads('zirivez-trading-status', /4101/);
      expect(await page.isVisible('#replay-dom-dock')).toBe(false);
    },
  ));
