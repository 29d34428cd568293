/*
 * Drives orders from the chart, with the mouse on the desktop page and by touch on the phone, and
 * compares what the page shows with the simulated broker's book. The helpers turn prices into
 * points on the chart, so a test can speak in distances from its entry. The price is held in each
 * walk: it moves when the test moves it, and the entry stays a fixed reference.
 */
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { dragPrice, pointOf } from './chart-pointer';
import { walk } from './open';
import { canSend, chooseAccount, sitDown } from './steps';

const at = '2026-03-06T09:40';
const account = 4101;

async function openMenu(page: Page, price: number, type: RegExp): Promise<void> {
  await canSend(page);
  const { x, y } = await pointOf(page, price);
  await page.mouse.click(x, y, { button: 'right' });
  await page.locator('#replay-context-types button', { hasText: type }).click();
}

/**
 * Counts on the buttons offering 1, 2, 3 and so on in order: size 2 is the button at index 1.
 */
const chooseSize = (page: Page, size: number) =>
  page
    .locator('#replay-context-quantities button')
    .nth(size - 1)
    .click();

/**
 * The click on the chart must wait until the button is pressed in, or it would place nothing. The
 * point is looked up after that, because the chart may make room for a target once placing has
 * begun.
 */
async function place(page: Page, button: string, price: number): Promise<void> {
  await page.locator(`#${button}`).click();
  await page.locator(`#${button}[aria-pressed=true]`).waitFor();
  const { x, y } = await pointOf(page, price);
  await page.mouse.click(x, y);
}

/**
 * The drag has to begin at the price where the line really lies, or it takes hold of nothing.
 */
async function dragLine(page: Page, from: number, to: number): Promise<void> {
  await canSend(page);
  await dragPrice(page, from, to);
}

it('walks entry, bracket, drag, break-even, reverse and a loss limit against the book', () =>
  walk({ at, held: true }, async road => {
    const { desk, page, reads, press } = road;
    const { broker } = desk;
    const entry = await sitDown(road, account);
    const working = () => broker.openOrders(account);
    // Undefined while no stop is working, so a poll can go on reading during a change.
    const stop = () => working().find(({ kind }) => kind === 'stop')?.stop;
    const confirm = page.locator('#replay-line-buy');

    await openMenu(page, entry, /Market Buy/);
    await page.locator('#chart-order-oco').check();
    await chooseSize(page, 2);
    await reads('replay-line-buy', /Envoyer OCO/);
    await place(page, 'entry-place-tp', entry + 40);
    // With a take-profit alone the bracket is incomplete, and the order can't be confirmed before
    // the stop is placed too.
    expect(await confirm.isDisabled()).toBe(true);
    await place(page, 'entry-place-sl', entry - 24);
    await expect.poll(() => confirm.isEnabled()).toBe(true);
    expect(broker.sent).toEqual([]);
    await confirm.click();
    await expect.poll(() => broker.quantity(account)).toBe(2);
    await expect.poll(() => working().length).toBe(2);
    // A click hits a pixel, not an exact price: with 0 digits, anything less than half a point
    // away passes.
    expect(working().find(({ kind }) => kind === 'limit')?.limit).toBeCloseTo(entry + 40, 0);
    expect(stop()).toBeCloseTo(entry - 24, 0);
    await reads('replay-position-size', /Long 2/);

    // The price in the book, not the intended entry - 24: the drag starts from it, and it must
    // still stand there until the new price is confirmed.
    const first = stop()!;
    await expect.poll(() => page.locator('#replay-line-orders .order-line-grip:visible').count()).toBe(2);
    await dragLine(page, first, entry - 12);
    await reads('replay-line-buy', /Confirmer le nouveau prix/);
    expect(stop()).toBe(first);
    await confirm.click();
    await expect.poll(stop).toBeCloseTo(entry - 12, 0);

    // 5 points on 2 contracts at 2 USD a point give the 20,00. The gain also leaves room for a
    // sell stop at the entry, below the price.
    broker.moveTo(entry + 5);
    await reads('replay-position-result', /\+20,00/);
    await press('dom-zirivez-break-even');
    await expect.poll(stop).toBe(entry);

    await canSend(page);
    await press('dom-zirivez-reverse');
    await reads('zirivez-trading-status', /Vérifie-les avant d’inverser/);
    // The number from the book finds the cancel button of the stop, not that of the take-profit.
    // The reversal was met with a warning before, and goes through once a single row is left.
    const stopId = working().find(({ kind }) => kind === 'stop')!.id;
    await page.locator('.order-line-cancel', { hasText: `#${stopId}` }).click();
    await expect.poll(() => page.locator('#replay-line-orders > div').count()).toBe(1);
    await canSend(page);
    await press('dom-zirivez-reverse');
    await press('zirivez-order-confirm');
    await expect.poll(() => broker.quantity(account)).toBe(-2);
    await reads('replay-position-size', /Short 2/);

    await press('open-zirivez-risk');
    await page.locator('#risk-daily').fill('');
    // Typed key by key, with a decimal comma, as a trader would enter it.
    await page.locator('#risk-daily').pressSequentially('100,50');
    await press('risk-save');
    // The loss may come only when the limit is in force, or nothing would close the position.
    await page.waitForFunction(() => panel.trading?.zirivez.view()?.risk?.ready);
    await page.keyboard.press('Escape');
    // A loss of 200 passes the limit of 100,50: both the position and its working orders have to
    // go.
    broker.lose(account, 200);
    await expect.poll(() => [broker.quantity(account), working().length]).toEqual([0, 0]);
    await page.locator('#replay-position-line').waitFor({ state: 'hidden' });

    // Counted after the forced close, so that one more order could come only from the buy that the
    // limit must block.
    const sent = broker.sent.length;
    await canSend(page);
    await press('dom-zirivez-buy-market');
    await page.locator('#risk-order-block').waitFor();
    expect(broker.sent).toHaveLength(sent);
  }));

