/*
 * Tests that the chart and the trader's clicks keep to the right contract when a relayed broker
 * holds a position in another month. Positions are put straight into the simulated broker's book,
 * and the page has to find them. The first test follows one through changes of feed and main
 * contract, a close that leaves it open, and an account that is no longer listed. In the second
 * the chart changes contract while the mouse button is down.
 */
import { expect, it } from 'vitest';
import { type RoadOptions, walk } from './open';
import { chooseAccount, linkAccount } from './steps';

const world: RoadOptions = { at: '2026-03-06T09:40', demoKeys: 'relays' };
const brokers = [
  { name: 'ibkr', account: 'DU4100112', key: 'ibkr:DU4100112' },
  { name: 'rithmic', account: 'LT-50K-7781', key: 'rithmic:LucidTrading:LT-50K-7781' },
] as const;

it.each(brokers)('an open position at $name stays in sight', ({ name, account, key }) =>
  walk(world, async ({ page, desk, reads }) => {
    const hand = desk.relayBrokers[name];
    desk.broker.hold();
    await chooseAccount(page, key);
    // The chart shows the month that is traded now; the position takes it to its own.
    hand.place(account, { symbol: 'MNQM6', size: 2 });
    await reads('replay-position-size', /Long 2/);
    const shown = () => page.evaluate(() => panel.market?.contract?.name);
    expect(await shown()).toBe('MNQM6');
    await page.selectOption('#chart-data-feed', name);
    await reads('chart-data-feed-status', / · connecté et stable$/);
    expect(await shown()).toBe('MNQM6');
    await page.selectOption('#chart-data-feed', 'zirivez');
    await reads('status', /^Flux connecté$/);

    await page.evaluate(() => void panel.live!.selectMainContract('NQ'));
    await reads('replay-position-elsewhere', /^Position sur un autre contrat$/);
    // Gives the status text only once the group work has ended; read earlier, it could still be
    // the text from before the click.
    const close = async () => {
      await page.click('#ibkr-chart-flat');
      await page.click('#desk-question [value=yes]');
      await page.waitForFunction(() => !panel.trading!.groups.busy());
      return page.textContent('#ibkr-chart-status');
    };
    // A busy machine may read the account too late for a close: then the trader clicks again.
    let told = await close();
    while (/^Le compte \w+ ne peut pas être lu\./.test(told!)) told = await close();
    expect(told).toMatch(/Toujours OUVERTE : Long 2 MNQM6/);
    // The page's message is checked against the book: the 2 contracts are still there after the
    // attempt.
    expect(hand.quantity(account, 'MNQM6')).toBe(2);

    desk.faults.set({ relays: { unlisted: true } });
    // An option in a closed select does not count as visible, so the wait asks only that it is
    // attached.
    await page.locator(`option[value="${key}"]`, { hasText: 'Hors ligne' }).waitFor({ state: 'attached' });
    // Going offline must not move the choice to another account, or the position would drop out of
    // sight. The warning keeps naming its size even though it can no longer be read.
    expect(await page.inputValue('#zirivez-chart-account')).toBe(key);
    await reads('zirivez-warnings', /MNQM6 · Position non lue, Long 2/);
    await page.click('#ibkr-chart-flat');
    await page.click('#desk-question [value=yes]');
    await reads('zirivez-warnings', /Position NON fermée/);
  }),
);

it('a click for the group sends nothing to a contract that the chart has gone on to by itself', () =>
  walk(world, async ({ page, desk }) => {
    const [ibkr, rithmic] = brokers;
    desk.broker.hold();
    await chooseAccount(page, ibkr.key);
    await page.click('#ibkr-multi');
    for (const { key } of brokers) await linkAccount(page, key);
    await page.click('#ibkr-multi-apply');
    // Press and release are split so that the position can arrive in between. The browser makes
    // its click from the release, when the chart already shows MNQM6.
    await page.hover('#ibkr-chart-buy');
    await page.mouse.down();
    desk.relayBrokers.rithmic.place(rithmic.account, { symbol: 'MNQM6', size: 2 });
    await page.waitForFunction(() => panel.market?.contract?.name === 'MNQM6');
    await page.mouse.up();
    await page.locator('#risk-order-block', { hasText: /Groupe suspendu/ }).waitFor();
    // Ibkr must hold nothing, and rithmic just the 2 that were put into its book; filled group
    // buys of MNQM6 would raise these numbers.
    const held = brokers.map(({ name, account }) => desk.relayBrokers[name].quantity(account, 'MNQM6'));
    expect(held).toEqual([0, 2]);
  }));
