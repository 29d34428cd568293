import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { walk } from './open';
import { chooseAccount } from './steps';

declare global {
  /** What the page has said, once a road listens. */
  var said: string[];
}

const world = { at: '2026-03-12T12:00', scene: true, sampleArchive: true, demoKeys: true, held: true };
const account = 4102;
const decision =
  /Prendre un Short avec un ordre limite à ([\d,]+)\. Objectif TP à ([\d,]+)\. Stop SL à ([\d,]+)\./;

const listen = (page: Page) =>
  page.evaluate(() => {
    globalThis.said = [];
    speechSynthesis.speak = utterance => {
      said.push(utterance.text);
      setTimeout(() => {
        for (const type of ['start', 'end']) utterance.dispatchEvent(new Event(type));
      });
    };
  });

test('a directional call goes from the bias through the spoken decision to the broker’s book', () =>
  walk(world, async ({ page, desk, press }) => {
    await chooseAccount(page, account);
    await page.waitForFunction(() => panel.ideas?.review.latest()?.pass.grades?.decision);
    await listen(page);
    await press('market-commentary-audio');
    const heard = () => page.evaluate(() => said.join(' '));
    await expect.poll(heard).toMatch(decision);
    expect(await heard()).toMatch(/contrats? pour VevozudU\. PRACTICE-4102/);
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
