/*
 * Trades by touch on the phone page: a read-only account is refused, a market buy is opened and
 * closed, and a limit order is placed and withdrawn in the ladder. Each outcome is checked in the
 * page's texts, in the simulated broker's book, or in both.
 */
import { expect, test } from 'vitest';
import { walk } from './open';

test('on his phone the trader chooses an account, confirms a market order, closes it and uses the ladder', () =>
  walk({ at: '2026-03-06T09:40', path: '/android' }, async ({ page, desk, reads }) => {
    const held = () => expect.poll(() => desk.broker.quantity(4101));
    await reads('status', /^Flux connecté$/);
    await reads('android-order-status', /^Choisis un compte et un contrat\.$/);
    await page.selectOption('#zirivez-chart-account', '4105');
    await reads('android-order-status', /^Lecture seule pour ce compte\.$/);
    expect(await page.isDisabled('#android-order-buy')).toBe(true);

    desk.broker.hold();
    await page.selectOption('#zirivez-chart-account', '4101');
    await reads('android-order-position', /^À plat$/);
    await page.tap('[data-order-size="2"]');
    await page.tap('#android-order-sell');
    // The dismissed sell must leave nothing behind: the next question is about the buy of 2, and
    // the broker has received no order until that is confirmed.
    await page.tap('#zirivez-order-dismiss');
    await page.tap('#android-order-buy');
    await reads('zirivez-order-summary', /MNQH6 · Achat 2 · Market$/);
    expect(desk.broker.sent).toEqual([]);
    await page.tap('#zirivez-order-confirm');
    await held().toBe(2);
    await reads('android-order-position', /^Long · 2 ct$/);
    // 5 points on 2 contracts at 2 USD a point make 20,00, exact because the price was held before
    // the purchase.
    desk.broker.moveBy(5);
    await reads('android-account-open', /^\+20,00\sUSD$/);

    await page.tap('#replay-position-close');
    await page.tap('#zirivez-order-confirm');
    await held().toBe(0);
    await reads('android-account-realized', /^\+17,52\sUSD$/);

    // Half a point under the held price, so that the buy limit rests in the book instead of
    // filling at once.
    const limit = desk.broker.price() - 0.5;
    const row = page.locator(`#dom-rows [data-price="${limit}"]`);
    await row.locator('[data-dom-limit="buy"]').tap();
    await page.tap('#zirivez-order-confirm');
    await expect.poll(() => desk.broker.openOrders(4101)).toMatchObject([{ side: 'buy', limit }]);
    // Bringing the row into sight may have scrolled the ladder, which freezes it.
    await page.tap('#dom-center');
    await row.locator('[data-dom-cancel]').tap();
    await expect.poll(() => desk.broker.openOrders(4101)).toEqual([]);
  }));
