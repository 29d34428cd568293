import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { type RoadOptions, walk } from './open';

const world: RoadOptions = { at: '2026-03-06T09:40', demoKeys: true, news: true };

/** What each tab shows once it has data. */
const filled = {
  technical: ['#market-outlook-context', /Horizon/],
  news: ['#market-news-bull', /\w{4}/],
  flip: ['#market-flip-components', /couverture [1-9]/],
  macro: ['#market-macro-receipt', /^[1-9].*couverture du biais [1-9]/],
  global: ['#market-global-blocks', /Technique.*[1-3]\/3 unités/s],
} as const;

async function visitTabs(page: Page): Promise<void> {
  for (const [tab, [part, text]] of Object.entries(filled)) {
    await page.click(`#market-tab-${tab}`);
    await expect.poll(() => page.locator(part).textContent()).toMatch(text);
    expect(await page.locator('#market-commentary > [role=tabpanel]:visible').count()).toBe(1);
    const journal = page.locator('#market-commentary');
    expect(await journal.evaluate(one => one.scrollWidth - one.clientWidth), tab).toBeLessThanOrEqual(1);
  }
}

test('all five tabs fill, also in the journal’s own window; tab and settings survive a reload', () =>
  walk(world, async ({ page, press, reads, reload }) => {
    await press('market-tab-macro');
    await press('market-macro-public');
    await reads('market-macro-public-status', /4\/4 disponible/);
    await page.selectOption('#market-macro-horizon', 'medium');
    await page.check('#market-macro-countries [value=CA]');
    await reads('market-macro-country-analysis', /FRED · .*Canada/s);
    await page.locator('#market-tab-macro').press('ArrowRight');
    await page.click('#market-global-horizon-4h');

    await reload();
    await reads('market-global-bias', /^4 heures continu/);
    await reads('market-global-time', /US, CA$/);
    await press('market-tab-macro');
    await reads('market-macro-time', /^Moyen terme/);
    await reads('market-macro-country-analysis', /FRED · /);

    const [own] = await Promise.all([page.context().waitForEvent('page'), press('market-commentary-detach')]);
    await visitTabs(own);
  }));

test('the tabs fill on the phone, no wider than its screen', () =>
  walk({ ...world, path: '/android' }, async ({ page }) => {
    await page.locator('#chart-market-commentary').dispatchEvent('click');
    await visitTabs(page);
  }));

test('one voice at a time: a tab takes it from the journal, and loses it with its analysis', () =>
  walk(world, async ({ page, press, reads }) => {
    await page.evaluate(() => {
      // Every text goes on for ever.
      speechSynthesis.speak = utterance => void utterance.dispatchEvent(new Event('start'));
      Object.defineProperty(speechSynthesis, 'speaking', { value: true });
    });
    const isJournalRead = () => page.getAttribute('#market-commentary-audio', 'aria-pressed');
    await press('market-commentary-audio');
    await expect.poll(isJournalRead).toBe('true');
    await press('market-tab-macro');
    await reads('market-macro-time', /lecture/);
    await press('market-macro-audio');
    await reads('market-macro-audio-status', /Instantané figé · étape 1\//);
    expect(await isJournalRead()).toBe('false');

    await page.selectOption('#market-macro-horizon', 'long');
    await reads('market-macro-audio-status', /Sélection macro modifiée/);
    await press('market-macro-audio');
    await press('chart-journal-audio-toggle');
    await reads('market-macro-audio-status', /pour changer d’analyse audio/);
  }));
