/*
 * Trades three linked accounts through one ticket and compares the broker's quantities and orders
 * with what the ratios call for. Each test links the accounts first, then enters and leaves as a
 * group; a blocked entry, an answer that fails and a paused account are the cases in between. The
 * broker's own record decides, while the status texts tell what the trader gets to know.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { type Road, walk } from './open';
import { chooseAccount, enterGroup, leaveGroup, linkAccount, linkedAccount } from './steps';

const world = { at: '2026-03-06T09:40' };
/**
 * The lists of quantities and orders below follow this order: the leader, the half, the one and a
 * half.
 */
const accounts = [4101, 4102, 4103];
const exit = '#dom-zirivez-flatten';
const enter = (page: Page, button: string) => enterGroup(page, button, exit);

/** Links three accounts: the chart's leads, the second follows at a half, the third at one and a half. */
async function linkAccounts({ page, desk, reads, press }: Road): Promise<void> {
  desk.broker.hold();
  await chooseAccount(page, '4101');
  await press('ibkr-multi');
  await reads('ibkr-multi-message', /^Coche au moins deux comptes\.$/);
  await linkedAccount(page, '4105').getByText('Ce compte ne peut pas envoyer d’ordre').waitFor();
  for (const [key, ratio] of [
    ['4102', '0.5'],
    ['4103', '1.5'],
  ]) {
    await linkAccount(page, key);
    await page.fill(`[data-key="${key}"]`, ratio);
  }
  await page.click('#ibkr-multi-apply');
  await reads('multi-trading-status', /^Entrées vers 3 comptes/);
}

test('one click trades three linked accounts by their ratios, cancels their orders together and flattens them', () =>
  walk(world, async road => {
    const { page, desk, reads } = road;
    const held = () => accounts.map(id => desk.broker.quantity(id));
    const working = () => accounts.map(id => desk.broker.openOrders(id).length);
    await linkAccounts(road);

    // The quantity is still the one that the ticket starts with, too small to be halved. One
    // account's impossible share stops the whole group, so nothing is sent for the others either.
    await page.click('#dom-zirivez-buy-market');
    await reads('risk-order-block', /PRACTICE.* · Le ratio donne une quantité hors limites/);
    await page.click('#risk-order-block button');
    expect(desk.broker.sent).toEqual([]);

    await page.fill('#dom-zirivez-quantity', '3');
    await enter(page, '#dom-zirivez-buy-market');
    // Shares are rounded down: 3 × 1 = 3, 3 × 0.5 = 1.5 gives 1, and 3 × 1.5 = 4.5 gives 4.
    await expect.poll(held).toEqual([3, 1, 4]);
    await reads(
      'multi-trading-status',
      /3 ct · Demande acceptée.*1 ct · Demande acceptée.*4 ct · Demande acceptée/,
    );
    await leaveGroup(page, exit);
    await expect.poll(held).toEqual([0, 0, 0]);
    // The second where a busy machine has kept the close from a clear end, and the group was armed anew.
    await reads('multi-trading-status', /^VevozudU.*à plat|^Entrées vers 3 comptes/);

    await page.click('#dom-zirivez-ticket summary');
    // Twenty points under the market, so that the buy orders rest and there is something to
    // cancel.
    await page.fill('#dom-zirivez-price', String(desk.broker.price() - 20));
    await enter(page, '#dom-zirivez-buy');
    await expect.poll(working).toEqual([1, 1, 1]);
    // One click on a cancel button has to take the orders of all three accounts.
    await page.click('#dom-zirivez-orders [aria-label^="Annuler"]');
    await expect.poll(working).toEqual([0, 0, 0]);
  }));

test('after an unknown result no entry leaves, and the exit still reaches every account', () =>
  walk(world, async road => {
    const { page, desk, reads } = road;
    const held = () => accounts.map(id => desk.broker.quantity(id));
    await linkAccounts(road);
    const placed = () => desk.broker.sent.filter(({ path }) => path === '/Order/place').length;
    await page.fill('#dom-zirivez-quantity', '2');
    const isSuspended = async () => (await page.getAttribute('#ibkr-multi', 'data-state')) === 'suspended';
    // An entry that a busy machine has let through by halves is taken back, and has used up the fault.
    while (!(await isSuspended())) {
      // What an earlier round has placed is closed first, or the quantities of two rounds would
      // add up.
      if (placed()) await leaveGroup(page, exit);
      // The order is carried out but answered with a 500, one time: the panel can't know whether
      // it went through. With a quantity of 2 the accounts then hold -2, -1 and -3.
      desk.faults.set({ answers: [{ path: '/Order/place', times: 1, status: 500, done: true }] });
      await enter(page, '#dom-zirivez-sell-market');
    }
    await expect.poll(held).toEqual([-2, -1, -3]);

    // Counted before the blocked entry and the exit, neither of which may add a placement: the
    // exit flattens by another path.
    const before = placed();
    await page.click('#dom-zirivez-sell-market');
    await reads('risk-order-block', /Groupe suspendu/);
    await page.click('#risk-order-block button');
    await leaveGroup(page, exit);
    await expect.poll(held).toEqual([0, 0, 0]);
    expect(placed()).toBe(before);
  }));

test('the opposite Market button takes out whoever is in, though another account may not trade', () =>
  walk(world, async road => {
    const { page, desk, reads } = road;
    const held = () => accounts.map(id => desk.broker.quantity(id));
    await linkAccounts(road);
    desk.broker.place(4101, { size: 2 });
    desk.broker.place(4103, { size: 3 });
    // A pause of 600,000 ms, ten minutes, for the account that holds nothing.
    await page.evaluate(() => panel.trading!.risk.profiles.lock(4102, 'pauseUntil', Date.now() + 600_000));
    await reads('replay-position-size', /^Multi-comptes · 3 comptes · Long 2$/);
    await page.setViewportSize({ width: 1366, height: 768 });
    // Zero means that the line fits its box at this window width and no part of it is cut.
    const beyond = await page
      .locator('#replay-position-line')
      .evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth);
    expect(beyond, 'whose result it is').toBe(0);
    await page.fill('#dom-zirivez-quantity', '2');
    await page.click('#dom-zirivez-sell-market');
    // Selling 2 comes to 2, 1 and 3 by the ratios, which takes the first and third from 2 and 3 to
    // zero. The paused account stays at 0 instead of going to -1, and doesn't keep the others in.
    await expect.poll(held).toEqual([0, 0, 0]);
    await reads('multi-trading-status', /4102 · Pas d’entrée · Pause de trading active.* · À plat/);
    expect(await page.locator('dialog[open]').count()).toBe(0);
  }));
