/*
 * Follows one economic release through chart, measured reaction, statistics and market calendar.
 * The same steps run for both layouts; only the phone must open its preferences first. Each dialog
 * is left before the next is opened, as it would cover the buttons.
 */
import { test } from 'vitest';
import { walk } from './open';

test.each([
  ['desktop', '/'],
  ['phone', '/android'],
])('on the %s a release leads to its candles, is measured, and stands in the agenda', (_, path) =>
  walk({ at: '2026-03-06T09:40', path }, async ({ page, reads, press }) => {
    const payrolls = /Non-?Farm/i;
    const leave = (dialog: string) =>
      page
        .locator(`#${dialog}`)
        .getByRole('button', { name: /Fermer/ })
        .first()
        .click();
    await reads('status', /^Flux connecté$/);
    await page.locator('#economic-calendar-markers button').first().waitFor({ state: 'attached' });

    if (path === '/android') await press('android-mobile-preferences');
    await press('open-economic-calendar');
    const release = page.locator('#economic-calendar-details li', { hasText: payrolls });
    await release.locator('.economic-chart-link').last().click();
    // All 30 candles after the release must be there before its measured reaction is read.
    await reads('economic-event-chart-status', /30\/30 bougies après l’annonce$/);
    await reads('economic-event-impact', /^Réaction observée sur .* : [+−-]?\d/);
    await leave('economic-event-chart-dialog');
    await leave('economic-calendar-dialog');

    await press('chart-open-stat-menu');
    await press('chart-open-economic-stats');
    // At least one past release must have candles; "0 sur 12" would not match.
    await reads('economic-stats-status', /[1-9]\d* sur \d+ annonces passées avec bougies disponibles$/);
    await leave('economic-stats-dialog');

    await press('chart-open-market-calendar');
    await reads('market-calendar-rows', payrolls);
  }),
);
