/*
 * Follows an account between the panel and the broker's own pages. The first test gives the MLL
 * from three places and watches which one the panel shows; the second sends orders from a panel
 * embedded in the trade page and compares them with what the simulated broker received. The state
 * checked lies in `desk.broker`, which the tests also change behind the panel's back.
 */
import { expect, test } from 'vitest';
import { started, walk } from './open';
import { chooseAccount } from './steps';

const at = '2026-03-04T10:00';

test('the MLL is the typed one, then the trade page’s, then the linked dashboard’s', () =>
  walk({ at }, async ({ desk, page, reads, openWindow }) => {
    await chooseAccount(page, 4101);
    await page.click('#zirivez-mll-card summary');
    await page.click('#zirivez-enter-mll');
    await page.selectOption('#zirivez-mll-input-type', 'distance');
    await reads('zirivez-mll-equity', /51\s240,50/);
    await page.fill('#zirivez-mll-value', '1 500');
    // On a slow machine the account's value may be too old by the time of the click: then the trader clicks again.
    const isOpen = async () => {
      await page.locator('#zirivez-mll-save').dispatchEvent('click');
      return page.isVisible('#zirivez-mll-dialog');
    };
    await expect.poll(isOpen).toBe(false);
    // The typed distance is taken from the value shown before: 51,240.50 − 1,500 = 49,740.50.
    await reads('zirivez-mll', /49\s740,50/);

    const trade = await openWindow('/site/trade');
    await reads('zirivez-mll', /49\s240,50/);
    // The price stands still from here, because the levels below are expected at fixed distances
    // from it.
    const price = desk.broker.hold();
    desk.broker.place(4101, { size: 2 });
    const levels = () =>
      page.evaluate(() => panel.trading!.lossLimits.lossLevels().map(({ price }) => price));
    await expect.poll(levels).toEqual([price - 499.75, price - 249.75]);
    const bookRows = () => page.evaluate(() => panel.market?.nativeOrderBook?.rows.size);
    await expect.poll(bookRows).toBe(20);

    // The trade page goes first, and the account gets a third amount, so the value read at the end
    // can have come only from the dashboard.
    await trade.close();
    desk.broker.setAccount(4101, { mll: 49_300 });
    const dashboard = await openWindow('/site/dashboard/default?accountId=4101');
    await page.click('#zirivez-link-dashboard');
    await page.fill('#zirivez-dashboard-link-url', dashboard.url());
    await page.keyboard.press('Enter');
    await reads('zirivez-mll', /49\s300,00/);
  }));

// A review lasts for 30 s: the world runs slowly, so that a busy machine stays within it.
test('the embedded panel sends only what was confirmed in full screen, and nothing after a doubt', () =>
  walk({ at, speed: 0.2 }, async ({ desk, page, reads }) => {
    await reads('zirivez-chart-account', /4101/);
    await page.goto(`${desk.url}/site/trade`);
    await page.click('#embed');
    const embedded = page.frameLocator('iframe');
    const review = embedded.locator('#zirivez-embedded-review');
    // The broker's own list, not a copy: later reads of its length see the orders that have come
    // since.
    const { sent } = desk.broker;
    async function buy(answer: 'confirm' | 'cancel'): Promise<void> {
      await embedded.locator('#dom-zirivez-buy-market').click();
      await embedded.locator(`#zirivez-embedded-${answer}`).click();
      await review.waitFor({ state: 'hidden' });
    }
    await started(embedded);
    await embedded.locator('#zirivez-chart-account').selectOption('4101');

    await buy('cancel');
    await buy('confirm');
    // The cancelled purchase came first, so a single entry proves that only the confirmed one was
    // sent.
    await expect
      .poll(() => sent.map(({ path, body }) => [path, body.accountId, body.size]))
      .toEqual([['/Order/place', 4101, 1]]);

    // One order is answered with an error after it was received, so it counts in `sent` while its
    // outcome is open. The next confirmed purchase must not go out until the trader has
    // reconciled.
    desk.faults.set({ answers: [{ path: '/Order/place', times: 1, status: 500 }] });
    await buy('confirm');
    await expect.poll(() => sent.length).toBe(2);
    await buy('confirm');
    expect(sent).toHaveLength(2);
    await embedded.locator('#zirivez-embedded-reconcile').click();

    // Far below the price, so the order rests and can be cancelled.
    desk.broker.place(4101, { kind: 'limit', limit: desk.broker.price() - 500 });
    await embedded.locator('#dom-zirivez-orders [aria-label^="Annuler"]').click();
    await embedded.locator('#zirivez-embedded-confirm').click();
    await expect.poll(() => desk.broker.openOrders(4101)).toEqual([]);
    await review.waitFor({ state: 'hidden' });

    await embedded.locator('#dom-zirivez-close').click();
    await embedded.locator('#zirivez-embedded-confirm').click();
    await expect.poll(() => desk.broker.quantity(4101)).toBe(0);
  }));
