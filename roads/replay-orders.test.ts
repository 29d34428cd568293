import { expect, test } from 'vitest';
import { type Road, walk } from './open';
import { loadReplay } from './steps';

const friday = { at: '2026-03-06T10:31' };

async function startReplay({ page, reads }: Road): Promise<void> {
  await loadReplay({ page, reads });
  await page.click('#replay-next-bar');
  await reads('replay-quote', /09 h 31 min 00 s/);
}

test('the trader enters from the ladder and the chart, is stopped out, and goes back to before it', () =>
  walk(friday, async road => {
    const { page, reads } = road;
    await road.press('chart-open-replay');
    await startReplay(road);
    await page.click('#dom-replay-bracket');
    await page.getByLabel('SL1 · Distance').locator('visible=true').fill('0');
    await page.check('#replay-targets-enabled');
    await page.click('#save-replay-targets');
    await reads('replay-targets-status', /^Vérifie les distances/);
    for (const tag of ['TP1', 'SL1'])
      await page.getByLabel(`${tag} · Distance`).locator('visible=true').fill('6');
    await page.click('#save-replay-targets');

    await page.click('#dom-buy-market');
    await page.click('#zirivez-order-confirm');
    await reads('dom-replay-message', /^Achat 1 exécuté à .* · Long 1\.$/);
    await reads('replay-line-orders', /Annuler TP1/);
    await reads('replay-pnl-unrealized', /1,22/);
    expect(await page.evaluate(() => panel.journalReaders.position?.())).toMatchObject({
      side: 1,
      quantity: 1,
    });
    for (let minute = 0; minute < 3; minute++) await page.click('#replay-next-bar');
    await reads('replay-position', /^À plat$/);
    for (let minute = 0; minute < 3; minute++) await page.click('#replay-previous-bar');
    await reads('replay-position', /^Long 1 @/);
    await page.click('#replay-position-close');
    await reads('replay-chart-order-status', /^Position clôturée\.$/);

    const chart = (await page.locator('#live-chart').boundingBox())!;
    await page.mouse.click(chart.x + chart.width / 2, chart.y + chart.height * 0.7, { button: 'right' });
    await page
      .locator('#replay-context-types button', { hasText: /Limit/ })
      .filter({ hasNotText: 'Stop' })
      .first()
      .click();
    await page.locator('#replay-context-quantities button').nth(1).click();
    await page.click('#replay-line-buy');
    await reads('replay-order-count', /^\(3 · 1 en attente\)$/);
    await page.getByRole('button', { name: /^Annuler #3/ }).click();
    await reads('replay-order-message', /^Ordre #3 annulé\.$/);

    await page.click('#replay-live');
    for (const id of ['replay-pnl', 'replay-order-panel', 'replay-chart-targets'])
      await page.locator(`#${id}`).waitFor({ state: 'hidden' });
  }));

test('the phone’s order bar trades the simulated account', () =>
  walk({ ...friday, path: '/android' }, async road => {
    const { page, reads } = road;
    await page.tap('#android-mobile-nav >> text=Replay');
    await startReplay(road);
    await page.tap('#android-order-sell');
    await page.tap('#zirivez-order-confirm');
    await reads('replay-position', /^Short 1 @/);
    await reads('android-account-open', /1,22/);
  }));
