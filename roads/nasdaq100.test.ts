/*
 * Follows a trader through the Nasdaq-100 view, the comparison of markets and the company results
 * on the chart, then repeats the first two in short on the phone. Parts of the index view are
 * found by their data-ndx name and polled for their text, while compare starts from a correlation
 * dialog that is already open and leaves it closed. The desktop test is one chain: the token
 * brings the quotes and events that its later replay needs.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { type Road, walk } from './open';
import { loadReplay } from './steps';

/** The morning after AAPL's results, which came at 16:01. */
const at = '2026-02-03T10:31';

const part = (page: Page, name: string) => page.locator(`[data-ndx=${name}]`);
const says = (page: Page, name: string, text: RegExp) =>
  expect.poll(() => part(page, name).textContent()).toMatch(text);

/** Switches the comparison on from its open dialog, and waits for the study of the S&P 500. */
async function compare({ page, reads }: Road): Promise<void> {
  await page.check('#chart-correlation-enabled');
  await reads('chart-correlation-status', /^4\/4 contrats avec données · 5 min$/);
  await page.click('#chart-correlation-dialog .options-header button');
  await reads('chart-correlation-legend', /^MES · [^·]+ \/ 5 min · Corrélation positive/);
}

test('with a Finviz token the trader reads the index, compares markets, and meets results in a replay at their time', () =>
  walk({ at }, async road => {
    const { page, press, reads } = road;
    await reads('status', /^Flux connecté$/);
    await press('chart-open-nasdaq100');
    // Without a token the view asks for access first; its own button leads to the form, and the
    // quotes are expected only after the connection.
    await says(page, 'status', /^Configure ton accès Finviz Elite/);
    await part(page, 'connect').click();
    await page.fill('#finviz-access', 'demo-finviz-elite');
    await page.click('#finviz-connect');
    await reads('finviz-status', /^Finviz connecté · données chargées\.$/);
    await page.click('#finviz-dialog .options-header button');

    await says(page, 'status', /^Finviz Elite · 101\/101 cotations/);
    await says(page, 'breadth-change', /101\/101 titres/);
    await says(page, 'heatmap', /Technologie/);
    await page.click('[data-heatmap-symbol=AAPL]');
    await says(page, 'issuer-groups', /Cours\/bénéfice \(P\/E\)\d/);
    await part(page, 'close').click();
    await reads('chart-finviz-quotes', /AAPL\d/);

    await press('chart-open-correlation');
    await compare(road);

    // Waits for the events while the chart is live, so that their absence in the replay can be put
    // down to its clock and not to a slow load.
    await reads('finviz-corporate-status', /^Événements du graphique · Relevé du/);
    await press('chart-open-replay');
    // Starts two minutes before the results of 16:01.
    await loadReplay(road, '2026-02-02T15:59');
    await reads('chart-correlation-legend', /Étude de corrélation disponible en direct/);
    const results = page.locator('.finviz-chart-marker[aria-label*="AAPL · Résultats · 2 févr. · 16:01"]');
    const summary = page.locator('#chart-finviz-summary button').first();
    await reads('chart-finviz-summary', /^Résultats · 2 févr\./);
    const before = await summary.textContent();
    // The count is read once and not polled. The summary above has been polled first, so the chart
    // has already drawn its events for the replay.
    expect(await results.count()).toBe(0);
    for (let step = 0; step < 3; step++) await page.click('#replay-next-bar');
    await results.click();
    await reads('chart-finviz-event-details', /BPA · [\d,]+ \$ US publié/);
    await page.keyboard.press('Escape');
    // The same summary button must change once the results are out, and show its earlier text
    // again after the reset, so nothing from the later time stays behind.
    expect(await summary.textContent()).not.toBe(before);
    await page.click('#replay-reset');
    // Detached means removed from the document; a marker that is merely hidden would not be
    // enough.
    await results.waitFor({ state: 'detached' });
    expect(await summary.textContent()).toBe(before);
  }));

test('the phone shows the weights of the index, and compares markets', () =>
  walk({ at, path: '/android' }, async road => {
    const { page, reads } = road;
    await reads('status', /^Flux connecté$/);
    await page.tap('#android-mobile-nav button:last-child');
    await page.tap('#android-mobile-menu :text("Nasdaq-100")');
    await says(page, 'status', /^Pondérations intégrées\./);
    await page.tap('[data-heatmap-symbol=AAPL]');
    await says(page, 'heatmap-detail', /^AAPL · APPLE INC\..*Poids 13,05 %/);
    await part(page, 'close').tap();

    await page.tap('#android-mobile-preferences');
    await page.tap('#chart-open-correlation');
    await compare(road);
  }));
