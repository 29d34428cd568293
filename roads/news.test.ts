/*
 * Follows headlines from their arrival to the banner, the news tab, the markers under the candles,
 * the terminal and the alert log. Stories are published through the simulated press, and the tests
 * wait for their text in each place. Besides showing up, a story must appear once even if several
 * sources carry it, survive a cut, and stay out of a replay until its time. The desktop tests use
 * the terminal, and the phone test checks that it is not offered there.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { walk } from './open';

const friday = { at: '2026-03-06T10:31' };
/** No release is fresh: the banner shows those first. */
const quiet = { at: '2026-03-06T10:50', demoKeys: true };
const story = { title: 'Nvidia earnings beat estimates by 7%', symbol: 'NVDA' };
const told = /Nvidia earnings beat estimates by 7%/i;

/**
 * Returns the open poll, so the caller adds the matcher and awaits the whole. Without hasText
 * every element of the selector counts.
 */
const count = (page: Page, selector: string, hasText?: RegExp) =>
  expect.poll(() => page.locator(selector, { hasText }).count());

test('without a key the public headlines are under the candles, in the tab and in the terminal', () =>
  walk({ ...friday, news: true }, async ({ page, reads, press }) => {
    await page.locator('#chart-news-markers button').first().click();
    await reads('economic-event-chart-dialog', /Nouvelle #1\/\d+ · /);
    await page.keyboard.press('Escape');

    await press('market-tab-news');
    await reads('market-news-status', /^[1-9]\d+ nouvelle\(s\) · \d+ économique\(s\) · \d\d source\(s\)$/);
    await page.locator('#market-news-neutral .news-more > details > summary').click();
    // The folded list goes on after the five headlines above it, so its numbers start at 6.
    await reads('market-news-neutral-more', /^\s*6\. /);

    await press('chart-open-news-terminal');
    await page.selectOption('#news-terminal-period', '4h');
    await page.selectOption('#news-terminal-limit', '5');
    await reads('news-terminal-neutral-more', /^5 \/ \d+ affichées/);
    await page.selectOption('#news-terminal-source', 'finviz');
    await reads('news-terminal-bull', /via Finviz/);
    await page.locator('#news-terminal-bull button').first().click();
    await reads('economic-event-chart-dialog', /Tonalité estimée haussier/);
  }));

test('a story from several sources is told once, also in a detached terminal; a cut loses nothing', () =>
  walk(quiet, async ({ page, desk, reads, press }) => {
    await press('chart-open-news-terminal');
    await reads('news-terminal-sources', /Benzinga · Flux actif/);
    await reads('news-terminal-ibkr-summary', /3 annoncé\(s\)/);
    // The wait begins before the click, since the popup may open at once.
    const opening = page.waitForEvent('popup');
    await page.click('#news-terminal-dialog >> text=Détacher');
    const terminal = await opening;

    desk.press.publish(story);
    await reads('chart-live-news', told);
    // The story must be found under each of the two providers as well as under all, and still be
    // one entry in each list.
    for (const source of ['ibkr:BZ', 'ibkr:DJ-GM', 'all']) {
      await terminal.selectOption('#news-terminal-source', source);
      await count(terminal, '#news-terminal-bull li', told).toBe(1);
    }
    // Two windows show the story now, but the alert may be logged only once.
    await count(page, '#alert-log > *', told).toBe(1);

    await terminal.click('#news-terminal-settings-tab');
    desk.faults.set({ press: { relay: 'broken' }, now: 'cutNews' });
    // First the terminal must have noticed the cut; only then does it mean something that the
    // story is still in its list.
    await count(terminal, '[data-ibkr-news-transport]', /Flux continu IBKR actif/).toBe(0);
    await count(terminal, '[data-news-top] li', told).toBe(1);
    desk.faults.set({ press: { relay: 'sound' } });
    desk.faults.set({ now: 'publishHostile' });
    // Waits until the headline is on show, because a search for what its markup might have created
    // would find nothing before that either.
    await count(terminal, '[data-news-top] li', /shares surge/i).toBeGreaterThan(0);
    for (const view of [page, terminal])
      expect(await view.locator('img[src="x"], a[href^="javascript"], a[href*="leaked"]').count()).toBe(0);
  }));

test('a replay shows a headline from its publication on, never before', () =>
  walk(
    {
      ...friday,
      prepare(desk) {
        // The offset fixes the moment whatever the time zone of the machine: 09:01:30 in New York,
        // a minute and a half after the replay starts.
        desk.press.publish({ ...story, at: Date.parse('2026-03-06T09:01:30-05:00') });
      },
    },
    async ({ page, reads, press }) => {
      await press('market-tab-news');
      // Seen live first, so its absence from the replay cannot mean that it never arrived.
      await reads('market-news-bull', told);
      await press('chart-open-replay');
      await page.fill('#replay-start', '2026-03-06T09:00');
      await page.selectOption('#replay-duration', '60');
      await page.selectOption('#replay-timeframe', '1m');
      await page.click('#replay-load-button');
      await reads('market-news-status', /Replay 2026-03-06 09 h 00/);
      const shown = page.locator(
        '#market-news-bull strong:has-text("by 7%"), #chart-news-markers [title*="by 7%"]',
      );
      // The chart's markers go with its next frame.
      await expect.poll(() => shown.count()).toBe(0);
      // Five minutes take the clock from 09:00 to 09:05, beyond the publication at 09:01:30.
      await page.evaluate('panel.replay.moveReplayByBar(1, "5m")');
      // Two matches are one title in the tab's list and one marker on the chart.
      await expect.poll(() => shown.count()).toBe(2);
    },
  ));

test('the phone has banner, markers and tab, but no terminal', () =>
  walk({ ...quiet, path: '/android' }, async ({ page, desk, reads }) => {
    await reads('status', /^Flux connecté$/);
    desk.press.publish(story);
    await reads('chart-live-news', told);
    await count(page, '#chart-news-markers button').toBeGreaterThan(0);
    await page.locator('#quote-summary .quote-summary-horizon').last().tap();
    await page.tap('#market-tab-news');
    await reads('market-news-bull', told);
    expect(await page.locator('#market-news-terminal-open').isVisible()).toBe(false);
    // Nothing may make the document wider than 360 pixels, or the page would scroll sideways.
    expect(await page.evaluate(() => document.documentElement.scrollWidth)).toBeLessThanOrEqual(360);
  }));
