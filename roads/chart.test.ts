/*
 * Watches the live chart through what `panel` holds in the page as well as through texts on
 * screen. The first test compares copies of the last visible bar, before and after looking back,
 * returning and changing unit; the second opens the candle table in its own window and checks that
 * choices and alerts pass between the two. The market keeps moving meanwhile, so values are mostly
 * polled.
 */
import { expect, test } from 'vitest';
import { walk } from './open';

test('the trader sees the candles move, looks back, and changes unit and contract', () =>
  walk({ at: '2026-03-06T10:31', speed: 5 }, async ({ page, reads, reload }) => {
    /** The last bar on screen, as the chart holds it. */
    const lastBar = () => page.evaluate(() => ({ ...panel.chart!.view.visibleBars.at(-1)! }));
    await page.waitForFunction(() => panel.chart?.view.visibleBars.length === 60);
    const first = await lastBar();
    await expect.poll(async () => (await lastBar()).c).not.toBe(first.c);

    await page.focus('#chart-history');
    for (let step = 0; step < 5; step++) await page.keyboard.press('ArrowLeft');
    await reads('chart-history-status', /^Affichage jusqu’au 2026-03-06 /);
    // The last press is drawn with the next frame.
    await page.evaluate(() => new Promise(requestAnimationFrame));
    const past = await lastBar();
    expect(past.time).toBeLessThan(first.time);
    // The market goes on, the view stays.
    const { time, price } = await page.evaluate(() => ({ ...panel.market!.last! }));
    // The market must have moved on by more than 2.5 s and to another price; only then does an
    // unchanged bar prove that the view stands still. The values are passed in because code run in
    // the page cannot see the test's variables.
    await page.waitForFunction(
      ([time, price]) => panel.market!.last!.time > time + 2500 && panel.market!.last!.price !== price,
      [time, price],
    );
    await page.evaluate(() => new Promise(requestAnimationFrame));
    expect(await lastBar()).toEqual(past);

    await page.click('#chart-history-max');
    await reads('chart-history-status', /\d\d\s\d{3} bougies chargées$/);
    await page.click('#chart-history-live');
    await expect.poll(async () => (await lastBar()).time).toBeGreaterThanOrEqual(first.time);

    await page.selectOption('#chart-frame', '1h');
    // Bars carry their starting time, so an hourly one leaves no remainder; a bar of 10:30 would
    // leave 1,800,000.
    await expect.poll(async () => (await lastBar()).time % 3_600_000).toBe(0);
    await page.selectOption('#symbol', 'NQ');
    await reads('chart-title', /^Graphique en direct · NQH6$/);
    await page.waitForFunction(() => panel.chart!.view.plot);

    // The choices are there again in the next window.
    await reload();
    await reads('chart-title', /^Graphique en direct · NQH6$/);
    expect(await page.inputValue('#chart-frame')).toBe('1h');
    await reads('chart-history-status', /^$/);
  }));

test('a table in a window of its own follows the main window, with its alerts and overlays', () =>
  walk({ at: '2026-03-06T10:31' }, async ({ page, press, reads }) => {
    const [own] = await Promise.all([page.context().waitForEvent('page'), press('detach-candles')]);
    await expect.poll(() => own.textContent('#status')).toBe('Synchronisé · MNQH6');
    expect(await own.title()).toMatch(/ · Bougies et alertes$/);
    expect(await own.locator('#live-chart').isVisible()).toBe(false);
    await expect.poll(() => own.locator('#candles tr').nth(5).textContent()).toMatch(/\d\d\s\d{3},\d\d/);

    // An alert that the trader chooses flashes in the main window and is listed in the other.
    await press('open-options');
    await page.selectOption('#alert-timeframe', '5 s');
    for (const type of ['New High', 'New Low'])
      await page.locator('#alert-price-types').getByLabel(type).check();
    await page.click('#close-options');
    await reads('signal-flash', /^MNQH6 · 5 s · Nouveau (haut|bas) · /);
    // The log words the type differently from the flash: "Nouveau high" here, "Nouveau haut"
    // there.
    await expect.poll(() => own.textContent('#alert-log')).toMatch(/5 s(Bull|Bear) Nouveau (high|low)/);

    const menu = own.locator('#candles .unit-overlay-menu').first();
    await menu.locator('summary').click();
    await menu.getByLabel('Afficher VWAP').click();
    // The menu was used in the other window, but the choice has to arrive in the main one.
    await page.waitForFunction(() => panel.chartChoices!.chartOverlays().tick?.includes('VWAP'));

    // Stops the feed of the main window only; the other has no feed of its own to fall back on and
    // must say so.
    await page.evaluate(() => panel.live!.stopMarket());
    await expect.poll(() => own.textContent('#status')).toBe('Fenêtre principale déconnectée');
  }));
