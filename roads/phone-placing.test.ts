/*
 * Checks on a phone-sized page that a scenario card, which otherwise takes a tap itself, lets it
 * through to the chart while the trader is placing a stop. A position is opened first; then the
 * topmost element at the card's centre is read before and after placing begins.
 */
import { expect, test } from 'vitest';
import { walk } from './open';

test('while a stop is being placed, a tap on a scenario card reaches the prices behind it', () =>
  walk({ at: '2026-03-06T09:40', path: '/android', demoKeys: true }, async ({ desk, page, reads }) => {
    await page.setViewportSize({ width: 360, height: 740 });
    await reads('status', /^Flux connecté$/);
    desk.broker.hold();
    await page.selectOption('#zirivez-chart-account', '4101');
    await page.locator('#android-order-buy:enabled').tap();
    await page.tap('#zirivez-order-confirm');
    await page.locator('#replay-position-line').waitFor();
    await page.evaluate(() => {
      // A click would switch an already pressed toggle off, so it is made only when needed.
      const toggle = document.getElementById('chart-journal-arguments-toggle')!;
      if (toggle.getAttribute('aria-pressed') !== 'true') toggle.click();
    });
    const card = page.locator('.chart-trade-grade-hit').first();
    await card.waitFor();
    const touched = () =>
      card.evaluate(hit => {
        const { left, top, width, height } = hit.getBoundingClientRect();
        return document.elementFromPoint(left + width / 2, top + height / 2)!.id;
      });
    expect(await touched()).not.toBe('live-chart');
    await page.tap('#entry-place-sl');
    // The class shows that placing has begun; reading the point earlier could still find the card.
    await page.locator('#live-chart.entry-target-ready').waitFor();
    expect(await touched()).toBe('live-chart');
  }));
