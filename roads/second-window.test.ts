import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { type Road, roadOf, started, walk } from './open';
import { canSend, chooseAccount, linkedAccount } from './steps';

const world = { at: '2026-03-06T09:40', held: true };
const accounts = [4101, 4102, 4103];

/** Opens a second window. In both an account is on the chart, and the ticket's price lies below the market. */
async function openSecond({ desk, page, openTab }: Road): Promise<Road> {
  const price = desk.broker.hold();
  const second = await openTab('/');
  await started(second);
  for (const window of [page, second]) {
    await chooseAccount(window, accounts[0]);
    await canSend(window);
    await window.click('#dom-zirivez-ticket summary');
    await window.fill('#dom-zirivez-price', String(price - 20));
  }
  return roadOf(desk, second);
}

async function saveStop(page: Page, ticks: number): Promise<void> {
  await page.locator('#dom-zirivez-targets').dispatchEvent('click');
  await page.fill('#zirivez-target-distance-rows label:nth-child(7) input', String(ticks));
  await page.click('#save-zirivez-targets');
  await page.locator('#zirivez-targets-dialog').waitFor({ state: 'hidden' });
}

test('an order from the second window carries the stop that was saved in the first, and an open question its own', () =>
  walk(world, async first => {
    const { desk, page } = first;
    const { page: second, reads } = await openSecond(first);
    const stops = () =>
      desk.broker.sent
        .filter(({ path }) => path === '/Order/place')
        .map(({ body }) => (body as { stopLossBracket?: { ticks: number } }).stopLossBracket?.ticks);
    const follows = (ticks: number) =>
      second.waitForFunction(
        ticks => panel.trading?.desk.bracketLevels().some(({ value }) => value === ticks),
        ticks,
      );

    await saveStop(page, 40);
    await follows(40);
    await second.check('#dom-zirivez-bracket');
    await second.click('#dom-zirivez-buy');
    await reads('zirivez-order-summary', /SL1 40 ticks/);
    await saveStop(page, 12);
    await follows(12);
    await reads('zirivez-order-summary', /SL1 40 ticks/);
    await second.click('#zirivez-order-confirm');
    await expect.poll(stops).toEqual([-40]);

    await canSend(second);
    await second.click('#dom-zirivez-buy');
    await reads('zirivez-order-summary', /SL1 12 ticks/);
    await second.click('#zirivez-order-confirm');
    await expect.poll(stops).toEqual([-40, -12]);
  }));

test('"×" in the second window cancels the grouped orders of the first, also after an entry of its own', () =>
  walk(world, async first => {
    const { desk } = first;
    const second = await openSecond(first);
    const working = () => accounts.map(id => desk.broker.openOrders(id).length);
    for (const { page, press, reads } of [first, second]) {
      await press('ibkr-multi');
      for (const key of accounts.slice(1))
        await linkedAccount(page, String(key)).getByRole('checkbox').check();
      await page.click('#ibkr-multi-apply');
      await reads('multi-trading-status', /^Entrées vers 3 comptes/);
    }
    await first.page.click('#dom-zirivez-buy');
    await expect.poll(working).toEqual([1, 1, 1]);
    const [{ id }] = desk.broker.openOrders(accounts[0]);
    await second.page.click('#dom-zirivez-buy');
    await expect.poll(working).toEqual([2, 2, 2]);
    await second.page.click(`#dom-zirivez-orders [aria-label="Annuler l’ordre #${id}"]`);
    await expect.poll(working).toEqual([1, 1, 1]);
  }));
