/*
 * Drives the small chart cards beside the main chart through live trading, a relay that goes down,
 * replays and the phone. The helpers find a card by its slot and poll its text or the contract on
 * the chart, so a test goes on only when the page has caught up. Clicking a card moves its
 * instrument to the main chart, and the tests follow that change from both sides. The last two
 * tests check what the cards must leave alone: the layout around them, and the relays when on the
 * phone.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { type Road, walk } from './open';
import { loadReplay, sitDown } from './steps';

const at = '2026-03-06T10:41';
const card = (page: Page, slot: string) => page.locator(`.chart-mini-card[data-slot=${slot}]`);
const says = (page: Page, slot: string, text: RegExp) =>
  expect.poll(() => card(page, slot).textContent()).toMatch(text);
const charts = (page: Page, name: string) =>
  expect.poll(() => page.evaluate(() => panel.displayMarket()?.contract?.name)).toBe(name);

/** Waits until nothing lies over the title of a panel, and no card hides a part of its text. */
async function inSight(page: Page, key: string): Promise<void> {
  // Polls because the layout settles in steps: a title can be covered for a moment while the cards
  // still fill.
  await expect
    .poll(() =>
      page.evaluate(key => {
        const title = document.querySelector(`#chart-mini-${key}-panel h3`)!;
        const { x, y } = title.getBoundingClientRect();
        const lines = [...document.querySelectorAll('.chart-mini-card > small')];
        // Content larger than its box, in either direction, counts as cut. Without any cards the
        // list is empty and nothing is cut, so callers first wait for a card's text.
        const isCut = lines.some(
          line => line.scrollWidth > line.clientWidth || line.scrollHeight > line.clientHeight,
        );
        // The point five pixels inside the title must hit the title itself. Outside the viewport
        // elementFromPoint gives null, so a title that is scrolled away fails as well.
        return !isCut && document.elementFromPoint(x + 5, y + 5) === title;
      }, key),
    )
    .toBe(true);
}

async function toggle({ page, press }: Road, key: string): Promise<void> {
  await press(`chart-mini-${key}`);
  await page.keyboard.press('Escape');
}

test('the cards fill, lead to their chart and back, and outlive the relay', () =>
  walk({ at }, async road => {
    const { desk, page } = road;
    await toggle(road, 'timeframes');
    await page.locator('.chart-mini-card[data-unit="15m"]', { hasText: 'VevozudU' }).click();
    await expect.poll(() => page.inputValue('#chart-frame')).toBe('15m');
    await page.click('.chart-mini-card[data-unit="5m"]');
    await toggle(road, 'timeframes');

    await toggle(road, 'futures');
    await says(page, 'MES', /^MES.*IBKR · MESH6 · 5 min · 60\/60 bougies/);
    await card(page, 'MES').click();
    await charts(page, 'MESH6');
    // The slot keeps its name while its content changes: once MES is on the main chart, the card
    // in slot MES shows MNQ. That is why the same locator leads back further down.
    await says(page, 'MES', /^MNQ.*IBKR/);
    const closed = () =>
      page.evaluate(() => {
        // Takes the last twenty closed bars without the newest, which leaves 19. While either side
        // is still missing, the empty lists give 0 and the poll goes on.
        const own = panel.market?.series.get('5m')?.closed.slice(-20, -1) ?? [];
        const cards = panel.miniCharts?.dock?.read('MNQ')?.bars ?? [];
        // A bar counts when a card bar of the same time has the same four prices; the volume is
        // not compared.
        const isSame = own.filter(({ time, o, h, l, c }) =>
          cards.some(bar => bar.time === time && bar.o === o && bar.h === h && bar.l === l && bar.c === c),
        );
        return isSame.length;
      });
    await card(page, 'MES').click();
    await charts(page, 'MNQH6');
    // All 19 must agree, so the card and the main chart tell the same prices for MNQ.
    await expect.poll(closed).toBe(19);

    desk.faults.set({ relays: { down: true } });
    await says(page, 'MGC', /Prix Finviz différé/);
    desk.faults.clear();
    // The lookahead rejects any mention of Finviz after the contract, so the substitute's label
    // has to be gone and not just joined by the IBKR one.
    await says(page, 'MGC', /^MGC[\d\s,]+IBKR · MGC(?!.*Finviz)/);
  }));

