import type { Page } from 'playwright-core';
import type { Desk } from '../../desk/server';
import { overlayKinds } from '../../src/chart/controls/overlay-kinds';

const account = 4102;

/** The screen of someone who trades: a position with its stop and target, the ladder, mini charts and the news. */
export async function sitDownToTrade(page: Page, { broker }: Desk): Promise<void> {
  await page.locator('#market:not([inert], [hidden])').waitFor({ state: 'attached' });
  const price = broker.price();
  broker.place(account, {});
  broker.place(account, { side: 'sell', kind: 'stop', stop: price - 150 });
  broker.place(account, { side: 'sell', kind: 'limit', limit: price + 150 });
  await page.selectOption('#zirivez-chart-account', String(account));
  await page.locator('#dom-content.dom-in-position').waitFor();
  await page.evaluate(() => document.getElementById('chart-mini-futures')!.click());
  await page.locator('.chart-mini-card').first().waitFor({ state: 'attached' });
}

/** Ticks every overlay of so many units. */
export const showEveryOverlay = (page: Page, units = Infinity) =>
  page.evaluate(
    ([kinds, units]) => {
      for (const { overlays } of panel.tables!.rows.slice(0, units))
        for (const kind of kinds) overlays.choose(kind, true);
    },
    [overlayKinds, units] as const,
  );
