import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { type Road, walk } from './open';

const at = '2026-03-06T09:40';
const account = 4101;
const soon = <Value>(read: () => Value | Promise<Value>) => expect.poll(read, { timeout: 15_000 });

/** Where a price stands in the window, in the free part of the plot. */
async function pointOf(page: Page, price: number): Promise<{ x: number; y: number }> {
  const point = await page.waitForFunction(price => {
    const anchor = panel.chart?.view.chartPriceAnchor(price);
    const { left, top, width } = document.getElementById('live-chart')!.getBoundingClientRect();
    return anchor && { x: left + width * 0.58, y: top + anchor.y };
  }, price);
  return (await point.jsonValue())!;
}

/** Holds the market and chooses the account. Gives the price. */
async function sitDown({ desk, page }: Road): Promise<number> {
  const price = desk.broker.hold();
  await page.locator('#zirivez-chart-account').selectOption(String(account));
  await page.locator('#chart-frame').selectOption('1m');
  await page.waitForFunction(price => panel.market?.last?.price === price, price);
  return price;
}

const idle = (page: Page) => page.waitForFunction(() => panel.trading?.zirivez.view()?.canSend);

async function openMenu(page: Page, price: number, type: RegExp): Promise<void> {
  await idle(page);
  const { x, y } = await pointOf(page, price);
  await page.mouse.click(x, y, { button: 'right' });
  await page.locator('#replay-context-types button', { hasText: type }).click();
}

const chooseSize = (page: Page, size: number) =>
  page.locator('#replay-context-quantities button').nth(size - 1).click();

async function place(page: Page, button: string, price: number): Promise<void> {
  await page.locator(`#${button}`).click();
  await page.locator(`#${button}[aria-pressed=true]`).waitFor();
  const { x, y } = await pointOf(page, price);
  await page.mouse.click(x, y);
}

async function dragLine(page: Page, from: number, to: number): Promise<void> {
  await idle(page);
  const [start, end] = [await pointOf(page, from), await pointOf(page, to)];
  await page.mouse.move(start.x, start.y);
  await page.mouse.down();
  await page.mouse.move(end.x, end.y, { steps: 4 });
  await page.mouse.up();
}

it('walks entry, bracket, drag, break-even, reverse and a loss limit against the book', () =>
  walk({ at }, async road => {
    const { desk, page, reads, press } = road;
    const { broker } = desk;
    const entry = await sitDown(road);
    const working = () => broker.openOrders(account);
    const stop = () => working().find(({ kind }) => kind === 'stop')?.stop;
    const confirm = page.locator('#replay-line-buy');

    await openMenu(page, entry, /Market Buy/);
    await page.locator('#chart-order-oco').check();
    await chooseSize(page, 2);
    await reads('replay-line-buy', /Envoyer OCO/);
    await place(page, 'entry-place-tp', entry + 12);
    expect(await confirm.isDisabled()).toBe(true);
    await place(page, 'entry-place-sl', entry - 8);
    await soon(() => confirm.isEnabled()).toBe(true);
    expect(broker.sent).toEqual([]);
    await confirm.click();
    await soon(() => broker.quantity(account)).toBe(2);
    await soon(() => working().length).toBe(2);
    expect(working().find(({ kind }) => kind === 'limit')?.limit).toBeCloseTo(entry + 12, 0);
    expect(stop()).toBeCloseTo(entry - 8, 0);
    await reads('replay-position-size', /Long 2/);

    const first = stop()!;
    await soon(() => page.locator('#replay-line-orders .order-line-grip:visible').count()).toBe(2);
    await dragLine(page, first, entry - 4);
    await reads('replay-line-buy', /Confirmer le nouveau prix/);
    expect(stop()).toBe(first);
    await confirm.click();
    await soon(stop).toBeCloseTo(entry - 4, 0);

    broker.moveTo(entry + 5);
    await reads('replay-position-result', /\+20,00/);
    await press('chart-zirivez-break-even');
    await soon(stop).toBe(entry);

    await idle(page);
    await press('dom-zirivez-reverse');
    await press('zirivez-order-confirm');
    await soon(() => broker.quantity(account)).toBe(-2);
    await reads('replay-position-size', /Short 2/);

    await press('open-zirivez-risk');
    await page.locator('#risk-daily').fill('100');
    await press('risk-save');
    await page.waitForFunction(() => panel.trading?.zirivez.view()?.risk?.ready);
    await page.keyboard.press('Escape');
    broker.lose(account, 200);
    await soon(() => [broker.quantity(account), working().length]).toEqual([0, 0]);
    await page.locator('#replay-position-line').waitFor({ state: 'hidden' });

    const sent = broker.sent.length;
    await idle(page);
    await press('dom-zirivez-buy-market');
    await page.locator('#risk-order-block').waitFor();
    expect(broker.sent).toHaveLength(sent);
  }));
