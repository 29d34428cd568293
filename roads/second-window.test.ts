/*
 * Drives two windows that share one session against a single simulated desk and checks what passes
 * between them: saved targets, relay connections and grouped orders. A road acts in one window and
 * then looks at the other, through its `panel` object or its texts. Sent requests and open orders
 * are read from the broker behind `desk`. News takes time to cross, so steps wait for a condition
 * in the other window before they click there.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { type Road, roadOf, started, walk } from './open';
import { canSend, chooseAccount, enterGroup, linkAccount, pressGroup } from './steps';

const world = { at: '2026-03-06T09:40', held: true };
const accounts = [4101, 4102, 4103];

/** Opens a second window. In both an account is on the chart, and the ticket's price lies below the market. */
async function openSecond({ desk, page, openWindow }: Road): Promise<Road> {
  // One held price serves both tickets, so each gets the same limit, 20 below it. A buy there
  // rests in the book as long as the market is held, which the grouped road needs to count open
  // orders.
  const price = desk.broker.hold();
  const second = await openWindow('/');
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
  // A dispatched event reaches the button even where it isn't visible, while a real click would
  // wait for that.
  await page.locator('#dom-zirivez-targets').dispatchEvent('click');
  // The field is found by its position. The summaries read later show it as the distance of SL1,
  // so a row put before it would make this fill another level.
  await page.fill('#zirivez-target-distance-rows label:nth-child(7) input', String(ticks));
  await page.click('#save-zirivez-targets');
  // The dialog must be gone before the caller goes on, or it could catch the next click in this
  // window.
  await page.locator('#zirivez-targets-dialog').waitFor({ state: 'hidden' });
}

test('an order from the second window carries the stop that was saved in the first, and an open question its own', () =>
  walk(world, async first => {
    const { desk, page } = first;
    const { page: second, reads } = await openSecond(first);
    // Reads the broker's requests anew at each call, as the polls need. An order without a stop
    // stays in the list as undefined, so it would fail the comparison.
    const stops = () =>
      desk.broker.sent
        .filter(({ path }) => path === '/Order/place')
        .map(({ body }) => (body as { stopLossBracket?: { ticks: number } }).stopLossBracket?.ticks);
    // Waits until the second window itself knows the new distance. Without this a click there
    // could still use the old one, and the road would fail by chance.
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
    // The question is open with 40 ticks while the first window saves 12. Once the second window
    // knows of 12, the question must still show 40, and what is confirmed must be what was shown.
    await saveStop(page, 12);
    await follows(12);
    await reads('zirivez-order-summary', /SL1 40 ticks/);
    await second.click('#zirivez-order-confirm');
    // The stop of a buy lies below its entry, so 40 ticks are sent as -40.
    await expect.poll(stops).toEqual([-40]);

    await canSend(second);
    await second.click('#dom-zirivez-buy');
    await reads('zirivez-order-summary', /SL1 12 ticks/);
    await second.click('#zirivez-order-confirm');
    await expect.poll(stops).toEqual([-40, -12]);

    // The session is one: to end it here leaves the position of the first window alone.
    await chooseAccount(page, 4103);
    // The second window has 4101 on its chart, so a position on 4103 is unwatched there, while the
    // first window has just put 4103 on its own.
    desk.broker.place(4103, {});
    await second.waitForFunction(() => panel.trading!.accounts.unwatched('disconnect').length);
    await roadOf(desk, second).press('open-accounts-menu');
    await roadOf(desk, second).press('disconnect');
    await reads('desk-question', /4103 : sa position, suivie dans une autre fenêtre, reste ouverte/);
    await second.click('#desk-question [value=no]');
  }));