it('takes an entry by a long press on the phone, and closes it at a stop that was tapped in', () =>
  walk(
    { at: '2026-03-06T11:30', path: '/android', held: true },
    async ({ desk: { broker }, page, reads }) => {
      const entry = broker.hold();
      await chooseAccount(page, account);
      await page.locator('#entry-chart-targets').waitFor();
      const canvas = page.locator('#live-chart');
      // A plain tap lifts at once. Raw touch events let the finger rest until the menu appears.
      const fingers = await page.context().newCDPSession(page);
      const menu = page.locator('#replay-context-types');
      // The menu opens once the account has been read.
      await page.locator('#dom-zirivez-buy-market:enabled').waitFor({ state: 'attached' });
      const { x, y, width, height } = (await canvas.boundingBox())!;
      const touchPoints = [{ x: x + width / 2, y: y + height / 3 }];
      await fingers.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints });
      await menu.waitFor();
      // Cancelled rather than ended, so that the lift doesn't count as a tap on the menu under the
      // finger.
      await fingers.send('Input.dispatchTouchEvent', { type: 'touchCancel', touchPoints: [] });
      await menu.getByText('Market Sell').tap();
      await page.getByText('Market Sell 3').tap();
      await page.locator('#replay-line-buy').tap();
      await reads('replay-position-size', /Short 3/);

      await page.locator('#entry-place-sl').tap();
      await reads('replay-chart-order-status', /SL local · Clique au prix voulu/);
      // The stop of a short lies above its entry, hence a tap high on the chart.
      await canvas.tap({ position: { x: width / 2, y: height / 4 } });
      await reads('replay-line-orders', /SL local · 3 ct/);
      // The sale is still the one order sent: the page keeps this stop itself and closes the
      // position when the price gets there.
      expect(broker.sent).toHaveLength(1);
      const row = await page.locator('#replay-line-orders').textContent();
      // The row tells the stop's distance with a decimal comma: "12,25 pts" becomes 12.25, and the
      // price then moves to entry + 13.25, one point beyond the stop.
      const points = Number(/([\d,]+) pts/.exec(row!)![1].replace(',', '.'));
      broker.moveTo(entry + points + 1);
      await expect.poll(() => broker.quantity(account)).toBe(0);
    },
  ));

it('a local stop promises a close only while it is watched', () =>
  walk({ at, held: true }, async road => {
    const { desk, page, reads, press } = road;
    const entry = await sitDown(road, account);
    await canSend(page);
    await press('dom-zirivez-buy-market');
    await press('zirivez-order-confirm');
    await reads('replay-position-size', /Long 1/);
    await place(page, 'entry-place-sl', entry - 24);
    await reads('dom-zirivez-message', /^SL local à .* · Ferme toute la position/);
    // Silent hubs bring no more prices, so the page can't watch the stop. It has to warn, and to
    // take back the promise read just before.
    desk.faults.set({ hubs: { silent: true } });
    await reads('zirivez-warnings', /TP\/SL locaux NON surveillés/);
    await reads('dom-zirivez-message', /^$/);
  }));
