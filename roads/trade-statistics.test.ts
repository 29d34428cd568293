/*
 * Checks that trading results agree wherever they are shown: in the replay's list of closings, its
 * statistics, the account's history and the phone's dashboards. The roads first make trades or
 * read the broker's past, then open the views and compare counts, amounts and dates. The helpers
 * open the statistics and close whatever dialogs lie over the page, since a modal dialog blocks
 * clicks beneath it.
 */
import { expect, test } from 'vitest';
import { type Road, walk } from './open';
import { chooseAccount, loadReplay } from './steps';

const friday = { at: '2026-03-06T10:31' };

/**
 * The name is part of both the menu entry's id and the dialog's id, so it has to fit the two.
 */
async function openStatistics({ page, press }: Road, name: string): Promise<void> {
  await press('chart-open-stat-menu');
  await page.click(`#chart-open-${name}-stats`);
  await page.locator(`#${name}-stats-dialog`).waitFor();
}

/** How much of a list's width can't be seen. */
const hiddenWidth = ({ page }: Road, rows: string) =>
  page
    .locator(`.table-scroll:has(#${rows})`)
    .evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth);

async function closeDialogs({ page }: Road): Promise<void> {
  // Dialogs can lie on top of each other and Escape closes the topmost, so the count is taken
  // again after each press.
  while (await page.locator('dialog:modal').count()) await page.keyboard.press('Escape');
}

test('a replay’s closings follow a jump back and new costs, and come back after a reload with notes and chart', () =>
  walk(friday, async road => {
    const { page, reads } = road;
    // One round trip takes two bars: the entry comes after the first and the closing after the
    // second. Waiting for the position's text keeps the replay from moving on before the order is
    // filled.
    async function trade(side: 'buy' | 'sell'): Promise<void> {
      await page.click('#replay-next-bar');
      await page.click(`#dom-${side}-market`);
      await page.click('#zirivez-order-confirm');
      await reads('replay-position', /^(Long|Short) 1/);
      await page.click('#replay-next-bar');
      await page.click('#replay-position-close');
      await reads('replay-position', /^À plat$/);
    }
    await road.press('chart-open-replay');
    await loadReplay(road);
    await trade('buy');
    await page.click('#replay-next-bar');
    await trade('sell');
    // The buy used bars 1 and 2, one bar was skipped, and the sell used bars 4 and 5. Two bars
    // back is bar 3, before the second entry, so one closing must remain.
    for (let minute = 0; minute < 2; minute++) await page.click('#replay-previous-bar');

    await page.click('#open-replay-trades');
    await reads('replay-trades-summary', /^1 clôture\(s\) simulée\(s\)/);
    await page.click('#open-trades-costs');
    await page.fill('#replay-trade-commission', '7');
    await page.press('#replay-trade-commission', 'Enter');
    await reads('replay-trades-rows', /7,00\sUSD/);
    // Zero means that the whole table fits without scrolling sideways.
    expect(await hiddenWidth(road, 'replay-trades-rows')).toBe(0);
    // Read after the new commission has reached the row, so it includes the 7,00. The position
    // counts from zero: this is the twelfth cell.
    const net = (await page.locator('#replay-trades-rows td').nth(11).textContent())!;
    await closeDialogs(road);

    await openStatistics(road, 'replay');
    await page.click('#replay-stats-orders .trade-journal-link');
    await page.fill('#trade-journal-notes', 'Entrée hâtive');
    await page.click('#trade-journal-save');
    await reads('trade-journal-status', /^Journal enregistré\.$/);

    await road.reload();
    await openStatistics(road, 'replay');
    await reads('replay-stats-status', /^1 clôture\(s\)/);
    // After the reload each of these four parts must show the same net amount as the list did
    // before, so the costs have been kept too.
    for (const id of ['metrics', 'open-metrics', 'calendar', 'orders'])
      await expect.poll(() => page.textContent(`#replay-stats-${id}`)).toContain(net);
    await page.click('#replay-stats-orders .trade-journal-link');
    await reads('trade-journal-chart-status', /^Bougies 1 s$/);
    await expect.poll(() => page.inputValue('#trade-journal-notes')).toBe('Entrée hâtive');
  }));