test('a Rithmic relay that is left in one window is left in the other, and comes back in both', () =>
  walk({ ...world, demoKeys: 'relays' }, async ({ desk, page, openWindow, reads, reload, press }) => {
    const account = 'LT-50K-7781';
    const second = await openWindow('/');
    await started(second);
    const connected = () =>
      Promise.all([page, second].map(window => window.evaluate(() => panel.rithmic!.connected)));
    await expect.poll(connected).toEqual([true, true]);
    // Without a listener Playwright dismisses native dialogs, which answers no to a confirmation.
    page.on('dialog', dialog => void dialog.accept());
    await chooseAccount(page, `rithmic:LucidTrading:${account}`);
    await page.click('#open-rithmic-risk');
    await page.fill('#risk-daily', '5000');
    await page.click('#risk-save');

    // The other window has never read the account, and leaves it as soon as the position has come.
    const other = roadOf(desk, second);
    await other.press('open-accounts-menu');
    await other.press('open-rithmic');
    desk.relayBrokers.rithmic.place(account, { size: 1 });
    await reads('replay-position-size', /Long 1/);
    await second.click('#rithmic-disconnect');
    await other.reads('desk-question', /Position ouverte, Long 1/);
    await second.click('#desk-question [value=yes]');
    await expect.poll(connected).toEqual([false, false]);
    // A refusal becomes 'left', and a success becomes its value as text. The check below therefore
    // passes when the page declines to connect again.
    const relink = () => panel.rithmic!.ensure().then(String, () => 'left');
    expect(await page.evaluate(relink)).toBe('left');

    // He was told what stays open: no line says that his limits are missing, also after a start.
    const onlyLine = /^[^.]* Long 1 MNQH6 SANS STOP à la dernière lecture[^.]*\.Compris$/;
    await reads('zirivez-warnings', onlyLine);
    await reload();
    // The text may match soon after the reload, which says nothing of a line that comes later. The
    // fixed wait gives such a line time to appear.
    await page.waitForTimeout(12_000);
    await reads('zirivez-warnings', onlyLine);
    // Selling 1 closes the Long 1 while both windows are disconnected, so they can learn of it
    // only after the new login.
    desk.relayBrokers.rithmic.place(account, { side: 'sell', size: 1 });
    await press('open-accounts-menu');
    await press('open-rithmic');
    await page.click('#native-rithmic-form button[type=submit]');
    await expect.poll(connected).toEqual([true, true]);
    await expect.poll(() => page.inputValue('#zirivez-chart-account')).toContain(account);
    await page.waitForFunction(() =>
      panel.trading!.accounts.holding(panel.trading!.accounts.chartAccount()!),
    );
    await reads('replay-position-size', /^(?!.*Long)/);
    await reads('zirivez-warnings', /^$/);
  }));

test('"×" in the second window cancels the grouped orders of the first, also after an entry of its own', () =>
  walk(world, async first => {
    const { desk } = first;
    const second = await openSecond(first);
    const working = () => accounts.flatMap(id => desk.broker.openOrders(id).map(order => order.id));
    for (const { page, press, reads } of [first, second]) {
      await press('ibkr-multi');
      // Accounts 4102 and 4103 join 4101 from the chart, which makes the three accounts of the
      // status line.
      for (const key of accounts.slice(1)) await linkAccount(page, String(key));
      await page.click('#ibkr-multi-apply');
      await reads('multi-trading-status', /^Entrées vers 3 comptes/);
    }
    await enterGroup(first.page, '#dom-zirivez-buy', '#dom-zirivez-flatten');
    await expect.poll(working).toHaveLength(3);
    // A snapshot of the first window's three orders. Whatever `working` gives beyond these ids
    // later belongs to the second window's entry.
    const linked = working();
    // A busy machine may let only some of its accounts through: they do.
    while (working().length === 3) await pressGroup(second.page, '#dom-zirivez-buy');
    const own = working().filter(id => !linked.includes(id));
    await second.page.click(`#dom-zirivez-orders [aria-label="Annuler l’ordre #${linked[0]}"]`);
    await expect.poll(() => working().filter(id => linked.includes(id))).toEqual([]);
    // The second window's own orders must each still be there after the cancel, in whatever order
    // the book lists them.
    expect(working()).toEqual(expect.arrayContaining(own));
  }));
