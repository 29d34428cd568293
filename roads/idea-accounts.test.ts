import { expect, test } from 'vitest';
import { walk } from './open';
import { chooseAccount } from './steps';

test.each([
  ['ibkr', 'ibkr:DU4100112', 'DU4100112'],
  ['rithmic', 'rithmic:LucidTrading:LT-50K-7781', 'LT-50K-7781'],
] as const)('%s takes one automatic entry, its close, and an idea with its exits', (name, key, id) =>
  walk({ at: '2026-03-06T09:40', demoKeys: 'relays', held: true }, async ({ page, desk }) => {
    const broker = desk.relayBrokers[name];
    await chooseAccount(page, key);
    const isFree = () =>
      page.waitForFunction(() => panel.ideas!.accounts.tradeIdeaOrderScope()?.error === '');
    const signal = (side: 'buy' | 'sell', close: boolean) =>
      page.evaluate(
        async order => {
          const { accounts } = panel.ideas!;
          return (await accounts.sendStrategyOrder(accounts.strategyScope()!, order, Date.now(), () => true))
            .outcome;
        },
        { side, close, quantity: 1 },
      );
    await page.waitForFunction(() => panel.ideas?.accounts.readPositionSizingAccounts()[0]?.eligible);
    await page.waitForFunction(() => panel.ideas!.accounts.strategyScope()?.permitted);
    expect(await page.evaluate(() => panel.ideas!.accounts.readPositionSizingAccounts())).toMatchObject([
      { key, provider: name, existingQuantity: 0, cushion: expect.any(Number) },
    ]);

    // Where a busy machine leaves the page no time, an entry is refused before it can leave late: the next signal is taken.
    while ((await signal('buy', false)) !== 'accepted') await page.waitForTimeout(100);
    expect(await signal('buy', false)).toBe('refused');
    await page.waitForFunction(() => panel.ideas!.accounts.strategyScope()?.position() === 1);
    expect(broker.quantity(id)).toBe(1);
    expect(await signal('sell', true)).toBe('accepted');
    await expect.poll(() => broker.quantity(id)).toBe(0);

    await isFree();
    const entry = desk.broker.hold() - 50;
    const order = {
      side: 1,
      type: 'limit',
      quantity: 2,
      entry,
      stop: entry - 10,
      target: entry + 25,
    } as const;
    const result = await page.evaluate(order => {
      const { accounts } = panel.ideas!;
      return accounts.sendBracket(accounts.tradeIdeaOrderScope()!, order, () => true);
    }, order);
    expect(result).toMatchObject({ outcome: 'accepted' });
    desk.broker.moveTo(entry - 1);
    await expect
      .poll(() => page.evaluate(() => panel.ideas!.accounts.biasAutomationPosition()))
      .toMatchObject({ quantity: 2, stop: expect.any(Number) });
    expect(broker.openOrders(id).map(({ size }) => size)).toEqual([2, 2]);
  }),
);
