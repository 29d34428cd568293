import { expect, test } from 'vitest';
import { walk } from './open';
import { chooseAccount } from './steps';

const account = 'DU4100112';

test('an IBKR order is previewed, sent and cancelled from the ticket, and the loss limit closes the position', () =>
  walk({ at: '2026-03-06T09:40', demoKeys: 'relays' }, async ({ page, desk, reads }) => {
    const relay = desk.relayBrokers.ibkr;
    const field = (name: string) => page.locator(`#ibkr-order-form [name=${name}]`);
    const price = desk.broker.hold();
    await chooseAccount(page, `ibkr:${account}`);
    await reads('ibkr-pnl-account', /^DU4100112 · Paper$/);

    /** Where a busy machine keeps the relay back for a moment, there is no preview: then the trader asks again. */
    const previews = (size: number) =>
      expect
        .poll(async () => {
          const text = await page.textContent('#ibkr-ticket-margin');
          if (text!.startsWith('Demande d’abord')) await page.click('#ibkr-ticket-preview');
          return text;
        })
        .toMatch(new RegExp(`^PAPER · DU4100112 · BUY ${size} · MNQH6 .* marge initiale Δ`));

    await page.click('#open-selected-ibkr-ticket');
    await field('type').selectOption('LMT');
    await field('price').fill(String(price - 50));
    await previews(1);
    await field('quantity').fill('2');
    expect(await page.isDisabled('#ibkr-ticket-send')).toBe(true);
    await previews(2);
    await page.click('#ibkr-ticket-send');
    await reads('ibkr-relay-status', /Ticket #\d+ transmis au relais · DU4100112 · Préparation/);
    await reads('ibkr-ticket-orders', /MNQH6 · BUY 2 · Submitted/);
    await page.click('#ibkr-ticket-orders button');
    await expect.poll(() => relay.openOrders(account)).toEqual([]);
    await page.click('#ibkr-ticket-dialog .options-header button');

    // An order that began on the chart ends there.
    await page.click('#ibkr-chart-sell');
    await page.click('#ibkr-ticket-preview');
    await page.click('#ibkr-ticket-send');
    await page.locator('#ibkr-ticket-dialog').waitFor({ state: 'hidden' });
    await reads('ibkr-chart-status', /^Ticket #\d+ transmis au relais · DU4100112/);
    await reads('replay-position-size', /Short 1$/);
    // Closed in TWS: until the panel has read it, a purchase would be an exit.
    relay.place(account, { size: 1 });
    await reads('replay-position-size', /^$/);

    await page.click('#open-ibkr-risk');
    await page.fill('#risk-daily', '200');
    await page.click('#risk-save');
    await page.check('#ibkr-direct');
    await page.click('#ibkr-chart-buy');
    await reads('ibkr-chart-status', /^Ordre IBKR #\d+ transmis · MNQH6/);
    await reads('ibkr-margin-status', /\S/);

    // The ticket's account is the chart's: another one would leave the limit behind.
    await page.click('#open-selected-ibkr-ticket');
    await field('account').selectOption('DU4100113');
    await reads('desk-question', /DU4100112 : les limites de risque ne liquideront plus la position ouverte/);
    await page.click('#desk-question [value=no]');
    await expect.poll(() => field('account').inputValue()).toBe(account);
    await page.keyboard.press('Escape');
    relay.lose(account, 300);
    await reads('ibkr-chart-status', /Liquidation confirmée dans TWS\.$/);
    expect(relay.quantity(account)).toBe(0);
  }));