test('the account’s past is measured and listed, and a new execution joins the list', () =>
  walk(friday, async road => {
    const { desk, page, reads } = road;
    await chooseAccount(page, 4101);
    await openStatistics(road, 'zirivez');
    await reads('zirivez-stats-status', /Séances du 2026-02-04 au 2026-03-06 · \d+ clôture/);
    await reads('zirivez-stats-excursion-status', /^[1-9]\d* MAE\/MFE calculé/);
    expect(await hiddenWidth(road, 'zirivez-stats-orders')).toBe(0);
    await page.click('#zirivez-stats-orders .trade-journal-link >> nth=1');
    await reads('trade-journal-chart-status', /^Bougies \d.*Entrée reconstituée/);
    await closeDialogs(road);

    // Midnight in New York on 1 March, which is still five hours behind UTC on that day.
    const march = Date.parse('2026-03-01T05:00Z');
    // The expected number comes from the broker's own past, without voided executions and without
    // those from before March.
    const count = desk.broker
      .past('4101', march)
      .filter(({ time, voided }) => time >= march && !voided).length;
    await road.press('open-zirivez-trades');
    await reads('zirivez-trades-status', new RegExp(`^${count} lignes d’exécution · Net VevozudU`));
    desk.broker.place(4101);
    // Nothing is clicked after the new execution, so the open list has to take it in by itself.
    await reads('zirivez-trades-status', new RegExp(`^${count + 1} lignes`));
    await page.click('#zirivez-trades-all-months');
    // A changed filter loads nothing yet: the status asks for a click on the button, and the
    // longer list with its further pages comes after it.
    await reads('zirivez-trades-status', /Filtres modifiés · Clique sur Afficher\.$/);
    await page.getByRole('button', { name: 'Afficher', exact: true }).click();
    await reads('zirivez-trades-page', /^1 \/ [2-9]$/);
  }));

test('on the phone a replay’s closing is counted, and the market’s dashboards end at the replay’s clock', () =>
  walk({ ...friday, path: '/android' }, async road => {
    const { page, reads } = road;
    async function open(name: string): Promise<void> {
      await closeDialogs(road);
      await page.tap('#android-mobile-nav button:last-child');
      await page.tap('#android-mobile-menu :text("Statistiques")');
      await page.tap(`#chart-open-${name}`);
    }
    await page.tap('#android-mobile-nav >> text=Replay');
    await loadReplay(road);
    // The sell is of the same size as the buy and so closes it, which leaves one closing and not
    // two.
    for (const [side, position] of [
      ['buy', /^Long 1/],
      ['sell', /^À plat$/],
    ] as const) {
      await page.tap('#replay-next-bar');
      await page.tap(`#android-order-${side}`);
      await page.tap('#zirivez-order-confirm');
      await reads('replay-position', position);
    }
    await page.tap('#android-mobile-replay-options > summary');
    await page.tap('#open-replay-trades');
    await reads('replay-trades-summary', /^1 clôture\(s\) simulée\(s\)/);

    await open('replay-stats');
    await reads('replay-stats-status', /^1 clôture\(s\)/);
    // The right edge of the calendar's day must lie within the screen, or a finger couldn't reach
    // it without scrolling.
    const thursday = (await page.locator('#replay-stats-calendar button').boundingBox())!;
    expect(thursday.x + thursday.width).toBeLessThan(page.viewportSize()!.width);

    await open('performance');
    // The replay stands on 5 March, so the newest full day it may show is the 4th.
    await reads('performance-results', /^\s*2026-03-04/);
    await page.selectOption('#performance-period', '5s');
    // Two bars after 09:30 the replay's clock is at 09:32:00. The last finished 5 s candle began
    // at 09:31:55, and a later one would reveal the future.
    await reads('performance-results', /^\s*2026-03-05 · 09:31:55 NY/);
  }));
