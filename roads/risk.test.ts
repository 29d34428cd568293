import { expect, test } from 'vitest';
import { type Road, walk } from './open';
import { chooseAccount } from './steps';

/** The market has just fallen hard: the journal's bias is bearish. */
const world = { at: '2026-03-06T09:40', held: true };

async function openSettings({ page, reads }: Road): Promise<void> {
  await chooseAccount(page, '4101');
  if (page.url().includes('android')) await page.tap('#android-mobile-account-row button:text-is("Compte")');
  await page.click('#open-zirivez-risk');
  await reads('risk-reference', /^51\s240,50/);
}

async function isRefused({ page, reads }: Road, reason: RegExp): Promise<void> {
  await reads('risk-order-block', reason);
  await page.click('#risk-order-block button');
}

test('the daily limit closes the position past an open question, and refuses entries after a reload too', () =>
  walk(world, async road => {
    const { page, desk, reads } = road;
    const order = async (side: string) => {
      await page.click(`#dom-zirivez-${side}-market`);
      await page.click('#zirivez-order-confirm');
    };
    await openSettings(road);
    await page.fill('#risk-daily', '200');
    await page.check('#risk-bias-enabled');
    await page.click('#risk-bias-review button');
    await page.selectOption('#risk-bias-action', 'warn');
    await page.click('#risk-save');
    await reads('zirivez-risk-status', /^Jour .* \/ −200,00/);

    await order('buy');
    await page.click('#risk-bias-review [value=cancel]');
    await order('buy');
    await reads('risk-bias-review-reason', /contre-biais/);
    expect(desk.broker.sent).toEqual([]);
    await page.click('#risk-bias-review [value=confirm]');
    await expect.poll(() => desk.broker.quantity(4101)).toBe(1);

    await order('buy');
    await page.locator('#risk-bias-review').waitFor();
    desk.broker.lose(4101, 210);
    await expect.poll(() => desk.broker.quantity(4101)).toBe(0);
    expect(await page.locator('#risk-bias-review').count()).toBe(0);
    await reads('zirivez-risk-status', /^Limite de perte quotidienne atteinte\.$/);

    await road.press('market-position-sizing-button');
    await reads('market-position-sizing-dialog', /Quantité par compte.*50K-EVAL-4101/s);
    await page.selectOption('#market-position-sizing-dialog [name=mode]', 'custom');
    await page.fill('#market-position-sizing-dialog [name=riskPercent]', '1');
    await page.keyboard.press('Tab');
    await reads('market-position-sizing-dialog', /Plafond choisi par trade et par compte : 1,00 %/);

    await road.reload();
    await chooseAccount(page, '4101');
    await reads('zirivez-risk-status', /^Limite de perte quotidienne atteinte\.$/);
    await page.click('#dom-zirivez-sell-market');
    await isRefused(road, /Limite de perte quotidienne atteinte/);
    expect(desk.broker.sent.map(({ path }) => path)).toEqual(['/Order/place', '/Position/closeContract']);
  }));

test('on his phone the trader sets a cap, a technical rule and a pause, and can still close', () =>
  walk({ ...world, path: '/android' }, async road => {
    const { page, desk, reads } = road;
    await openSettings(road);
    await page.fill('#risk-cap-contracts', '1');
    await page.selectOption('#risk-technical-side', 'sell');
    await page.tap('text=Prix sous le dernier haut clôturé');
    await page.tap('#risk-save');

    await page.tap('#android-order-sell');
    await isRefused(road, /Short bloqué · 5 min\. Le prix .* est sous le dernier haut/);
    desk.broker.place(4101, { takeProfit: { ticks: 200 }, stopLoss: { ticks: -200 } });
    await reads('android-order-position', /^Long · 1 ct$/);
    await page.tap('#android-order-buy');
    await isRefused(road, /Maximum de 1 contrat/);

    await page.tap('#open-zirivez-risk');
    await page.tap('#risk-start-pause');
    await reads('risk-pause-status', /^Pause active · [45] min/);
    await page.tap('#risk-start-settings-lock');
    await reads('risk-settings-status', /^Réglages verrouillés/);
    await page.tap('#risk-dialog .options-header button');
    await reads('zirivez-risk-status', /^Pause de trading · reste/);
    await page.tap('#android-order-buy');
    await isRefused(road, /Pause de trading active/);
    expect(desk.broker.sent).toEqual([]);

    await page.tap('#replay-position-close');
    await page.tap('#zirivez-order-confirm');
    await expect.poll(() => desk.broker.quantity(4101)).toBe(0);
  }));
