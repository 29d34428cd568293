import { expect, test } from 'vitest';
import { type Road, type RoadOptions, walk } from './open';
import { chooseAccount, enterGroup, linkedAccount } from './steps';

const world: RoadOptions = { at: '2026-03-06T09:40', demoKeys: 'relays' };
const id = 'LT-50K-7781';

async function chooseRithmic({ page, desk, reads }: Road): Promise<number> {
  const price = desk.broker.hold();
  await chooseAccount(page, `rithmic:LucidTrading:${id}`);
  await reads('rithmic-balance', /^50\s412,50\sUSD$/);
  return price;
}

test('a Rithmic account trades from its ticket and from the bar, alone and in a group', () =>
  walk(world, async road => {
    const { page, desk, reads } = road;
    const { rithmic } = desk.relayBrokers;
    const price = await chooseRithmic(road);
    rithmic.place(id);
    await page.evaluate(() => {
      // A window that stays in front has no page that a test could drive.
      Object.defineProperty(window, 'documentPictureInPicture', { value: undefined });
      panel.trading!.ladder.openDockedLadder();
    });
    const [own] = await Promise.all([page.waitForEvent('popup'), page.click('#detach-docked-dom')]);
    await own.click('#dom-ibkr-flat');
    expect((await own.locator('#desk-question').boundingBox())!.y).toBeGreaterThan(0);
    await own.click('#desk-question [value=yes]');
    await expect.poll(() => rithmic.quantity(id)).toBe(0);
    await own.click(`#dom-rows [data-price="${price - 0.5}"] [data-dom-limit="buy"]`);
    await own.locator('#rithmic-order').waitFor();
    await own.close({ runBeforeUnload: true });
    await page.click('#hide-replay-dom');

    await page.click('#open-rithmic-order');
    await page.fill('#rithmic-order [name=price]', String(price - 20));
    await page.click('#rithmic-order [type=submit]');
    await reads('rithmic-orders', /^MNQH6 · Achat · Limite · 1 restant\(s\)/);
    await page.click('#rithmic-orders button');
    await reads('rithmic-orders', /^Aucun ordre ouvert\.$/);

    await page.selectOption('#rithmic-order [name=type]', 'MARKET');
    await page.fill('#rithmic-order [name=quantity]', '2');
    await page.fill('#rithmic-order [name=stopTicks]', '80');
    await page.click('#rithmic-order [type=submit]');
    await reads('rithmic-positions', /^MNQH6 · Long 2/);
    expect(rithmic.openOrders(id)).toMatchObject([{ size: 2, stop: price - 20 }]);
    await page.keyboard.press('Escape');

    await page.check('#ibkr-direct');
    await page.click('#ibkr-chart-reverse');
    await expect.poll(() => [rithmic.quantity(id), rithmic.openOrders(id)]).toEqual([-2, []]);
    await page.click('#ibkr-chart-buy');
    await reads('ibkr-chart-status', /Réponse Rithmic \d+ ms/);
    // The read that follows an order must not end direct sending.
    expect(await page.isChecked('#ibkr-direct')).toBe(true);
    await page.click('#ibkr-chart-flat');
    await expect.poll(() => rithmic.quantity(id)).toBe(0);

    await page.waitForFunction(() => !panel.trading!.groups.busy());
    await road.press('ibkr-multi');
    for (const key of ['4101', `rithmic:LucidTrading:${id}`])
      await linkedAccount(page, key).locator('[type="checkbox"]').check();
    await page.click('#ibkr-multi-apply');
    await page.click('#open-rithmic-order');
    await page.locator('#rithmic-order-group').waitFor();
    await page.selectOption('#rithmic-order [name=type]', 'LIMIT');
    await page.fill('#rithmic-order [name=stopTicks]', '');
    await enterGroup(page, '#rithmic-order [type=submit]', '#ibkr-chart-flat');
    await reads('rithmic-order-status', /VevozudU .* 2 ct .* Rithmic .* 2 ct/);
    const working = () => [desk.broker.openOrders(4101), rithmic.openOrders(id)].flat();
    expect(working()).toMatchObject(Array(2).fill({ size: 2, limit: price - 20 }));
    await page.click('#rithmic-orders button');
    await expect.poll(working).toEqual([]);
  }));

test('a loss limit closes a Rithmic position, and its relay is not left without a question', () =>
  walk(world, async road => {
    const { page, desk, reads } = road;
    const { rithmic } = desk.relayBrokers;
    const price = await chooseRithmic(road);
    await page.click('#open-rithmic-risk');
    await reads('risk-reference', /^50\s412,50/);
    await page.fill('#risk-daily', '200');
    await page.click('#risk-save');
    await reads('rithmic-risk-status', /^Jour .* \/ −200,00/);

    rithmic.place(id, { kind: 'limit', limit: price - 50 });
    await page.waitForFunction(() => panel.trading!.accounts.unwatched('account').length);
    await page.selectOption('#zirivez-chart-account', '4101');
    await reads('desk-question', /la position qu’un ordre peut encore ouvrir/);
    await page.click('#desk-question [value=no]');

    rithmic.place(id, { size: 2, stopLoss: { ticks: -2000 } });
    await page.click('#open-rithmic-order');
    await reads('rithmic-positions', /Long 2/);
    await page.click('#rithmic-disconnect');
    await reads('desk-question', /Position ouverte, Long 2.*ne liquideront plus la position ouverte/);

    rithmic.lose(id, 250);
    await expect.poll(() => [rithmic.quantity(id), rithmic.openOrders(id)]).toEqual([0, []]);
    await page.click('#desk-question [value=no]');
    await reads('ibkr-chart-status', /^Liquidation de risque Rithmic confirmée\.$/);
    expect(rithmic.sent).toMatchObject([{ path: '/rithmic-flat', body: { auto: true } }]);
  }));
