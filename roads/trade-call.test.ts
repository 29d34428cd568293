/*
 * Takes a trade proposal from its words to the order in the broker's book, once by voice on the
 * desktop and once through a popup on the phone. Prices are taken from what the page says, and the
 * book must then hold those same numbers. Until the trader sends the order, nothing may have
 * reached the broker.
 */
import { expect, test } from 'vitest';
import { glimpse } from './dialogs';
import { walk } from './open';
import { chooseAccount, listen } from './steps';

const world = { at: '2026-03-12T12:00', scene: true, sampleArchive: true, demoKeys: true, held: true };
const account = 4102;
const decision =
  /Prendre un Short avec un ordre limite à ([\d,]+)\. Objectif TP à ([\d,]+)\. Stop SL à ([\d,]+)\./;

// A call may change when its minute closes: the world runs slowly, so that a busy machine hears it out.
test('a directional call goes from the bias through the spoken decision to the broker’s book', () =>
  walk({ ...world, speed: 0.2 }, async ({ page, desk, press }) => {
    await chooseAccount(page, account);
    await page.waitForFunction(() => panel.journal?.latest(panel.market, Date.now())?.grades?.decision);
    // The voice is replaced before the audio is switched on, or the first texts would be missed.
    await listen(page);
    await press('market-commentary-audio');
    const heard = () => page.evaluate(() => said.join(' '));
    await expect.poll(heard).toMatch(decision);
    await expect.poll(heard).toMatch(/contrats? pour VevozudU\. PRACTICE-4102/);
    // The spoken prices use a decimal comma, so "24512,25" becomes 24512.25.
    const [entry, target, stop] = decision
      .exec(await heard())!
      .slice(1)
      .map(price => Number(price.replace(',', '.')));
    expect(desk.broker.openOrders(account)).toEqual([]);

    await press('open-trade-ideas');
    await page.selectOption('#trade-idea-form [name=side]', '-1');
    for (const [name, value] of Object.entries({ entry, stop, target, duration: 30 }))
      await page.fill(`#trade-idea-form [name=${name}]`, String(value));
    await page.click('#trade-idea-analyze');
    await page.click('#trade-idea-order-send');
    const open = () => desk.broker.openOrders(account);
    await expect.poll(open).toMatchObject([{ side: 'sell', limit: entry }]);
    // A price 0.25 above the sell limit fills it. Target and stop then have to stand in the book
    // as orders of their own.
    desk.broker.moveTo(entry + 0.25);
    await expect
      .poll(open)
      .toEqual(
        expect.arrayContaining([
          expect.objectContaining({ limit: target }),
          expect.objectContaining({ stop }),
        ]),
      );
  }));

// A proposal lasts until its minute closes, too.
test('on the phone a proposal of the automation goes through its popup and the ticket to the broker’s book', () =>
  walk(
    { ...world, at: '2026-03-12T12:01', speed: 0.2, path: '/android', proposals: true },
    async ({ page, desk, reads }) => {
      await chooseAccount(page, account);
      await glimpse(page, 'chart-strategy-edit');
      await expect
        .poll(async () => {
          // Each poll asks for a new proposal, until the popup shows one.
          await page.dispatchEvent('#bias-auto-refresh', 'click');
          return page.isVisible('#bias-auto-popup');
        })
        .toBe(true);
      await page.tap('#bias-auto-next');
      await reads('bias-auto-popup-text', /^Entrée proposée SELL \/ Short/);
      const [, price] = /prix d’entrée ([\d\s,]+)\./.exec(
        (await page.textContent('#bias-auto-popup-text'))!,
      )!;
      await page.tap('#bias-auto-prepare');
      await reads('trade-idea-order-draft', /Vente limite · \d contrat/);
      expect(desk.broker.sent).toEqual([]);
      await page.tap('#trade-idea-order-send');
      // Spaces between thousands go first, then the comma: "24 512,25" becomes 24512.25.
      const limit = Number(price.replace(/\s/g, '').replace(',', '.'));
      // The empty objects match whatever values are inside, but both the target and the stop must
      // be present.
      await expect
        .poll(() => desk.broker.openOrders(account))
        .toMatchObject([{ side: 'sell', limit, takeProfit: {}, stopLoss: {} }]);
    },
  ));
