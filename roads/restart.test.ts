import { expect, test } from 'vitest';
import { started, walk } from './open';
import { canSend, chooseAccount, enterGroup, linkAccount, linkedAccount, sitDown } from './steps';

const at = '2026-03-06T09:40';

test('after a reload the account of each broker is back, and a lost stop is named until it was read', () =>
  walk({ at, demoKeys: 'relays', held: true }, async road => {
    const { page, desk, reads, reload, press } = road;
    const chosen = () => expect.poll(() => page.inputValue('#zirivez-chart-account'));
    page.on('dialog', dialog => void dialog.accept());
    for (const key of ['ibkr:DU4100112', 'rithmic:LucidTrading:LT-50K-7781']) {
      await chooseAccount(page, key);
      await reload();
      await chosen().toBe(key);
    }

    const price = await sitDown(road, 4101);
    await canSend(page);
    await page.check('#dom-zirivez-direct-orders');
    await page.click('#dom-zirivez-sell-market');
    await reads('replay-position-size', /^Short 1$/);
    await canSend(page);
    await page.evaluate(price => {
      const account = panel.trading!.zirivez.chart()!;
      const draft = account.prepareLocalTarget('SL1', price + 40);
      if (draft.error !== undefined) throw new Error(draft.error);
      return account.armLocalTarget(draft);
    }, price);
    await reload();
    await chosen().toBe('4101');
    await reads('replay-position-size', /^Short 1$/);
    await reads('zirivez-warnings', /Le SL local à \d\d\s\d{3},\d\d n’est plus surveillé : replace-le\./);
    expect(await page.isChecked('#dom-zirivez-direct-orders')).toBe(false);
    desk.broker.moveBy(60);
    const lost = page.locator('#zirivez-warnings p', { hasText: 'n’est plus surveillé' });
    await lost.getByRole('button').click();
    await reads('zirivez-warnings', /^$/);
    expect(desk.broker.quantity(4101)).toBe(-1);

    // Its position has no stop, and stays in sight whatever the trader looks at.
    await chooseAccount(page, 4102);
    await reads('zirivez-warnings', /4101 · Short 1 MNQH6 SANS STOP/);
    await chooseAccount(page, 4101);
    await reads('zirivez-warnings', /^$/);

    // Whoever believes that he is out hears after a start that he isn't.
    const open = /Position Short 1 TOUJOURS OUVERTE/;
    desk.faults.set({ answers: [{ path: '/Position/closeContract', status: 500 }] });
    await canSend(page);
    await page.click('#dom-zirivez-flatten');
    await page.click('#zirivez-order-confirm');
    await reads('zirivez-warnings', open);
    await reload();
    await reads('zirivez-warnings', open);
    await page.locator('#zirivez-warnings').getByRole('button', { name: 'Compris' }).click();
    await reads('zirivez-warnings', /^$/);

    await press('open-accounts-menu');
    await press('disconnect');
    await reads('desk-question', /4101 : ta position reste ouverte chez VevozudU \(Short 1 MNQH6\)\./);
    await page.click('#desk-question [value="yes"]');
    await chosen().toBe('');
    // The end of the session must have reached the storage.
    await expect.poll(() => page.evaluate(() => panel.session.get('zirivezSession'))).toEqual({});
    await reload();
    await press('open-accounts-menu');
    await press('open-zirivez-accounts');
    await page.fill('#api-key', 'demo');
    await page.click('#connect');
    await reads('status', /^Flux connecté$/);
    await chosen().toBe('4101');
    await page.locator('#replay-dom-dock').waitFor();
    await reads('replay-position-size', /^Short 1$/);
  }));

test('a linked account with a position is named once no window watches its limits, until one does again', () =>
  walk({ at, demoKeys: 'relays', held: true }, async ({ page, desk, reads, reload, press }) => {
    const [ibkr, rithmic] = ['ibkr:DU4100112', 'rithmic:LucidTrading:LT-50K-7781'];
    page.on('dialog', dialog => void dialog.accept());
    desk.broker.hold();
    await chooseAccount(page, ibkr);
    await page.evaluate(
      async keys => {
        const { profiles } = panel.trading!.risk;
        for (const key of keys) {
          await profiles.load(key);
          const { config } = profiles.profile(key);
          await profiles.save(key, {
            ...config,
            daily: { value: 5000, unit: 'usd' },
            dailyAction: 'liquidate',
          });
        }
      },
      [ibkr, rithmic],
    );
    await press('ibkr-multi');
    await linkAccount(page, rithmic);
    await page.click('#ibkr-multi-apply');
    await reads('multi-trading-status', /^Entrées vers 2 comptes/);
    await enterGroup(page, '#ibkr-chart-buy', '#ibkr-chart-flat');
    await expect.poll(() => desk.relayBrokers.rithmic.quantity('LT-50K-7781')).toBe(1);

    // A flat account comes and goes without a question: the others keep their limits.
    for (const size of [3, 2]) {
      await press('ibkr-multi');
      await linkedAccount(page, '4101').getByRole('checkbox').click();
      await page.click('#ibkr-multi-apply');
      await reads('multi-trading-status', new RegExp(`^Entrées vers ${size} comptes`));
    }

    await reload();
    const unwatched = /LT-50K-7781 · Limites de risque NON surveillées : plus aucune fenêtre/;
    await reads('zirivez-warnings', unwatched);
    expect(await page.inputValue('#zirivez-chart-account')).toBe(ibkr);
    await reads('zirivez-warnings', /^(?!.*DU4100112)/);
    await page.selectOption('#zirivez-chart-account', rithmic);
    await page.click('#desk-question [value="yes"]');
    await reads('zirivez-warnings', /^(?!.*7781)/);
  }));

test('an app that was killed says since when, which account it had and which stop is gone', () =>
  walk({ at, path: '/android', held: true }, async ({ page, desk, reads }) => {
    await chooseAccount(page, 4101);
    await page.locator('#android-order-sell:enabled').waitFor();
    await page.tap('#android-order-sell');
    await page.tap('#zirivez-order-confirm');
    await reads('replay-position-size', /^Short 1$/);
    await page.locator('#entry-place-sl:enabled').tap();
    const canvas = page.locator('#live-chart');
    const { width, height } = (await canvas.boundingBox())!;
    await canvas.tap({ position: { x: width / 2, y: height / 4 } });
    await reads('replay-line-orders', /SL local · 1 ct/);
    const stored = () => page.evaluate(() => JSON.stringify(localStorage));
    await expect.poll(stored).toContain('SL1');
    const address = page.url();
    await page.goto('about:blank');
    const closedAt = desk.clock.now();
    await expect.poll(() => desk.clock.now() - closedAt).toBeGreaterThan(20_000);
    await page.goto(address);
    // The app's own session ends with it.
    await page.evaluate(() => sessionStorage.clear());
    await started(page);
    await reads('zirivez-warnings', /50K-EVAL-4101 · MNQH6 · Le SL local à .* n’est plus surveillé/);
    await reads('android-pause-text', /^L’application était fermée de 09:4\d:\d\d à 09:4\d:\d\d/);
    const place = async (id: string) => (await page.locator(id).boundingBox())!;
    const pause = await place('#android-pause');
    expect((await place('#zirivez-warnings')).y).toBeGreaterThanOrEqual(pause.y + pause.height);
    expect(await page.inputValue('#zirivez-chart-account')).toBe('4101');
  }));