test('a stock without IBKR bars shows the Elite candle or a preview, each under its name', () =>
  walk(
    { at, demoKeys: true, prepare: desk => desk.faults.set({ miniCharts: { barless: 'AAPL' } }) },
    async road => {
      const { page, reads } = road;
      await toggle(road, 'nasdaq');
      await card(page, 'AAPL').click();
      await reads('chart-stock-preview', /^AAPL · 5 min · Finviz Elite · temps réel · secours$/);
      await reads('chart-last-time', /Finviz Elite · secours · reçu$/);
      await page.locator('#chart-history').fill('5');
      await page.locator('#chart-stock-preview').waitFor({ state: 'hidden' });
      await page.selectOption('#chart-frame', '2h');
      // The preview is a daily one although two hours were asked for, and its label has to name
      // both units.
      await reads('chart-stock-preview', /^AAPL · 1 j · unité demandée 2 h · Finviz.* · historique$/);
      await page.locator('#chart-feed-empty').waitFor({ state: 'hidden' });
    },
  ));

test('in a replay the cards stop at its clock, and only one from IBKR changes its instrument', () =>
  walk({ at }, async road => {
    const { page, press, reads } = road;
    await toggle(road, 'nasdaq');
    await press('chart-open-replay');
    await loadReplay(road, '2026-03-05T10:00');
    // A candle is named by its start: at 10:00 the last complete five-minute candle is the one
    // from 09:55.
    await says(page, 'AAPL', /Dernière bougie 2026-03-05 09 h 55/);
    await card(page, 'AAPL').click();
    // This replay was loaded without choosing IBKR as its source, so the click must end in an
    // explanation and not in another chart.
    await reads('chart-mini-status', /nécessite un Replay IBKR/);

    await press('chart-open-replay');
    await page.selectOption('#replay-source', 'ibkr');
    await loadReplay(road, '2026-03-05T11:00');
    await says(page, 'AAPL', /IBKR · Replay · Historique de 1 min.*Dernière bougie 2026-03-05 10 h 55/);
    await card(page, 'AAPL').click();
    await charts(page, 'AAPL');
    await press('replay-step');
    // One step after 11:00 the candle that starts at 11:00 appears, so the card follows the replay
    // clock and not the real one.
    await says(page, 'AAPL', /IBKR · Replay · 5 min.*Dernière bougie 2026-03-05 11 h 00/);
  }));

test('the cards move neither the chart nor an order button', () =>
  walk({ at, held: true }, async road => {
    const { page } = road;
    await sitDown(road, 4101);
    await toggle(road, 'futures');
    await says(page, 'MES', /60\/60/);
    await page.locator('#dom-zirivez-buy-market').waitFor();
    await inSight(page, 'futures');
    // Both in one task: the ladder's own notes come and go.
    const [shown, closed] = await page.evaluate(() => {
      // A DOMRect turns into JSON with its position and size, so the strings can leave the page
      // and be compared.
      const places = () =>
        [...document.querySelectorAll('.chart-plot, #dom-zirivez-buy-market')].map(element =>
          JSON.stringify(element.getBoundingClientRect()),
        );
      // They are brought into sight below the ladder.
      document.getElementById('chart-right-tools')!.scrollTop = 0;
      // Measuring forces the browser to bring the layout up to date, so the second call sees the
      // effect of the toggle without waiting for a frame.
      const before = places();
      panel.miniCharts!.dock!.toggle('futures');
      return [before, places()];
    });
    expect(shown).toEqual(closed);
  }));

test('on the phone the cards come from public Finviz, and no relay is asked', () =>
  walk({ at, path: '/android' }, async road => {
    const { page } = road;
    const asked: string[] = [];
    // Listens before the first card is opened. The body is searched too, as a relay could be named
    // there alone; a request without one just adds the text "null".
    page.on('request', request => asked.push(request.url() + request.postData()));
    await page.tap('#android-mobile-preferences');
    await road.press('chart-mini-futures');
    await says(page, 'MES', /Finviz différé · ES · 5 min/);
    await inSight(page, 'futures');
    await road.press('chart-mini-nasdaq');
    await says(page, 'AAPL', /Finviz différé · Aperçu journalier/);
    await inSight(page, 'nasdaq');
    expect(asked.filter(request => /ibkr|8765/.test(request))).toEqual([]);
  }));
